#pragma once

#include "database/Store.h"
#include "host/request/Command.h"
#include "host/session/StoredDigest.h"

#include <functional>
#include <span>

namespace korvo::host {

struct LiveServices;

// A command whose input is about to leave, or whose fate is being stored.
struct WitnessedCommand {
    std::string_view id;
    CommandDigest digest{};
    core::SessionTarget target;
    std::uint64_t delivery = 0; // counts what its session was told
    std::uint64_t arrival = 0;  // counts the commands
    std::optional<StoredDigest> record = {}; // of the turn that it begins, in the ledger
};

// Part of the chain: never change one.
enum class CommandPhase : std::uint8_t { Begun = 0, Settled = 1 };

// Commits what is written for up to four commands, with a link in their chain that vouches for it. `settle` is told once
// whether that happened: before this returns or, when the commit failed and the store can't say, later; until then
// nobody else writes. When this fails, nothing was written and `settle` isn't called.
Outcome commitCommands(const LiveServices& services, Transaction& change, CommandPhase phase,
                       std::span<const WitnessedCommand> commands, std::function<void(Outcome)> settle);

} // namespace korvo::host
