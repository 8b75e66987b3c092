#pragma once

#include <QtCore/QList>
#include <QtCore/QObject>
#include <QtCore/QUrl>
#include <QtQml/qqmlregistration.h>

namespace korvo::views {

// What lies on the desktop's clipboard, for fields that take more than text, and the way to put something there.
class Clipboard : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    using QObject::QObject;

    Q_INVOKABLE QList<QUrl> files() const; // none if some of what was copied isn't a file of this computer
    Q_INVOKABLE bool hasPicture() const;   // and no text: of a text with a picture the text is meant
    Q_INVOKABLE QString text() const;
    Q_INVOKABLE void copy(const QString& text);

    // A code that nobody should find there later: clipboard histories leave it out, and it's taken away after that many
    // seconds, or when the app quits, unless something else lies there by then.
    Q_INVOKABLE void copyForAWhile(const QString& text, int seconds);

private:
    void takeAway();

    QString secret_;
};

} // namespace korvo::views
