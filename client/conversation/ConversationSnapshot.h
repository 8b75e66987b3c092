#pragma once

#include "client/conversation/ConversationItem.h"
#include "core/SessionTarget.h"
#include "core/decisions/SlashCommands.h"

namespace korvo {

namespace core {
struct Projection;
}

// What belongs to one prompt and the agent's work on it.
struct ConversationTurn {
    std::string id;
    std::optional<TurnPhase> phase;
    std::optional<RecordOrigin> origin;
    std::optional<std::int64_t> startedAt; // milliseconds since 1970
    std::optional<std::int64_t> endedAt;
    bool isActive = false;
    std::vector<std::uint32_t> items; // their places in the snapshot

    std::optional<std::int64_t> workingSince() const { return isActive ? startedAt : std::nullopt; }

    friend bool operator==(const ConversationTurn&, const ConversationTurn&) = default;
};

// A session's conversation at one moment. It never changes, and what is the same as in the snapshot before is the same
// object.
struct ConversationSnapshot {
    core::SessionTarget target;
    std::uint64_t cursor = 0; // the last event in it
    std::vector<ConversationItemPointer> items; // in the order in which they first came
    std::vector<ConversationTurn> turns;        // also
    bool truncated = false;        // earlier messages are not in it: history has them
    bool hasPartialRecord = false; // the last event ended within a record

    std::shared_ptr<const std::string> terminal; // the end of what a terminal session printed, valid UTF-8; may be null
    bool terminalTruncated = false;              // it printed more before

    std::shared_ptr<const core::SlashCommands> slashCommands; // null until the agent has told of some

    std::vector<ConversationItemPointer> pending() const; // open questions and approvals
    const ConversationTurn* turnOf(const ConversationItem& item) const;
};

using ConversationSnapshotPointer = std::shared_ptr<const ConversationSnapshot>;

// Items, turns and flags of a projection that is bound to a session. What is the same as in the snapshot `before` (null
// when there is none) is taken over from there. `isContinued` says that the projection is the one that it was taken of,
// neither reset nor restored since: then there is nothing to compare.
ConversationSnapshot takeSnapshot(const core::Projection& projection, const ConversationSnapshot* before,
                                  bool isContinued);

} // namespace korvo
