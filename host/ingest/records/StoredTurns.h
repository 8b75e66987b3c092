#pragma once

#include "core/SessionTarget.h"
#include "host/provider/Translation.h"

namespace korvo {
class Store;
}

namespace korvo::host {

// What the store remembers of the turns and threads that a session's agent has named (`codex_turns`).
class StoredTurns final : public TurnLookup {
public:
    StoredTurns(Store& store, const core::SessionTarget& session) : store_(store), session_(session) {}

    Result<std::optional<KnownTurn>> find(std::string_view key, Arena& arena) const override;

private:
    Store& store_;
    const core::SessionTarget& session_;
};

} // namespace korvo::host
