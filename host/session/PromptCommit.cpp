/*
 * Writes the record and its reservation in one transaction and passes the bytes on only after the
 * commit. A failed commit leaves the outcome open, so the prompt then moves into a callback that
 * runs once it is known.
 */
#include "host/session/PromptCommit.h"

#include "database/Database.h"
#include "database/Store.h"
#include "host/session/Reservations.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr std::size_t longestLine = 65'536;

// Everything that was committed so far, and so this as well.
Durability::Generation latestCommit(Store& store)
{
    return store.database().durability().current();
}

} // namespace

Outcome commitPrompt(Store& store, Reservations& reservations, const core::SessionTarget& target, Prompt prompt)
{
    assert(!store.inTransaction() && "the bytes would leave before the commit");
    if (prompt.line.size() > longestLine)
        return Error::InputLimit;
    auto change = TRY(Transaction::begin(store));
    auto reservation = TRY(reservations.begin(prompt.kind, prompt.command, target));
    TRY(prompt.record(store, reservation));
    TRY(reservations.witness(reservation));

    const Outcome committed = change.commit();
    if (committed) {
        // Read after the commit, so that the generation covers it.
        prompt.send(std::move(prompt.line), latestCommit(store));
        return {};
    }
    // The callback owns the prompt but only refers to `store`, which has to outlive the hold.
    TRY(reservations.hold(std::move(reservation), [&store, prompt = std::move(prompt)](bool happened) -> Outcome {
        if (happened)
            prompt.send(prompt.line, latestCommit(store));
        else
            prompt.drop();
        return {};
    }));
    return committed;
}

} // namespace korvo::host
