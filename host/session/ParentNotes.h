#pragma once

#include "base/RecordNames.h"
#include "core/SessionTarget.h"

#include <string>

namespace korvo {
class Store;
}

// Notes tell an agent what became of those that it started. They wait in a table, at most one of a kind for each child
// and 64 in all, until they are delivered.
namespace korvo::host {

struct SessionSlot;

enum class NoteKind : std::uint8_t { Finished, Failed, Approval, Question, Ended };

constexpr auto names(Enumeration<NoteKind>)
{
    return enumeration<NoteKind>({{"finished", NoteKind::Finished},
                                  {"failed", NoteKind::Failed},
                                  {"approval", NoteKind::Approval},
                                  {"question", NoteKind::Question},
                                  {"ended", NoteKind::Ended}});
}

// "note-" and 32 hexadecimal digits, always the same for the same news. `text` tells one piece from the next of its
// kind: a turn's id, say. None without a parent to tell, or when that knows of the end already.
std::optional<std::string> parentNoteId(const SessionSlot& slot, NoteKind kind, std::string_view text);

// False when the table is full and the note was dropped, which is logged. A newer one takes the place of the last of
// its kind.
Result<bool> keepParentNote(Store& store, const SessionId& child, NoteKind kind, std::string_view note);

// Both at once: whether a note waits now, so that its delivery can begin after the commit. Only within a write
// transaction.
Result<bool> queueParentNote(Store& store, const SessionSlot& slot, NoteKind kind, std::string_view text);

} // namespace korvo::host
