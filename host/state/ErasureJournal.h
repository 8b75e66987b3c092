#pragma once

#include "base/Record.h"
#include "base/Result.h"

namespace korvo::host {

class StateClaim;

// How far the erasure of a state directory has come, as the journal beside it says.
enum class ErasurePhase : std::uint8_t {
    reviewed, // its owner has been shown what would go; nothing has
    erasing,
    complete,
};

constexpr auto names(Enumeration<ErasurePhase>)
{
    return enumeration<ErasurePhase>({{"reviewed", ErasurePhase::reviewed},
                                      {"erasing", ErasurePhase::erasing},
                                      {"complete", ErasurePhase::complete}});
}

// Whether the directory may be opened: `HostDataErasurePending` once its erasure has begun, `UnsupportedStateErasure`
// for the journal of a later host, or what the JSON reader finds.
Outcome readStateErasureRecord(const StateClaim& claim);

} // namespace korvo::host
