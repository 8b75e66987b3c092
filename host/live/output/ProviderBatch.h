#pragma once

#include "host/provider/AgentProtocol.h"
#include "host/provider/ProviderFailure.h"

namespace korvo::host {

struct LiveSession;

// A few lines of one agent and what they mean: all that is stored together. Records point into what was seen and into
// the arena.
struct ProviderBatch {
    static constexpr std::size_t mostLines = 8;
    static constexpr std::size_t mostBytes = 65'536; // a first line may be longer

    LiveSession* session = nullptr;
    std::string seen;       // on the agent's socket
    std::size_t size = 0;   // how much of it this is
    std::size_t lines = 0;
    bool isPiece = false;   // of a line that its socket can't hold
    std::vector<ProviderRecord> records;
    std::string replies;    // refusals of requests that nobody serves
    TranslationState state; // after the last line
    OpeningStep opening;
    std::optional<ProviderFailure> failure; // the first line ends the agent
    Arena arena;

    void begin(LiveSession& next);
    bool isEmpty() const { return size == 0 && lines == 0; }
};

// Reads what lies on the session's socket; nothing is taken, and nothing else changes. Empty when there is no whole line
// yet. The lines before one that fails make a batch of their own. Only storage trouble is an error. `turns` is for agents
// that name theirs, `now` is monotonic, in nanoseconds.
Outcome readProviderBatch(LiveSession& session, ProviderBatch& batch, const TurnLookup* turns, std::int64_t now);

} // namespace korvo::host
