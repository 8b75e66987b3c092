#include "host/session/PromptCommit.h"

#include "host/session/Reservations.h"
#include "host/store/Store.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr std::size_t longestLine = 65'536;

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

    const Outcome committed = change.commit();
    if (committed)
        return prompt.send(std::move(prompt.line));
    TRY(reservations.hold(std::move(reservation), [prompt = std::move(prompt)](bool happened) -> Outcome {
        return happened ? prompt.send(prompt.line) : Outcome(); // undone, a task waits in its queue again by itself
    }));
    return committed;
}

} // namespace korvo::host
