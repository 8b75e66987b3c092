#pragma once

#include "core/protocol/Attention.h"
#include "core/protocol/SessionRow.h"

#include <memory>
#include <span>

namespace korvo {

// A session as every part of the app shows it. It never changes: what changed is a new object under the same id.
struct SessionEntry {
    using Activity = protocol::SessionActivity;
    using Decision = protocol::AttentionKind;
    enum class Group : std::uint8_t { NeedsYou, Working, Idle };

    std::string id; // stays when the session is resumed
    core::SessionTarget target;
    std::string computer; // its name
    bool isLive = false;  // the computer is connected now; else all this is what it last said
    std::string provider; // as the host spells it
    std::string agent;    // its name for people
    std::string title;
    std::string project;
    std::string folder; // where its agent works
    bool isPractice = false;

    Group group = Group::Idle;
    std::optional<Activity> activity; // none: a state that a newer host has added
    std::uint64_t sequence = 0;       // of the state
    bool hasFailed = false;
    std::optional<Decision> decision; // what it waits for
    std::string request;              // what it asks, in a line
    std::int64_t requests = 0;        // that are open
    std::optional<protocol::SessionStep> step;
    std::string outcome; // the last words of the agent
    std::optional<protocol::SessionPermissionMode> permission;
    std::optional<std::int64_t> startedAt; // of the turn, milliseconds since 1970
    std::int64_t createdAt = 0;            // seconds since 1970
    std::int64_t run = 0;
    std::vector<protocol::QueuedInput> queued; // messages that wait for the agent, in their order
    bool isStopped = false; // its last turn didn't end well, so nothing of them goes by itself

    bool needsYou() const { return decision.has_value(); }
    bool isAtWork() const { return needsYou() || group == Group::Working; }
    bool hasEnded() const { return activity == Activity::Ended; }
};

using SessionEntryPointer = std::shared_ptr<const SessionEntry>;

struct ComputerName {
    std::string name;
    bool isLive = false;
};

// `open` are the computer's questions and approvals that wait for the person.
SessionEntryPointer makeSessionEntry(const protocol::SessionRow& row, std::span<const protocol::AttentionItem> open,
                                     const ComputerName& computer);

std::string agentName(std::string_view provider); // "claude-native" → "Claude Code"

// In words: what it does, and the second line of its row.
std::string stateWords(const SessionEntry& entry);
std::string detailOf(const SessionEntry& entry, bool isUnseen, bool namesComputers);

} // namespace korvo
