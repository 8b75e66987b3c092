/*
 * Turns the in-memory state of the Codex translator into its stored form and back. storedForm pads
 * each list to its fixed length and notes where the next entry goes; codexState checks the lists,
 * puts their entries in order and drops unused places. Both ways take their limits from State and
 * OwnTurn, so a changed limit makes filled lists stored before it unreadable. The first list that
 * doesn't fit ends the reading with `CorruptStorage`.
 */
#include "host/ingest/state/CodexStates.h"

namespace korvo::host {
namespace {

using codex::State;

// A full ring begins with its oldest entry.
template <class Stored, class Entry, class Store>
std::vector<Stored> ringOf(const std::vector<Entry>& entries, std::size_t size, Store store)
{
    // Places after the last entry keep the default value, by which entriesOf knows them as unused.
    // There must be no more than `size` entries, since transform doesn't grow the ring.
    std::vector<Stored> ring(size);
    std::ranges::transform(entries, ring.begin(), store);
    return ring;
}

// The entries in use, oldest first; none when nothing was stored.
template <class Entry, class Stored, class Restore, class IsUsed>
Result<std::vector<Entry>> entriesOf(const std::vector<Stored>& ring, std::size_t size, std::size_t next,
                                     Restore restore, IsUsed isUsed)
{
    // An empty ring passes, as a list left out of the text reads so, but `next` must be below
    // `size` even then.
    if ((!ring.empty() && ring.size() != size) || next >= size)
        return Error::CorruptStorage;
    std::vector<Entry> entries;
    // With size 4, next 1 and a ring of d, a, b, c this visits places 1, 2, 3, 0 and yields a, b,
    // c, d. In a ring of a, b and two unused places next is 2, and the unused ones are passed over
    // before a and b.
    for (std::size_t place = 0; place < ring.size(); ++place)
        if (const Stored& stored = ring[(next + place) % size]; isUsed(stored))
            entries.push_back(restore(stored));
    return entries;
}

// Five entries of 16 give 5, the first free place; 16 of 16 give 0, where the oldest entry stands.
template <class Stored>
std::uint8_t nextIn(const std::vector<Stored>& entries, std::size_t size)
{
    return static_cast<std::uint8_t>(entries.size() % size);
}

StoredSubAgent storedAgent(const codex::SubAgent& agent)
{
    return {.thread = StoredText(agent.thread),
            .label = StoredText(agent.tool),
            .turn = StoredText(agent.turn),
            .root = agent.root,
            .prompt = agent.prompt,
            .ended = {agent.ended.begin(), agent.ended.end()},
            .seen = agent.seen,
            .limited = agent.isHidden,
            .noted = agent.isNoted};
}

codex::SubAgent subAgent(const StoredSubAgent& stored)
{
    codex::SubAgent agent{.thread = stored.thread.text(),
                          .tool = stored.label.text(),
                          .turn = stored.turn.text(),
                          .root = stored.root,
                          .prompt = stored.prompt,
                          .seen = stored.seen,
                          .isHidden = stored.limited,
                          .isNoted = stored.noted};
    // The length of `stored.ended` must have been checked before, as the target doesn't grow. An
    // empty one leaves the defaults.
    std::ranges::copy(stored.ended, agent.ended.begin());
    return agent;
}

} // namespace

StoredCodex storedForm(const State& state)
{
    const codex::OwnTurn& own = state.own;
    const auto storedTurn = [](const codex::EndedTurn& turn) {
        return StoredEndedTurn{StoredText(turn.turn), {turn.started}, {turn.completed}};
    };
    StoredCodex stored;
    stored.owned = {.phase = own.stage,
                    .command = StoredText(own.command),
                    .turn = StoredText(own.turn),
                    .started = {own.started},
                    .retired = ringOf<StoredEndedTurn>(own.ended, codex::OwnTurn::mostEnded, storedTurn),
                    .retiredNext = nextIn(own.ended, codex::OwnTurn::mostEnded)};
    // The children have no next place of their own: the cursor goes along as it is, and codexState
    // reads them from place 0.
    stored.agents = {.children = ringOf<StoredSubAgent>(state.agents, State::mostAgents, storedAgent),
                     .cursor = state.cursor,
                     .prompt = state.prompts,
                     .tick = state.tick,
                     .ignored = ringOf<StoredText<64>>(state.foreign, State::mostForeign,
                                                       [](const codex::ShortId& id) { return StoredText(id); }),
                     .ignoredNext = nextIn(state.foreign, State::mostForeign)};
    // Padding places come with an empty `ended`; this gives them the full length, filled with
    // zeros, like the used ones.
    for (StoredSubAgent& agent : stored.agents.children)
        agent.ended.resize(codex::SubAgent().ended.size());
    stored.labels = {.known = ringOf<std::uint64_t>(state.unknown, State::mostUnknown, std::identity()),
                     .next = nextIn(state.unknown, State::mostUnknown)};
    return stored;
}

Result<State> codexState(const StoredCodex& stored)
{
    const auto& [owned, agents, labels] = stored;
    State state{.cursor = agents.cursor, .prompts = agents.prompt, .tick = agents.tick};
    const auto hasText = [](const StoredText<64>& text) { return text.length != 0; };
    // Has to hold before subAgent copies `ended`. It's asked of each child, also of those without
    // a thread, which are dropped later.
    const auto isSound = [](const StoredSubAgent& agent) {
        return agent.ended.empty() || agent.ended.size() == codex::SubAgent().ended.size();
    };
    if (!std::ranges::all_of(agents.children, isSound))
        return Error::CorruptStorage;
    state.own = {.stage = owned.phase,
                 .command = owned.command.text(),
                 .turn = owned.turn.text(),
                 .started = owned.started.bytes,
                 .ended = TRY(entriesOf<codex::EndedTurn>(
                     owned.retired, codex::OwnTurn::mostEnded, owned.retiredNext,
                     [](const StoredEndedTurn& turn) {
                         return codex::EndedTurn{turn.turn.text(), turn.started.bytes, turn.completed.bytes};
                     },
                     [&](const StoredEndedTurn& turn) { return hasText(turn.turn); }))};
    state.agents = TRY(entriesOf<codex::SubAgent>(agents.children, State::mostAgents, 0, subAgent,
                                                  [&](const StoredSubAgent& agent) { return hasText(agent.thread); }));
    state.foreign =
        TRY(entriesOf<codex::ShortId>(agents.ignored, State::mostForeign, agents.ignoredNext,
                                      [](const StoredText<64>& id) { return id.text(); }, hasText));
    // Zero marks an unused place, so a tag of 0 wouldn't come back.
    state.unknown = TRY(entriesOf<std::uint64_t>(labels.known, State::mostUnknown, labels.next, std::identity(),
                                                 [](std::uint64_t tag) { return tag != 0; }));
    return state;
}

} // namespace korvo::host
