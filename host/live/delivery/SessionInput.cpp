/*
 * Moves a session's input onward. stepSessionInput first clears up a commit whose fate is unknown,
 * then carries out controls, then takes up queued work if no delivery is open, and last builds,
 * pushes and, once it's done, settles the delivery. An error in one of the first three ends the
 * step, so what follows waits for the next call.
 */
#include "host/live/delivery/SessionInput.h"

#include "host/live/InputDelivery.h"
#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/live/delivery/InputSettlement.h"
#include "host/live/delivery/InputWriter.h"
#include "host/live/delivery/QueuedWork.h"

namespace korvo::host {
namespace {

// After a failed commit nothing is written or sent by anyone before it's known what became of it.
Outcome settleDoubt(Reservations& reservations, std::int64_t now)
{
    if (reservations.isHolding())
        TRY(reservations.recover(now));
    return reservations.isHolding() ? Outcome(Error::StorageBusy) : Outcome();
}

Outcome moveInput(LiveServices& services, LiveSession& session, std::int64_t now)
{
    // A failed build is kept rather than returned at once, so the delivery is still pushed and
    // settled in this step; the caller hears of it at the end.
    const Outcome built = buildPrompt(services, session);
    pushInputDelivery(services, session, now);
    const InputDelivery& delivery = *session.delivery;
    if (delivery.isDone() && !delivery.isBeingSettled && now >= delivery.settledFrom)
        services.settlements->add(settlementOf(services, session));
    return built;
}

} // namespace

Outcome stepSessionInput(LiveServices& services, LiveSession& session, std::int64_t now)
{
    TRY(settleDoubt(services.reservations, now));
    TRY(carryOutControls(services, session));
    if (!session.delivery)
        TRY(dispatchQueuedWork(services, session));
    return session.delivery ? moveInput(services, session, now) : Outcome();
}

bool hasOpenInput(const LiveSession& session)
{
    return session.delivery || !session.controls.empty();
}

std::optional<std::int64_t> inputDeadline(const LiveSession& session)
{
    const InputDelivery* delivery = session.delivery.get();
    if (!delivery || !delivery->after || delivery->isBeingSettled)
        return std::nullopt;
    // A done delivery waits for settledFrom, the time that moveInput tests, an open one for
    // deliverBy.
    return delivery->isDone() ? delivery->settledFrom : delivery->deliverBy;
}

} // namespace korvo::host
