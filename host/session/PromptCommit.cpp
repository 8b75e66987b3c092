#include "host/session/PromptCommit.h"

#include "host/session/Reservations.h"
#include "host/store/Store.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr std::size_t longestLine = 65'536;

// The event loop's connection doesn't wait for the disk by itself, but an agent can't give a prompt back.
Outcome commitToDisk(Store& store, Transaction& change)
{
    TRY(change.commit());
    return store.commitBarrier();
}

} // namespace

Outcome commitPrompt(Store& store, Reservations& reservations, const core::SessionTarget& target, Prompt prompt)
{
    assert(!store.inTransaction() && "the bytes would leave before the commit");
    if (prompt.line.size() > longestLine)
        return Error::InputLimit;
    auto change = TRY(Transaction::begin(store));
    auto reservation = TRY(reservations.begin(prompt.kind, prompt.command, target));
    TRY(prompt.record(store));
    TRY(reservations.witness(reservation));

    const Outcome committed = commitToDisk(store, change);
    if (committed) {
        prompt.send(std::move(prompt.line));
        return {};
    }
    TRY(reservations.hold(std::move(reservation), [prompt = std::move(prompt)](bool happened) -> Outcome {
        if (happened) // undone, a task waits in its queue again by itself
            prompt.send(prompt.line);
        return {};
    }));
    return committed;
}

} // namespace korvo::host
