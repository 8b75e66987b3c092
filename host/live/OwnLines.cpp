/*
 * Queues the host's own lines in one buffer per session and writes that buffer to the agent's
 * socket. writeOwnLines goes round in a loop: it flushes the buffer, and once that is empty
 * refills it with the next refused requests from the store. It stops when the socket takes no more
 * or no refusals are left. The bytes, how many of them are written, and the commit they wait for
 * belong together in session.own.
 */
#include "host/live/OwnLines.h"

#include "database/Store.h"
#include "host/live/InputDelivery.h"
#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/platform/Sockets.h"

namespace korvo::host {
namespace {

// Many at once: to find the next one, the store looks at every request of the run.
constexpr Sql selectRefusals =
    "SELECT rowid,decision FROM provider_requests WHERE session=? AND incarnation=? AND rowid>? AND state='refused' AND "
    "decision<>'' ORDER BY rowid LIMIT 64";

// The commit matters before the first byte. Once part of the buffer is out, the rest follows
// without asking again, so that a line isn't left cut in half.
bool mayWrite(const LiveServices& services, const LiveSession& session)
{
    if (!session.connection || session.failure || (session.delivery && session.delivery->isUnderWay()))
        return false;
    return session.own.written != 0 || services.durability.isDurableOrWake(session.own.after);
}

void write(LiveSession& session)
{
    OwnLines& own = session.own;
    while (!own.isDone()) {
        const Moved moved = korvo_host_socket_write(session.connection.get(), asBytes(own.bytes).subspan(own.written));
        if (moved.state == Moved::State::tryAgain)
            return;
        if (moved.state != Moved::State::moved) { // nobody reads it any more: the end of the agent's output tells why
            session.hasRefusals = false;
            break;
        }
        own.written += moved.bytes;
    }
    // Resets the count and the awaited commit along with the bytes, so the next line starts from
    // zero.
    own = {};
}

// False when none is left.
Result<bool> takeRefusals(const LiveServices& services, LiveSession& session)
{
    const core::SessionTarget& target = session.slot.target;
    const std::string id = target.session.text();
    const std::string incarnation = target.incarnation.text();
    auto refusals = TRY(services.store.prepare(selectRefusals, id, incarnation, session.toldRefusal));
    while (TRY(refusals.step())) {
        // The rowid is where the next query goes on. 100 refusals come as 64, then 36, and a third
        // query that finds none ends the search.
        session.toldRefusal = refusals.columnInteger(0);
        addOwnLine(session, refusals.columnText(1), services.durability.current());
    }
    return !session.own.isDone();
}

} // namespace

void addOwnLine(LiveSession& session, std::string_view line, Durability::Generation after)
{
    session.own.bytes += line;
    if (!line.ends_with('\n'))
        session.own.bytes += '\n';
    // One buffer waits for one commit: with lines for 5 and 7 in it, both wait for 7.
    session.own.after = std::max(session.own.after, after);
}

Outcome writeOwnLines(LiveServices& services, LiveSession& session)
{
    for (;;) {
        if (!session.own.isDone() && mayWrite(services, session))
            write(session);
        if (!session.own.isDone() || !session.hasRefusals || !session.runtime.isReady || session.failure)
            return {};
        session.hasRefusals = TRY(takeRefusals(services, session));
    }
}

} // namespace korvo::host
