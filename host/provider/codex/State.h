#pragma once

#include "base/Hash.h"
#include "base/RecordNames.h"
#include "host/provider/InlineText.h"

#include <vector>

// What the translation of Codex's lines remembers from line to line: the turn that the host began, and the sub-agents,
// which speak on the same connection. A plain value: a line is translated on a copy, and a failed one leaves the state
// as it was. It is stored with the session (host/ingest/state).
namespace korvo::host::codex {

using ShortId = InlineText<64>; // of Codex's own
using LineDigest = std::array<char, 32>;

enum class TurnStage : std::uint8_t {
    Idle,
    Pending, // the agent was asked to begin it; it may have told its id already
    Active,
    Ended
};

constexpr auto names(Enumeration<TurnStage>)
{
    using enum TurnStage;
    return enumeration<TurnStage>({{"idle", Idle}, {"pending", Pending}, {"active", Active}, {"ended", Ended}});
}

struct EndedTurn {
    ShortId turn;
    LineDigest started{};
    LineDigest completed{};

    friend bool operator==(const EndedTurn&, const EndedTurn&) = default;
};

struct OwnTurn {
    static constexpr std::size_t mostEnded = 16;

    TurnStage stage = TurnStage::Idle;
    ShortId command; // that began it
    ShortId turn;    // Codex's id of it; empty until it's known
    LineDigest started{};
    std::vector<EndedTurn> ended; // the latest, oldest first

    friend bool operator==(const OwnTurn&, const OwnTurn&) = default;

    std::string_view running() const { return stage == TurnStage::Active ? turn.view() : std::string_view(); }
};

struct SubAgent {
    ShortId thread;
    ShortId tool; // the call that started it: its work is shown below that
    ShortId turn; // that it is at; empty while it rests
    std::uint64_t root = 0;              // `tagOf` the own turn that it works for; 0 while unknown
    std::optional<std::uint32_t> prompt; // the number of that turn
    std::array<std::uint64_t, 4> ended{}; // tags of its latest turns, oldest first
    std::uint32_t seen = 0;              // when it last spoke
    bool isHidden = false;               // there were too many to show
    bool isNoted = false;                // and the person knows

    friend bool operator==(const SubAgent&, const SubAgent&) = default;
};

struct State {
    static constexpr std::size_t mostAgents = 48;
    static constexpr std::size_t mostShown = 32;
    static constexpr std::size_t mostForeign = 8;
    static constexpr std::size_t mostUnknown = 16;

    OwnTurn own;
    std::vector<SubAgent> agents;
    std::uint8_t cursor = 0;   // where the search for one to take over goes on
    std::uint32_t prompts = 0; // own turns so far
    std::uint32_t tick = 0;    // lines of sub-agents so far
    std::vector<ShortId> foreign;       // threads that aren't of this session, oldest first
    std::vector<std::uint64_t> unknown; // tags of what was new to the host and has been told, oldest first
    // The latest call that starts a sub-agent, while it hasn't named the thread: that may speak first. Not stored.
    ShortId spawning;

    friend bool operator==(const State&, const State&) = default;
};

// Never 0.
inline std::uint64_t tagOf(std::string_view text)
{
    const auto hash = digest<Sha256>(text);
    return loadBigEndian<std::uint64_t>(hash.data()) | 1;
}

// Keeps the latest ones.
template <class Entry>
void remember(std::vector<Entry>& entries, std::size_t most, Entry entry)
{
    if (entries.size() == most)
        entries.erase(entries.begin());
    entries.push_back(std::move(entry));
}

} // namespace korvo::host::codex
