/*
 * Gives a session's event the number after the slot's last one, writes its row and moves the
 * stored cursor to it. The slot itself stays as it is.
 */
#include "host/ingest/HostEvents.h"

#include "database/Store.h"

namespace korvo::host {
namespace {

constexpr Sql insertEvent =
    "INSERT OR IGNORE INTO events(session,incarnation,sequence,kind,data,correlation) VALUES(?,?,?,?,?,?)";
constexpr Sql updateCursor = "UPDATE sessions SET cursor=? WHERE id=?";

} // namespace

Result<std::int64_t> appendHostEvent(Store& store, const SessionSlot& slot, std::string_view kind,
                                     std::string_view data)
{
    if (slot.lastSequence == INT64_MAX)
        return Error::EventLimit;
    const std::int64_t sequence = slot.lastSequence + 1;
    const std::string session = slot.target.session.text();
    // A number that is already taken makes the insert change no row, so a count of 0 shows the
    // disagreement.
    if (TRY(store.execute(insertEvent, session, slot.target.incarnation.text(), sequence, kind, data,
                          slot.correlation.text())) != 1)
        return Error::CorruptStorage;
    TRY(store.execute(updateCursor, sequence, session));
    return sequence;
}

} // namespace korvo::host
