#pragma once

#include <QtCore/QObject>
#include <QtQml/QQmlEngine>

#include <string_view>

namespace korvo::content {

void copyText(std::string_view text);
void offerSelection(std::string_view text); // to the middle mouse button

// The same for QML: Clipboard.copy("words").
class Clipboard : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    Q_INVOKABLE void copy(const QString& text) const;
};

} // namespace korvo::content
