/*
 * Moves a session's one input through its states: its line is built if it has files, then written
 * byte by byte to the agent's socket, and ends as dispatched, failed or partial. The count of
 * written bytes decides between the last two, and also whether the input can still be taken back.
 * Nothing here waits: when the socket is full or the command isn't on disk yet, the call returns
 * and a later one goes on from the same place. The functions expect that the session has a
 * delivery.
 */
#include "host/live/delivery/InputWriter.h"

#include "host/live/InputDelivery.h"
#include "host/live/LiveSession.h"
#include "host/live/delivery/TimedStage.h"
#include "host/platform/Sockets.h"

#include <cassert>

namespace korvo::host {
namespace {

// With 0 bytes written the agent knows nothing of the input; after 1 of 200 it has the beginning
// of a line, which is another outcome for whoever asks.
void giveUp(InputDelivery& delivery)
{
    delivery.state = delivery.written == 0 ? CommandState::Failed : CommandState::Partial;
}

// The deadline itself is already too late. A session that is stopping still gets its plain text,
// but no more input with files.
bool canArrive(const LiveSession& session, std::int64_t now)
{
    const InputDelivery& delivery = *session.delivery;
    if (!session.connection || session.exit || now >= delivery.deliverBy)
        return false;
    return !session.runtime.isStopping || delivery.files.empty();
}

// An agent can't give a byte back. So the command has to be on disk first, and the host's own lines go before.
bool mayBegin(const LiveServices& services, const LiveSession& session)
{
    const InputDelivery& delivery = *session.delivery;
    // An empty line means that it is still being built, so nothing can begin. Durability is asked
    // last, only when nothing else holds the line back.
    return !delivery.line.empty() && session.own.isDone() && services.durability.isDurableOrWake(*delivery.after);
}

Outcome write(int connection, InputDelivery& delivery)
{
    // The socket may take less than is offered. If it takes 60 of 100 bytes and then wants a
    // pause, `written` stays at 60, the state stays as it is, and the next push offers the
    // remaining 40.
    while (delivery.written < delivery.line.size()) {
        const Moved moved = korvo_host_socket_write(connection, asBytes(delivery.line).subspan(delivery.written));
        if (moved.state == Moved::State::tryAgain)
            return {};
        if (moved.state != Moved::State::moved) {
            giveUp(delivery);
            return Error::Disconnected;
        }
        delivery.written += moved.bytes;
    }
    delivery.state = CommandState::Dispatched;
    return {};
}

} // namespace

void pushInputDelivery(const LiveServices& services, LiveSession& session, std::int64_t now)
{
    InputDelivery& delivery = *session.delivery;
    if (!delivery.after || delivery.isDone()) // its commit is in doubt, or all is done
        return;
    // Such input counts as dispatched without a byte written here.
    if (delivery.waitsForPrompt)
        delivery.state = CommandState::Dispatched;
    else if (!canArrive(session, now))
        giveUp(delivery);
    else if (delivery.written != 0 || mayBegin(services, session))
        (void)timeStage(services, Stage::write, [&] { return write(session.connection.get(), delivery); });
}

Outcome buildPrompt(const LiveServices& services, LiveSession& session)
{
    InputDelivery& delivery = *session.delivery;
    if (!delivery.needsBuilding() || !delivery.after || delivery.awaitsPrompt || delivery.isDone())
        return {};
    assert(services.prompts);
    const auto take = [&services, &session](Result<std::string> line) {
        // The delivery is looked up through the session when the line comes, and the wake lets the
        // session be stepped with the new line or with the failure.
        if (line)
            session.delivery->line = std::move(*line);
        else
            giveUp(*session.delivery);
        services.wake(session);
    };
    session.prompt = TRY(services.prompts->start({.command = delivery.command,
                                                  .conversation = session.runtime.conversation,
                                                  .text = delivery.text,
                                                  .files = delivery.files,
                                                  .deadline = delivery.deliverBy},
                                                 take));
    // Set only after the start has succeeded: an error such as `ACPMediaBusy` returns before it,
    // and the next call tries again.
    delivery.awaitsPrompt = true;
    return {};
}

// While the commit is in doubt, `after` is empty and nothing can be taken back. A prompt that is
// still being built is no obstacle.
bool canTakeBackInput(const LiveSession& session)
{
    const InputDelivery& delivery = *session.delivery;
    return delivery.after && delivery.written == 0 && !delivery.isDone();
}

void takeBackInput(LiveSession& session)
{
    assert(canTakeBackInput(session));
    session.delivery->state = CommandState::Failed;
    session.delivery->isTakenBack = true;
}

} // namespace korvo::host
