#pragma once

#include "design/shown/ShownObject.h"

#include <QtCore/QAbstractListModel>

#include <unordered_map>

namespace korvo::views {

// A list of rows for QML. Its owner only ever hands over a new list; what was added, removed and changed is found here,
// by the rows' ids, so that views keep, animate and update the right ones.
class ShownRows : public QAbstractListModel {
public:
    ShownRows(const ShownType& type, QObject* parent) : QAbstractListModel(parent), type_(type) {}

    void update(std::vector<Row> rows);

    const Row& row(int place) const { return rows_[place]; }
    ShownObject* shownRow(int place) const; // made when first asked for
    void release(int place);                // until it's asked for again

    int rowCount(const QModelIndex& = {}) const override { return rows_.size(); }
    QVariant data(const QModelIndex& index, int role) const override;
    QHash<int, QByteArray> roleNames() const override { return {{Qt::UserRole, "row"}}; }

private:
    const std::string& id(const Row& row) const { return type_.id(row.get()); }

    const ShownType& type_;
    std::vector<Row> rows_;
    mutable std::unordered_map<std::string, std::unique_ptr<ShownObject>> shown_;
};

} // namespace korvo::views
