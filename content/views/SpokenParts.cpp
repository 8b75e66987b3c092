/*
 * Lets a screen reader walk through the parts of an item that draws them itself. `announce`
 * installs a factory and marks the item; when Qt asks for the item's interface, `make` wraps it in
 * an AccessibleParts, which creates a child for each part on demand. Children hold only a number
 * and ask the item anew on each call, so a changed text needs no rebuilding.
 */
#include "content/views/SpokenParts.h"

#include <QtGui/QAccessible>
#include <QtGui/QAccessibleObject>
#include <QtQuick/QQuickItem>
#include <QtQuick/QQuickWindow>
#include <QtQuick/private/qquickitem_p.h>

#include <map>

namespace korvo::content {
namespace {

// From the item to its window to the screen. Without a window there is no such place, and the
// rectangle is invalid.
QRect onScreen(const QQuickItem& item, const QRectF& area)
{
    const QRectF inWindow = item.mapRectToScene(area);
    return item.window() ? QRect(item.window()->mapToGlobal(inWindow.topLeft().toPoint()), inWindow.size().toSize()) : QRect();
}

class AccessibleParts;

// Stands for a position, not for a certain paragraph: what part 2 says changes with the item. It
// keeps a reference to the whole, whose destructor removes it.
class AccessiblePart : public QAccessibleInterface {
public:
    AccessiblePart(AccessibleParts& whole, int number) : whole_(whole), number_(number) {}

    SpokenParts::Part part() const;
    bool isValid() const override;
    QObject* object() const override { return nullptr; }
    QAccessibleInterface* parent() const override;
    QAccessibleInterface* child(int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface*) const override { return -1; }
    QAccessibleInterface* childAt(int, int) const override { return nullptr; }
    QString text(QAccessible::Text which) const override { return which == QAccessible::Name ? part().text : QString(); }
    void setText(QAccessible::Text, const QString&) override {}
    QRect rect() const override;
    QAccessible::Role role() const override { return part().isHeading ? QAccessible::Heading : QAccessible::StaticText; }
    QAccessible::State state() const override { return {}; }

private:
    AccessibleParts& whole_;
    int number_;
};

class AccessibleParts : public QAccessibleObject {
public:
    explicit AccessibleParts(QQuickItem* item) : QAccessibleObject(item) {}
    ~AccessibleParts() override
    {
        // Registered interfaces stay in Qt's cache until they are deleted by id. Left there, they
        // would refer to a whole that is gone.
        for (const auto& [number, id] : children_)
            QAccessible::deleteAccessibleInterface(id);
    }

    QQuickItem& item() const { return *static_cast<QQuickItem*>(object()); }
    // Can't fail, because `make` wraps only items that pass the same cast.
    const SpokenParts& parts() const { return dynamic_cast<const SpokenParts&>(item()); }

    QAccessibleInterface* parent() const override
    {
        // Skips ancestors that a screen reader doesn't know, and ends at the window if there are
        // no others.
        for (QQuickItem* above = item().parentItem(); above; above = above->parentItem())
            if (QQuickItemPrivate::get(above)->isAccessible)
                return QAccessible::queryAccessibleInterface(above);
        return QAccessible::queryAccessibleInterface(item().window());
    }
    int childCount() const override { return parts().partCount(); }
    QAccessibleInterface* child(int number) const override
    {
        if (number < 0 || number >= childCount())
            return nullptr;
        // A part is registered the first time it is asked for. Later calls find its id and return
        // the same interface, which `indexOfChild` relies on when it compares pointers.
        const auto [known, isNew] = children_.try_emplace(number, 0);
        if (isNew)
            known->second = QAccessible::registerAccessibleInterface(new AccessiblePart(const_cast<AccessibleParts&>(*this), number));
        return QAccessible::accessibleInterface(known->second);
    }
    int indexOfChild(const QAccessibleInterface* child) const override
    {
        for (const auto& [number, id] : children_)
            if (QAccessible::accessibleInterface(id) == child)
                return number;
        return -1;
    }
    QString text(QAccessible::Text which) const override
    {
        return which == QAccessible::Name ? parts().spokenName() : QString();
    }
    QRect rect() const override { return onScreen(item(), item().boundingRect()); }
    QAccessible::Role role() const override { return QAccessible::Document; }
    QAccessible::State state() const override
    {
        QAccessible::State state;
        state.readOnly = true;
        state.focusable = true;
        state.focused = item().hasActiveFocus();
        state.invisible = !item().isVisible();
        return state;
    }

private:
    mutable std::map<int, QAccessible::Id> children_;
};

SpokenParts::Part AccessiblePart::part() const
{
    // A reader may hold on to part 4 when only three are left. It then gets an empty part, and the
    // item isn't asked for a number that it doesn't have.
    return isValid() ? whole_.parts().part(number_) : SpokenParts::Part();
}

bool AccessiblePart::isValid() const
{
    // The order matters: counting the children needs the item, so first it must be known to exist.
    return whole_.isValid() && number_ < whole_.childCount();
}

QAccessibleInterface* AccessiblePart::parent() const
{
    return &whole_;
}

QRect AccessiblePart::rect() const
{
    return onScreen(whole_.item(), part().area);
}

QAccessibleInterface* make(const QString&, QObject* object)
{
    auto* item = qobject_cast<QQuickItem*>(object);
    // Null leaves the object to the other factories.
    return dynamic_cast<SpokenParts*>(item) ? new AccessibleParts(item) : nullptr;
}

} // namespace

void SpokenParts::announce(QQuickItem& item)
{
    // A static local runs this once, however many items are announced.
    static const bool isInstalled = (QAccessible::installFactory(make), true);
    Q_UNUSED(isInstalled);
    QQuickItemPrivate::get(&item)->setAccessible();
}

} // namespace korvo::content
