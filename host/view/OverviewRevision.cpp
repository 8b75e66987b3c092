/*
 * Reads the one row of `overview_clock`, and takes a missing row or a number below 1 for corrupt
 * storage.
 */
#include "host/view/OverviewRevision.h"

#include "database/Store.h"

namespace korvo::host {
namespace {

constexpr Sql selectRevision = "SELECT revision FROM overview_clock WHERE id=1";

} // namespace

Result<std::int64_t> readOverviewRevision(Store& store)
{
    auto row = TRY(store.prepare(selectRevision));
    if (!TRY(row.step()) || row.columnInteger(0) <= 0)
        return Error::CorruptStorage;
    return row.columnInteger(0);
}

} // namespace korvo::host
