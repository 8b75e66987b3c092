/*
 * Derives a note's id by hashing the news and stores it in a bounded table. Queueing chains both
 * steps inside the caller's transaction.
 */
#include "host/session/ParentNotes.h"

#include "base/Hash.h"
#include "database/Store.h"
#include "host/session/SessionSlot.h"

#include <cassert>

namespace korvo::host {
namespace {

// The limit holds back new rows only: with 64 waiting, a child that already has a note of this
// kind passes through EXISTS and gets its `note_id` replaced, so the count stays 64.
constexpr Sql insertNote =
    "INSERT INTO agent_pending_notes(child,kind,note_id) SELECT ?1,?2,?3 WHERE (SELECT count(*) FROM "
    "agent_pending_notes)<64 OR EXISTS(SELECT 1 FROM agent_pending_notes WHERE child=?1 AND kind=?2) ON "
    "CONFLICT(child,kind) DO UPDATE SET note_id=excluded.note_id";

} // namespace

std::optional<std::string> parentNoteId(const SessionSlot& slot, NoteKind kind, std::string_view text)
{
    if (!slot.hasParent || (kind == NoteKind::Ended && slot.parentKnowsEnd))
        return std::nullopt;
    // The incarnation is hashed too, so equal text from another incarnation gets another id.
    const auto hash = digest<Sha256>(slot.target.session.text(), slot.target.incarnation.text(), nameOf(kind), text);
    return "note-" + hexText(Bytes(hash).first(16));
}

Result<bool> keepParentNote(Store& store, const SessionId& child, NoteKind kind, std::string_view note)
{
    // No changed row means that the WHERE let nothing through.
    if (TRY(store.execute(insertNote, child.text(), nameOf(kind), note)) > 0)
        return true;
    store.logOnCommit(fmt::format(
        R"({{"event":"agent_note","outcome":"dropped","kind":"{}","reason":"queue_full"}})" "\n", nameOf(kind)));
    return false;
}

Result<bool> queueParentNote(Store& store, const SessionSlot& slot, NoteKind kind, std::string_view text)
{
    assert(store.inTransaction());
    const auto note = parentNoteId(slot, kind, text);
    // Without an id the table isn't touched and the result is false.
    return note && TRY(keepParentNote(store, slot.target.session, kind, *note));
}

} // namespace korvo::host
