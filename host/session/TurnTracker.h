#pragma once

#include "core/records/provider/RecordWords.h"
#include "host/session/StoredDigest.h"

#include <algorithm>
#include <array>
#include <optional>

namespace korvo::host {

// What the host follows of an agent's turn while it reads the agent's output. Stored with each batch of that output, so
// that a new daemon can go on with a running agent.
struct TurnTracker {
    static constexpr std::size_t slots = 16;

    TurnPhase phase = TurnPhase::Finished;
    bool providerWaiting = false;
    StoredDigest turn; // SHA-256 of the turn's id; zeros before the first
    bool started = false;
    bool exited = false;

    // The agent's open requests, by their digests, and the latest that were settled, as a ring.
    std::array<std::optional<AttentionKey>, slots> pending;
    std::array<std::optional<AttentionKey>, 64> resolved;
    std::uint8_t resolvedCursor = 0;

    // By slot of `pending`: the turn goes on without an answer; the request outlives the turn.
    std::array<bool, slots> nonblocking{};
    std::array<bool, slots> persistent{};

    bool wake = false; // the agent works on its own after its turn's end

    bool tracks(const AttentionKey& request) const { return std::ranges::find(pending, request) != pending.end(); }

    friend bool operator==(const TurnTracker&, const TurnTracker&) = default;
};

} // namespace korvo::host
