/*
 * Keeps one current draft for each session and moves it between tables as it is edited, sent and
 * settled. Every edit has its own revision, and a save counts only if it was made from the current
 * one; other texts go to the history. `submitDraft` claims a revision for a reserved command and
 * keeps a copy of the draft, and `settleDraft` later reads that command's saved delivery to
 * release, hold or retire it. A retired revision can neither become current again nor be
 * submitted.
 */
#include "client/journal/Drafts.h"

#include <algorithm>

namespace korvo::journal {
namespace {

using State = core::Delivery::State;

constexpr Sql selectDraft = "SELECT text,revision FROM logical_drafts WHERE target=?";
constexpr Sql writeDraft = "INSERT INTO logical_drafts(target,text,revision) VALUES(?,?,?) "
                           "ON CONFLICT(target) DO UPDATE SET text=excluded.text,revision=excluded.revision";
constexpr Sql keepVersion = "INSERT OR IGNORE INTO draft_versions(target,revision,text) VALUES(?,?,?)";
constexpr Sql selectVersions = "SELECT text,revision FROM draft_versions WHERE target=? ORDER BY rowid DESC LIMIT 128";
constexpr Sql retireRevision = "INSERT OR IGNORE INTO retired_drafts(target,revision) VALUES(?,?)";
constexpr Sql selectRetired = "SELECT 1 FROM retired_drafts WHERE target=? AND revision=?";

constexpr Sql claimRevision = "INSERT OR IGNORE INTO draft_submission_claims(target,revision,command) VALUES(?,?,?)";
constexpr Sql selectClaim = "SELECT command FROM draft_submission_claims WHERE target=? AND revision=?";
constexpr Sql forgetClaim = "DELETE FROM draft_submission_claims WHERE command=?";
constexpr Sql keepSubmitted = "INSERT OR IGNORE INTO submitted_drafts(command,target,revision,text) VALUES(?,?,?,?)";
constexpr Sql selectSubmitted = "SELECT target,revision,text FROM submitted_drafts WHERE command=?";
constexpr Sql forgetSubmitted = "DELETE FROM submitted_drafts WHERE command=?";

constexpr Sql hold = "INSERT OR IGNORE INTO draft_review_holds(command,target) VALUES(?,?)";
constexpr Sql selectHold = "SELECT 1 FROM draft_review_holds WHERE target=? LIMIT 1";
constexpr Sql forgetHold = "DELETE FROM draft_review_holds WHERE command=?";
constexpr Sql forgetHolds = "DELETE FROM draft_review_holds WHERE target=?";

Outcome write(Store& store, const SessionId& session, const Draft& draft)
{
    TRY(store.execute(writeDraft, session.bytes(), asBytes(draft.text), asBytes(draft.revision)));
    return {};
}

Outcome keep(Store& store, const SessionId& session, const Draft& draft)
{
    TRY(store.execute(keepVersion, session.bytes(), asBytes(draft.revision), asBytes(draft.text)));
    return {};
}

Outcome retire(Store& store, const SessionId& session, const Draft& draft)
{
    TRY(store.execute(retireRevision, session.bytes(), asBytes(draft.revision)));
    return {};
}

Result<bool> isRetired(Store& store, const SessionId& session, const Draft& draft)
{
    return TRY(store.prepare(selectRetired, session.bytes(), asBytes(draft.revision))).step();
}

// Expects text and revision in this order, as both the current draft and the history select them.
// The row has no earlier revision, so the draft's own stands in for it; comparison ignores that
// field.
Draft readDraft(const StoreStatement& row)
{
    Draft draft{.text = std::string(asText(row.columnBlob(0))), .revision = std::string(asText(row.columnBlob(1)))};
    draft.previous = draft.revision;
    return draft;
}

// Frees the revision for another command. After a delivery it still can't be sent again, because
// it has been retired by then.
Outcome letGo(Store& store, const std::string& command)
{
    TRY(store.execute(forgetSubmitted, asBytes(command)));
    TRY(store.execute(forgetClaim, asBytes(command)));
    return {};
}

} // namespace

Draft Draft::of(std::string text, std::string previous)
{
    // Even a text that returns to what it was gets a new revision: typing `Go`, `Go!` and `Go`
    // again makes three, and only the last equals the current draft.
    return {std::move(text), Uuid::draw(systemRandom()).value().upperText(), std::move(previous)};
}

Result<Draft> currentDraft(Store& store, const SessionId& session)
{
    auto row = TRY(store.prepare(selectDraft, session.bytes()));
    return TRY(row.step()) ? readDraft(row) : Draft();
}

Result<std::vector<Draft>> draftHistory(Store& store, const SessionId& session)
{
    std::vector<Draft> drafts;
    auto row = TRY(store.prepare(selectVersions, session.bytes()));
    while (TRY(row.step()))
        drafts.push_back(readDraft(row));
    return drafts;
}

Result<bool> saveDraft(Store& store, const SessionId& session, const Draft& draft)
{
    const Draft current = TRY(currentDraft(store, session));
    // If B and C were both edited from A and B is saved first, C still names A while B is current,
    // so C goes to the history. Saving B a second time succeeds, as it equals the current draft. A
    // first draft names the empty revision, which is that of a session without one.
    const bool follows = current == draft || current.revision == draft.previous;
    if (TRY(isRetired(store, session, draft)) || !follows) {
        TRY(keep(store, session, draft));
        return false;
    }
    TRY(write(store, session, draft));
    return true;
}

Result<bool> clearDraft(Store& store, const SessionId& session, const Draft& draft)
{
    // Retired even when it is no longer current, so that a late save of this revision ends in the
    // history and doesn't bring the text back.
    TRY(retire(store, session, draft));
    if (TRY(currentDraft(store, session)) != draft)
        return false;
    TRY(write(store, session, draft.edited("")));
    return true;
}

Outcome submitDraft(Store& store, const core::SessionTarget& target, const Draft& draft, const Uuid& command)
{
    const auto saved = TRY(findCommand(store, command));
    // The saved record decides, not the caller: it must be for this very run, carry text and have
    // nothing written yet.
    const bool isReserved = saved && saved->target == target &&
                            (saved->operation == "session.message" || saved->operation == "session.input") &&
                            saved->delivery.state == State::Uncertain && saved->delivery.written == 0;
    if (!isReserved)
        return Error::IncompatibleStorage;
    if (TRY(needsDraftReview(store, target.session)))
        return Error::DraftReviewRequired;
    if (TRY(currentDraft(store, target.session)) != draft || TRY(isRetired(store, target.session, draft)))
        return Error::DraftChanged;

    const std::string id = command.upperText();
    const Bytes session = target.session.bytes(), revision = asBytes(draft.revision);
    // The first command to claim a revision keeps it, since a later insert is ignored. Reading the
    // claim back tells who that was, so the same command may submit again while another is
    // refused. The claim is by session, so it also holds across runs.
    TRY(store.execute(claimRevision, session, revision, asBytes(id)));
    {
        auto claim = TRY(store.prepare(selectClaim, session, revision));
        if (!TRY(claim.step()) || asText(claim.columnBlob(0)) != id)
            return Error::DraftAlreadySubmitted;
    }
    TRY(store.execute(keepSubmitted, asBytes(id), target.bytes(), revision, asBytes(draft.text)));
    // The insert may have been ignored in favour of an earlier row of this command. Reading it
    // back makes sure that the copy is this draft and not another.
    return TRY(submittedDraft(store, target, command)) == draft ? Outcome() : Error::DraftConflict;
}

Result<std::optional<Draft>> submittedDraft(Store& store, const core::SessionTarget& target, const Uuid& command)
{
    const std::string id = command.upperText();
    auto row = TRY(store.prepare(selectSubmitted, asBytes(id)));
    if (!TRY(row.step()))
        return std::nullopt;
    if (!std::ranges::equal(row.columnBlob(0), target.bytes()))
        return Error::DraftConflict;
    const std::string revision(asText(row.columnBlob(1)));
    return Draft{std::string(asText(row.columnBlob(2))), revision, revision};
}

// Acts on the delivery in the saved record, so call `saveCommand` with the news first. Once a
// delivered draft is settled its copy is gone, and a second call finds nothing and changes
// nothing.
Result<std::optional<Draft>> settleDraft(Store& store, const core::SessionTarget& target, const Uuid& command)
{
    const auto saved = TRY(findCommand(store, command));
    if (!saved || saved->target != target)
        return std::nullopt;
    const auto submitted = TRY(submittedDraft(store, target, command));
    const std::string id = command.upperText();
    const SessionId& session = target.session;

    // Nothing left, so the claim goes and the draft, which was never retired, stays current and
    // can be submitted with a new command.
    if (saved->delivery.state == State::Failed && saved->delivery.written == 0) {
        TRY(letGo(store, id));
        TRY(store.execute(forgetHold, asBytes(id)));
        return std::nullopt;
    }
    if (!submitted)
        return std::nullopt;
    const bool isCurrent = TRY(currentDraft(store, session)) == *submitted;
    if (saved->delivery.state == State::Partial) {
        // Only a draft that still stands there needs a decision. The claim and the copy stay, so
        // later news of a full delivery can still be settled.
        if (isCurrent && !TRY(isRetired(store, session, *submitted)))
            TRY(store.execute(hold, asBytes(id), session.bytes()));
        return std::nullopt;
    }
    if (saved->delivery.state != State::Dispatched)
        return std::nullopt;
    TRY(keep(store, session, *submitted));
    TRY(retire(store, session, *submitted));
    // If `One` was sent and `One more` typed meanwhile, the current draft is no longer the
    // submitted one and is left alone.
    if (isCurrent)
        TRY(write(store, session, submitted->edited("")));
    TRY(letGo(store, id));
    TRY(store.execute(forgetHold, asBytes(id)));
    return submitted;
}

Result<bool> needsDraftReview(Store& store, const SessionId& session)
{
    return TRY(store.prepare(selectHold, session.bytes())).step();
}

Result<Draft> archiveDraft(Store& store, const SessionId& session, const Draft& draft)
{
    // Both must hold: the caller has seen the text that stands there now, and a hold is waiting
    // for an answer.
    if (TRY(currentDraft(store, session)) != draft || !TRY(needsDraftReview(store, session)))
        return Error::DraftChanged;
    const Draft empty = draft.edited("");
    TRY(keep(store, session, draft));
    TRY(retire(store, session, draft));
    TRY(write(store, session, empty));
    // By session, not by command, so that no other hold keeps the next draft back.
    TRY(store.execute(forgetHolds, session.bytes()));
    return empty;
}

} // namespace korvo::journal
