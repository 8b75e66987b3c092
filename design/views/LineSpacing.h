#pragma once

#include <QtCore/QObject>
#include <QtQml/qqmlregistration.h>
#include <QtQuick/QQuickTextDocument>

namespace korvo::views {

// Sets the lines of a TextEdit apart, which has no property for it:
//
//     TextEdit { id: edit; LineSpacing { document: edit.textDocument; extra: 3 } }
class LineSpacing : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QQuickTextDocument* document READ document WRITE setDocument NOTIFY changed)
    Q_PROPERTY(qreal extra READ extra WRITE setExtra NOTIFY changed)

public:
    using QObject::QObject;

    QQuickTextDocument* document() const { return document_; }
    void setDocument(QQuickTextDocument* document);
    double extra() const { return extra_; }
    void setExtra(double extra);

Q_SIGNALS:
    void changed();

private:
    void apply(bool always);

    QQuickTextDocument* document_ = nullptr;
    double extra_ = 0;
    bool applies_ = false;
};

} // namespace korvo::views
