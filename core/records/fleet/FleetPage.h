#pragma once

#include "core/records/EventBatch.h"

// What hosts answer while a client catches up: the heads of their sessions, and pages of one session's events.
namespace korvo::core {

struct FleetHead {
    SessionTarget target;
    std::uint64_t cursor;
};

constexpr std::size_t maximumFleetHeads = 128;

// `Malformed`, `WrongHost`, or `BufferTooSmall` when `into` can't hold them.
Result<std::size_t> readFleetHeads(Bytes list, const HostId& host, std::span<FleetHead> into);

struct FleetPage {
    Bytes batch; // in the answer or in the scratch memory; may be empty
    std::uint64_t cursor = 0;
    bool pruned = false;  // the host holds no events up to `cursor` any more
    bool retired = false; // the host doesn't know the session any more
};

// The page that answers `request` for the events after a cursor. Its events are checked to be exactly those from there
// to the page's own cursor. `Malformed`, `WrongTarget`, `BufferTooSmall` when the scratch memory runs out.
Result<FleetPage> readFleetPage(Bytes answer, std::string_view request, const SessionTarget& target,
                                std::uint64_t after, MutableBytes scratch);

} // namespace korvo::core
