#pragma once

#include "base/Hash.h"
#include "base/RecordNames.h"

#include <vector>

// What the translation of OpenCode's events remembers from one to the next: what the messages and their parts are, and
// which other conversations on the same server belong to sub-agents. Ids are kept as digests. A plain value, stored
// with the session (host/ingest/state).
namespace korvo::host::opencode {

using Key = std::array<char, 32>; // `keyOf` one or two ids

enum class KnownAs : std::uint8_t { User, Assistant, Message, Reasoning, Other }; // two messages, then three parts

constexpr auto names(Enumeration<KnownAs>)
{
    using enum KnownAs;
    return enumeration<KnownAs>(
        {{"user", User}, {"assistant", Assistant}, {"message", Message}, {"reasoning", Reasoning}, {"other", Other}});
}

struct KnownId {
    Key key{};
    KnownAs kind = KnownAs::Other;
    std::uint64_t used = 0; // when it was last needed

    friend bool operator==(const KnownId&, const KnownId&) = default;
};

struct SubAgent {
    Key session{};
    std::optional<std::uint32_t> prompt; // the number of the own turn that it works for; none for one of long ago
    bool isWorking = true;
    bool isHidden = false; // there were too many to show
    std::uint32_t seen = 0; // when it last spoke

    friend bool operator==(const SubAgent&, const SubAgent&) = default;
};

// A call that starts a sub-agent.
struct TaskCall {
    Key call{};
    bool isTold = false; // that the sub-agent has begun

    friend bool operator==(const TaskCall&, const TaskCall&) = default;
};

struct State {
    static constexpr std::size_t mostIds = 256;
    static constexpr std::size_t mostAgents = 48;
    static constexpr std::size_t mostShown = 32;
    static constexpr std::size_t mostTasks = 16;
    static constexpr std::size_t mostForeign = 8;

    std::vector<KnownId> ids;
    std::uint64_t clock = 0; // uses of them so far
    std::vector<SubAgent> agents;
    std::uint32_t tick = 0; // events of sub-agents so far
    std::vector<TaskCall> tasks;  // that aren't over
    std::vector<Key> endedTasks;  // oldest first, as in the next one
    std::vector<Key> foreign;     // conversations that aren't of this session
    std::uint32_t prompts = 0;    // own turns so far
    // The turn ended with an error, and OpenCode is about to say once more that it has ended. Not stored.
    bool endsTwice = false;

    friend bool operator==(const State&, const State&) = default;
};

Key keyOf(std::string_view id);
Key keyOf(std::string_view message, std::string_view part);

} // namespace korvo::host::opencode
