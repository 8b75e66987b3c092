#include "host/live/delivery/SessionInput.h"

#include "host/live/InputDelivery.h"
#include "host/live/LiveSession.h"
#include "host/live/delivery/InputSettlement.h"
#include "host/live/delivery/InputWriter.h"
#include "host/live/delivery/QueuedWork.h"
#include "host/live/delivery/TimedStage.h"

namespace korvo::host {
namespace {

// After a failed commit nothing is written or sent by anyone before it's known what became of it.
Outcome settleDoubt(Reservations& reservations, std::int64_t now)
{
    if (reservations.isHolding())
        TRY(reservations.recover(now));
    return reservations.isHolding() ? Outcome(Error::StorageBusy) : Outcome();
}

} // namespace

Outcome stepSessionInput(LiveServices& services, LiveSession& session, std::int64_t now)
{
    TRY(settleDoubt(services.reservations, now));
    TRY(carryOutControls(services, session));
    if (session.delivery) {
        const Outcome built = buildPrompt(services, session);
        pushInputDelivery(services, session, now);
        TRY(built);
        if (!session.delivery->isDone())
            return {};
        const Moment moment = TRY(momentOf(services));
        TRY(timeStage(services, Stage::settle, [&] { return settleInput(services, session, moment); }));
    }
    TRY(dispatchQueuedWork(services, session));
    if (session.delivery)
        pushInputDelivery(services, session, now);
    return {};
}

bool hasOpenInput(const LiveSession& session)
{
    return session.delivery || !session.controls.empty();
}

bool waitsForRoom(const LiveSession& session)
{
    return session.delivery && session.delivery->awaitsRoom;
}

std::optional<std::int64_t> inputDeadline(const LiveSession& session)
{
    const bool isWaiting = session.delivery && session.delivery->after && !session.delivery->isDone();
    return isWaiting ? std::optional(session.delivery->deliverBy) : std::nullopt;
}

} // namespace korvo::host
