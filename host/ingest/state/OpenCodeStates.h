/*
 * Lays out the OpenCode translator's state as records with JSON keys; StoredOpenCode wraps the one
 * StoredContext that holds the lists and counters. List entries have required keys, without which
 * the reading fails, while the optional ones fall back to the defaults given here. So an object
 * without a context gives empty lists, and a changed default changes how stored texts that lack
 * the key are read.
 */
#pragma once

#include "host/ingest/state/StoredText.h"
#include "host/provider/opencode/State.h"

// The memory of OpenCode's translator in its stored form. Lists are as long as they need to be; where "next" is given
// the list is a ring, whose oldest entry stands there.
namespace korvo::host {

struct StoredKnownId {
    StoredBytes<32> key;
    opencode::KnownAs value = opencode::KnownAs::Other;
    std::uint64_t used = 0;
};

constexpr auto members(Record<StoredKnownId>)
{
    return record(required("key", &StoredKnownId::key), required("value", &StoredKnownId::value),
                  required("used", &StoredKnownId::used));
}

struct StoredChild {
    StoredBytes<32> id;
    std::optional<std::uint32_t> prompt;
    // Becomes isWorking, so a child stored without this key counts as working.
    bool live = true;
    bool limited = false;
    std::uint32_t seen = 0;
};

constexpr auto members(Record<StoredChild>)
{
    return record(required("id", &StoredChild::id), optional("prompt", &StoredChild::prompt),
                  optional("live", &StoredChild::live), optional("limited", &StoredChild::limited),
                  optional("seen", &StoredChild::seen));
}

struct StoredTask {
    StoredBytes<32> call;
    // A task stored without this key comes back with isTold false.
    bool named = false;
};

constexpr auto members(Record<StoredTask>)
{
    return record(required("call", &StoredTask::call), optional("named", &StoredTask::named));
}

struct StoredContext {
    std::vector<StoredKnownId> entries;
    std::uint64_t clock = 0;
    std::vector<StoredChild> children;
    std::uint32_t tick = 0;
    std::vector<StoredTask> tasks;
    std::vector<StoredBytes<32>> endedCalls;
    // storedForm leaves this at 0. Another value in a stored text says at which place of
    // `endedCalls` the reading begins, with the places before it coming last.
    std::uint8_t endedNext = 0;
    std::uint32_t prompt = 0;
    std::vector<StoredBytes<32>> ignored;
    std::uint8_t ignoredNext = 0;
};

constexpr auto members(Record<StoredContext>)
{
    using C = StoredContext;
    return record(optional("entries", &C::entries), optional("clock", &C::clock), optional("children", &C::children),
                  optional("tick", &C::tick), optional("tasks", &C::tasks),
                  optional("ended_calls", &C::endedCalls), optional("ended_next", &C::endedNext),
                  optional("prompt", &C::prompt), optional("ignored", &C::ignored),
                  optional("ignored_next", &C::ignoredNext));
}

struct StoredOpenCode {
    StoredContext context;
};

constexpr auto members(Record<StoredOpenCode>)
{
    return record(optional("context", &StoredOpenCode::context));
}

StoredOpenCode storedForm(const opencode::State& state);
Result<opencode::State> openCodeState(const StoredOpenCode& stored); // `CorruptStorage` for lists that are too long

} // namespace korvo::host
