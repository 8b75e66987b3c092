#pragma once

#include <QtCore/QRectF>
#include <QtCore/QString>

class QQuickItem;

namespace korvo::content {

// An item that draws many things itself, and tells a screen reader of each: the paragraphs of a reply, the lines of a diff.
class SpokenParts {
public:
    struct Part {
        QString text;
        QRectF area; // in the item
        bool isHeading = false;
    };

    virtual int partCount() const = 0; // of those in sight
    virtual Part part(int number) const = 0;
    virtual QString spokenName() const = 0; // of the whole

protected:
    ~SpokenParts() = default;
    static void announce(QQuickItem& item); // once, from its constructor
};

} // namespace korvo::content
