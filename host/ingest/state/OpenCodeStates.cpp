/*
 * Converts the OpenCode translator's state to its stored form and back. Lists are written at their
 * own length and refused on reading when they're longer than State allows. The ended calls and the
 * ignored keys may come as rings, which keysOf straightens.
 */
#include "host/ingest/state/OpenCodeStates.h"

namespace korvo::host {
namespace {

using opencode::Key;
using opencode::State;

template <class Stored, class Entries, class Store>
std::vector<Stored> listOf(const Entries& entries, Store store)
{
    std::vector<Stored> list;
    std::ranges::transform(entries, std::back_inserter(list), store);
    return list;
}

StoredBytes<32> storedKey(const Key& key)
{
    return {key};
}

// Oldest first.
std::vector<Key> keysOf(const std::vector<StoredBytes<32>>& ring, std::uint8_t next)
{
    std::vector<Key> keys;
    // A ring of c, a, b with next 1 gives a, b, c. The remainder brings a `next` beyond the end
    // back into the ring, and an empty ring never gets to the division. Places that hold Key() are
    // skipped as unused.
    for (std::size_t place = 0; place < ring.size(); ++place)
        if (const Key& key = ring[(next + place) % ring.size()].bytes; key != Key())
            keys.push_back(key);
    return keys;
}

} // namespace

StoredOpenCode storedForm(const State& state)
{
    const auto storedId = [](const opencode::KnownId& id) { return StoredKnownId{{id.key}, id.kind, id.used}; };
    const auto storedChild = [](const opencode::SubAgent& agent) {
        // Filled by position: isWorking and isHidden are neighbours, and swapping them would still
        // compile.
        return StoredChild{{agent.session}, agent.prompt, agent.isWorking, agent.isHidden, agent.seen};
    };
    // endedNext and ignoredNext keep their 0, which fits lists written in the state's own order,
    // from the first place on.
    return {{.entries = listOf<StoredKnownId>(state.ids, storedId),
             .clock = state.clock,
             .children = listOf<StoredChild>(state.agents, storedChild),
             .tick = state.tick,
             .tasks = listOf<StoredTask>(
                 state.tasks, [](const opencode::TaskCall& task) { return StoredTask{{task.call}, task.isTold}; }),
             .endedCalls = listOf<StoredBytes<32>>(state.endedTasks, storedKey),
             .prompt = state.prompts,
             .ignored = listOf<StoredBytes<32>>(state.foreign, storedKey)}};
}

Result<State> openCodeState(const StoredOpenCode& stored)
{
    const StoredContext& context = stored.context;
    // The limits are checked before anything is copied; endedCalls shares mostTasks with the
    // tasks.
    if (context.entries.size() > State::mostIds || context.children.size() > State::mostAgents ||
        context.tasks.size() > State::mostTasks || context.endedCalls.size() > State::mostTasks ||
        context.ignored.size() > State::mostForeign)
        return Error::CorruptStorage;
    State state{.clock = context.clock,
                .tick = context.tick,
                .endedTasks = keysOf(context.endedCalls, context.endedNext),
                .foreign = keysOf(context.ignored, context.ignoredNext),
                .prompts = context.prompt};
    for (const StoredKnownId& id : context.entries)
        state.ids.push_back({id.key.bytes, id.value, id.used});
    for (const StoredChild& child : context.children)
        state.agents.push_back({child.id.bytes, child.prompt, child.live, child.limited, child.seen});
    for (const StoredTask& task : context.tasks)
        state.tasks.push_back({task.call.bytes, task.named});
    return state;
}

} // namespace korvo::host
