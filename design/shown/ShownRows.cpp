/*
 * Turns each new list into row removals, insertions and updates for views, and keeps one
 * ShownObject per row id, made when it's first asked for.
 */
#include "design/shown/ShownRows.h"

#include <QtQml/QQmlEngine>

namespace korvo::views {

void ShownRows::update(std::vector<Row> rows)
{
    const auto isSame = [this](const Row& one, const Row& other) { return one == other || id(one) == id(other); };
    // From ids a b c d to a x c d, start is 1 and the loop below brings both rests from 3 to 1: b
    // goes, x comes.
    const auto [oldEnd, newEnd] = std::ranges::mismatch(rows_, rows, isSame);
    const std::size_t start = oldEnd - rows_.begin();
    std::size_t oldRest = rows_.size() - start, newRest = rows.size() - start;
    while (oldRest && newRest && isSame(rows_[start + oldRest - 1], rows[start + newRest - 1]))
        --oldRest, --newRest;

    if (oldRest) {
        beginRemoveRows({}, start, start + oldRest - 1);
        for (std::size_t place = start; place < start + oldRest; ++place)
            if (const auto shown = shown_.find(id(rows_[place])); shown != shown_.end()) {
                // Views may still use the object while the removal is being announced, so it's
                // deleted later and not by the erase.
                shown->second.release()->deleteLater();
                shown_.erase(shown);
            }
        rows_.erase(rows_.begin() + start, rows_.begin() + start + oldRest);
        endRemoveRows();
    }
    if (newRest) {
        beginInsertRows({}, start, start + newRest - 1);
        rows_.insert(rows_.begin() + start, rows.begin() + start, rows.begin() + start + newRest);
        endInsertRows();
    }
    // Both lists now have the same ids in the same order. A different pointer is a newer value,
    // passed to the object that views already hold.
    for (std::size_t place = 0; place < rows.size(); ++place) {
        if (rows_[place] == rows[place])
            continue;
        rows_[place] = rows[place];
        if (const auto shown = shown_.find(id(rows[place])); shown != shown_.end())
            shown->second->replace(rows[place]);
    }
}

ShownObject* ShownRows::shownRow(int place) const
{
    auto& shown = shown_[id(rows_[place])];
    if (!shown) {
        shown = std::make_unique<ShownObject>(type_, rows_[place], nullptr);
        // shown_ owns it; without this the QML engine might delete it as garbage.
        QQmlEngine::setObjectOwnership(shown.get(), QQmlEngine::CppOwnership);
    }
    return shown.get();
}

// Deletes the object at once, while the row stays in the list.
void ShownRows::release(int place) { shown_.erase(id(rows_[place])); }

QVariant ShownRows::data(const QModelIndex& index, int) const
{
    return QVariant::fromValue<QObject*>(shownRow(index.row()));
}

} // namespace korvo::views
