#pragma once

#include "core/records/fleet/FleetPage.h"

// How hosts write what core/records/fleet/FleetPage.h reads.
namespace korvo::core {

// Each append to `into`. One to 128 heads, all of one host: `BatchLimit`, `WrongHost`.
Outcome writeFleetHeads(ByteVector& into, const HostId& host, std::span<const FleetHead> heads);

// The answer to a client that has the events up to `after`. Where they were pruned the batch is empty, and the page's
// cursor is the last one that was.
Outcome writeFleetPage(ByteVector& into, const SessionTarget& target, std::uint64_t after, const FleetPage& page);

} // namespace korvo::core
