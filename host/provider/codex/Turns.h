#pragma once

#include "host/provider/codex/Line.h"

// Codex gives each turn an id of its own. These join it to the command by which the host began the turn. `Error`s for
// what can't follow from what came before: `ProviderTurnMismatch`, `NoActiveTurn`.
namespace korvo::host::codex {

// A prompt goes out. `TurnInProgress` while another turn runs.
Outcome beginOwnTurn(State& state, std::string_view command);
// The answer to it tells the id.
Outcome bindOwnTurn(OwnTurn& own, std::string_view command, std::string_view turn);

// Which turn an item, or a piece of one, belongs to: the present one, or one that is over.
Outcome placeInTurn(const Line& line, ProviderRecord& record);

// "turn/started" and "turn/completed" of the session's own thread. What comes again is passed over.
Outcome readOwnTurn(const Line& line);

// "completed", "failed", "interrupted", or none while it runs.
Result<std::optional<TurnPhase>> readTurnEnd(const Line& line, const json::Value& turn);

ProviderNotice readErrorNotice(const json::Value& error, NoticeRecovery recovery);

} // namespace korvo::host::codex
