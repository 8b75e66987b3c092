#pragma once

#include "base/Result.h"
#include "core/SessionTarget.h"

#include <cstdint>

namespace korvo {
class Store;
}

// The store doesn't keep what agents said for ever: the latest 16,384 events of a run, and for all sessions together
// 384 MiB. Beyond that the oldest go, in portions, until 300 MiB are left. The latest batch of a running session stays.
namespace korvo::host {

struct RetentionLimits {
    std::int64_t events = 16'384;         // of one run
    std::int64_t mostBytes = 402'653'184; // of all sessions together
    std::int64_t keptBytes = 314'572'800;
    std::int64_t portion = 4'194'304; // bytes that one call may take away, so that the loop never stands still
};

// After the session's events have come to `cursor`; only within a write transaction. Clients that read on from before
// what is kept get to know it by `sessions.retained_from`.
Outcome retainProviderRecords(Store& store, const core::SessionTarget& session, std::int64_t cursor,
                              const RetentionLimits& limits = {});

} // namespace korvo::host
