#pragma once

#include "content/reply/Selection.h"

#include <QtCore/QObject>
#include <QtQml/QQmlEngine>

namespace korvo::content {

// Lets QML hand a reply on.
struct ReplyValue {
    Q_GADGET
    QML_FOREIGN(korvo::content::Reply)
    QML_VALUE_TYPE(reply)
};

// What is selected in the replies that share it: one part of one of them. It holds the text, not what shows it, so it can
// still be copied when that has long been scrolled away.
class TextSelection : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(bool isEmpty READ isEmpty NOTIFY changed)
    Q_PROPERTY(QString owner READ owner NOTIFY changed)
    Q_PROPERTY(QString text READ text NOTIFY changed)

public:
    using QObject::QObject;

    bool isEmpty() const { return range_.isEmpty(); }
    const QString& owner() const { return owner_; }
    QString text() const;
    const Range& range() const { return range_; }

    void select(const QString& owner, const Reply& reply, const Range& range);
    void follow(const Reply& reply) { reply_ = reply; } // the same text, grown
    Q_INVOKABLE void clear();
    Q_INVOKABLE void copy() const;

Q_SIGNALS:
    void changed();

private:
    QString owner_;
    Reply reply_;
    Range range_;
};

} // namespace korvo::content
