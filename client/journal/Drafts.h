#pragma once

#include "client/journal/Commands.h"

// What a person types, so that none of it is ever lost and nothing is sent twice: a session's current draft, the texts that
// stood there before, and which command carries which draft. All runs of a session share one draft. The functions are steps
// of transactions: call them within a read or a write of `AppDatabase`.
namespace korvo::journal {

// A state of a draft. Its revision is drawn anew with each change and never comes back; the empty one is that of a session
// that has no draft yet.
struct Draft {
    std::string text;
    std::string revision;
    std::string previous; // the revision that it was made from

    static Draft of(std::string text, std::string previous = "");
    Draft edited(std::string next) const { return of(std::move(next), revision); }

    friend bool operator==(const Draft& one, const Draft& other)
    {
        return one.text == other.text && one.revision == other.revision;
    }
};

Result<Draft> currentDraft(Store& store, const SessionId& session);
Result<std::vector<Draft>> draftHistory(Store& store, const SessionId& session); // newest first, 128 at most

// False when somebody else's edit is current; the text is then the first of the history.
Result<bool> saveDraft(Store& store, const SessionId& session, const Draft& draft);
Result<bool> clearDraft(Store& store, const SessionId& session, const Draft& draft); // false when it isn't current any more

// Binds the draft to the command that will carry it, which must be reserved and unwritten. `DraftReviewRequired` while an
// earlier one may have arrived in part, `DraftChanged`, `DraftAlreadySubmitted`.
Outcome submitDraft(Store& store, const core::SessionTarget& target, const Draft& draft, const Uuid& command);
Result<std::optional<Draft>> submittedDraft(Store& store, const core::SessionTarget& target, const Uuid& command);

// After news of the command. Gives the draft if it was delivered: it is then in the history, and the current one is empty
// unless somebody has typed on. One that never left can be sent again; one that left in part holds the session's draft.
Result<std::optional<Draft>> settleDraft(Store& store, const core::SessionTarget& target, const Uuid& command);

Result<bool> needsDraftReview(Store& store, const SessionId& session);
Result<Draft> archiveDraft(Store& store, const SessionId& session, const Draft& draft); // ends the review; gives the empty one

} // namespace korvo::journal
