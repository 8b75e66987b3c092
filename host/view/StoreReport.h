#pragma once

#include "base/LatencyReport.h"
#include "database/StatementCache.h"
#include "database/StoreStatistics.h"

// How the store's own statistics stand in the host's reports.
namespace korvo {

constexpr auto members(Record<StatementCache::Counters>)
{
    using Counters = StatementCache::Counters;
    return record(required("hits", &Counters::hits), required("compiles", &Counters::compiles),
                  required("evictions", &Counters::evictions), required("discarded", &Counters::discarded),
                  required("kept", &Counters::kept));
}

constexpr auto members(Record<StoreStatistics::Work>)
{
    using Work = StoreStatistics::Work;
    return record(required("vm_steps", &Work::vmSteps), required("fullscan_steps", &Work::fullscanSteps),
                  required("sorts", &Work::sorts), required("automatic_index_rows", &Work::automaticIndexRows),
                  required("reprepares", &Work::reprepares),
                  required("statement_peak_bytes", &Work::statementPeakBytes),
                  required("unavailable", &Work::unavailable));
}

void writeJson(json::Writer& writer, const StoreStatistics::Timed& calls);

namespace host {

// One connection. `open` tells a connection that has done nothing from one that isn't there.
void writeConnection(json::Writer& writer, const StoreStatistics& statistics, bool open);

} // namespace host

} // namespace korvo
