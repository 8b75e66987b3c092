/*
 * Installs an input in a session and commits its rows through commitPrompt, which gets three
 * callbacks. `record` writes within the transaction, `send` gives the line back to the delivery
 * and applies a begun turn, and `drop` takes the input away again. `send` may run after this
 * function has returned, so the begun turn is shared by pointer, whereas `record` refers to locals
 * and must run before.
 */
#include "host/live/delivery/CommitInput.h"

#include "host/ingest/requests/RequestJournal.h"
#include "host/live/LiveSession.h"
#include "host/live/delivery/TimedStage.h"
#include "host/live/delivery/TurnBegin.h"
#include "host/session/PromptCommit.h"

#include <cassert>

namespace korvo::host {

Outcome commitInput(const LiveServices& services, LiveSession& session, NewInput input, const Moment& now)
{
    assert(!session.delivery);
    Reservations& reservations = services.reservations;
    // Checked before the session is touched, so a busy store leaves it without a delivery.
    if (reservations.isHolding())
        return Error::StorageBusy;

    session.delivery = std::make_unique<InputDelivery>(std::move(input.delivery));
    InputDelivery& delivery = *session.delivery;
    // The line itself is on its way by then.
    const std::string requests = session.runtime.protocol().answersOnce ? delivery.line : std::string();

    const auto turn = std::make_shared<std::optional<BegunTurn>>();
    Prompt prompt{.command = delivery.command, .line = std::exchange(delivery.line, {}), .kind = input.kind};
    prompt.record = [&, turn](Store& store, Reservation& reservation) -> Outcome {
        TRY(input.record(store));
        TRY(journalRequests(store, session.slot.target, session.runtime.kind, requests));
        if (!delivery.beginsTurn)
            return {};
        Arena arena;
        *turn = TRY(beginProviderTurn(services, session, delivery.command, now, arena));
        return reservation.add(ReservationStatement::ProviderRecord, ledgerRow(session.slot.target, (*turn)->record));
    };
    prompt.send = [&services, &session, turn](std::string line, Durability::Generation after) {
        session.delivery->line = std::move(line);
        session.delivery->after = after;
        ++session.deliveries;
        if (*turn)
            applyBegunTurn(services, session, std::move(**turn));
    };
    prompt.drop = [&session] { session.delivery.reset(); };

    const Outcome committed = timeStage(services, Stage::reserve, [&] {
        return commitPrompt(services.store, reservations, session.slot.target, std::move(prompt));
    });
    if (committed)
        return {};
    if (!reservations.isHolding()) {
        session.delivery.reset();
        return committed;
    }
    (void)reservations.recover(now.monotonic); // most often the store can tell at once
    // recover may have called one of the two already. After `drop` there is no delivery; after
    // `send` its `after` is set, and only that counts as success.
    return session.delivery && session.delivery->after ? Outcome() : committed;
}

} // namespace korvo::host
