/*
 * Turns the end of a run into rows of the store. sessionExit takes what is to be written out of
 * the slot, and writeEnd writes it inside a transaction that its caller has begun. endSession and
 * recordSessionExit both wrap writeEnd, but meet an end that is already there differently: the
 * first leaves it alone, the second compares it with its own. reconcileSessionProcess first
 * rebuilds a slot from the store and then takes one of these two ways, depending on whether the
 * slot is an agent's.
 */
#include "host/session/SessionEnd.h"

#include "base/Hash.h"
#include "host/session/Attention.h"
#include "host/session/BudgetHolds.h"
#include "host/session/ParentNotes.h"
#include "host/session/QueuedTasks.h"
#include "host/session/SessionFamily.h"
#include "host/session/SessionSlot.h"
#include "host/session/SessionTransitions.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr Sql selectRow = "SELECT incarnation,cursor,exit_status,state,provider FROM sessions WHERE id=?";
constexpr Sql insertScreen =
    "INSERT OR REPLACE INTO terminal_screens(session,incarnation,sequence,columns,rows,cursor_row,cursor_column,"
    "alternate,text) VALUES(?1,?2,?3,?4,?5,?6,?7,?8,?9)";
// A row that is already there is ignored and so not counted, which writeLastEvent takes for a
// failure.
constexpr Sql insertEvent =
    "INSERT OR IGNORE INTO events(session,incarnation,sequence,kind,data,correlation) VALUES(?,?,?,'lifecycle',?,?)";
constexpr Sql selectEvent = "SELECT kind,data,correlation FROM events WHERE session=? AND incarnation=? AND sequence=?";
constexpr Sql advanceCursor = "UPDATE sessions SET cursor=MAX(cursor,?) WHERE id=? AND incarnation=?";
// Goes by the id alone: readRow has compared the incarnation earlier in the same transaction.
constexpr Sql endRow = "/* overview */ UPDATE sessions SET state='ended',exit_status=? WHERE id=?";

constexpr Sql selectAcceptedStops = "SELECT op FROM commands WHERE session=? AND incarnation=? AND op IN "
                                    "('session.stop','session.kill') AND state IN ('uncertain','dispatched')";

constexpr std::size_t longestDetail = 64;

struct SessionRow {
    std::string incarnation;
    std::int64_t cursor;
    ExitStatus status;
    std::string state;
    std::string provider;

    // Goes by the state and not by the status, since a lost process leaves exit_status null even
    // after its end.
    bool hasEnded() const { return state == "ended"; }
};

Result<SessionRow> readRow(Store& store, const core::SessionTarget& target)
{
    const std::string session = target.session.text();
    auto row = TRY(store.prepare(selectRow, session));
    // A missing row and a row of another run fail alike, so callers can rely on the row being that
    // of their target.
    if (!TRY(row.step()) || row.columnText(0) != target.incarnation.text())
        return Error::CorruptStorage;
    ExitStatus status;
    // Null has to stay apart from 0, which is a clean exit.
    if (!row.columnIsNull(2))
        status = static_cast<std::int32_t>(row.columnInteger(2));
    return SessionRow{std::string(row.columnText(0)), row.columnInteger(1), status, std::string(row.columnText(3)),
                      std::string(row.columnText(4))};
}

// checkSameEnd compares stored events with this text, so other words here would make ends recorded
// before look different.
std::string lastWord(const SessionExit& exit)
{
    return base64Text(asBytes(exit.status ? "ended" : "host_stopped"));
}

Outcome writeScreen(Store& store, const SessionExit& exit, const ScreenCapture& screen)
{
    TRY(store.execute(insertScreen, exit.target.session.text(), exit.target.incarnation.text(), exit.sequence,
                      screen.columns, screen.rows, screen.cursorRow, screen.cursorColumn, screen.alternate,
                      screen.text));
    return {};
}

Outcome writeLastEvent(Store& store, const SessionExit& exit)
{
    const std::string session = exit.target.session.text();
    const std::string incarnation = exit.target.incarnation.text();
    // Can't overflow, because sessionExit refuses INT64_MAX. A slot at sequence 0 gets its last
    // event as number 1, and the cursor follows to 1.
    const std::int64_t sequence = exit.sequence + 1;
    if (TRY(store.execute(insertEvent, session, incarnation, sequence, lastWord(exit), exit.correlation.text())) != 1)
        return Error::CorruptStorage;
    TRY(store.execute(advanceCursor, sequence, session, incarnation));
    return {};
}

// The key depends on the run alone, so that losing it is told once, whoever finds out.
Outcome raiseLost(Store& store, const SessionExit& exit)
{
    const AttentionKey key{digest<Sha256>("guardian-lost/", exit.target.incarnation.text())};
    TRY(insertAttention(store, exit.target, AttentionTopic::Failed, key, exit.sequence + 1));
    return {};
}

// Everything that both ways to record an end have in common. Whether the note for the parent was kept.
Result<bool> writeEnd(Store& store, const SessionExit& exit, std::int64_t now)
{
    const SessionId& session = exit.target.session;
    if (exit.screen)
        TRY(writeScreen(store, exit, *exit.screen));
    TRY(writeLastEvent(store, exit));
    // Without a note to keep, this counts as kept; false means that keepParentNote turned one
    // away.
    const bool noteKept = !exit.parentNote || TRY(keepParentNote(store, session, NoteKind::Ended, *exit.parentNote));
    if (exit.withdrawnQuestion)
        TRY(clearAttention(store, {AttentionResolution::Withdrawn}, *exit.withdrawnQuestion));
    if (exit.grantClockStop)
        TRY(stopGrantClock(store, session, *exit.grantClockStop));
    // Before the state moves: the sessions above look at the row to tell a child that ended from one out of sight.
    TRY(store.execute(endRow, exit.status, session.text()));
    TRY(applySessionEvent(store, exit.target,
                          {.cause = exit.status ? SessionCause::ProcessExited : SessionCause::HostRestarted}, now));
    // No status means that nobody saw the process exit, which the person is told as a failure.
    if (!exit.status)
        TRY(raiseLost(store, exit));
    return noteKept;
}

// Fields are joined by ";", with the free text last. A plain exit with status 0 gives the
// incarnation followed by ";exited;0;0;". The key names the session alone, so it is the first
// field that tells which run is meant.
Outcome writeEndRecord(Store& store, const SessionSlot& slot, ExitStatus status)
{
    const ExitInfo info = exitReason(slot, status);
    return writeMetaText(store, "session-end/v1/" + slot.target.session.text(),
                         fmt::format("{};{};{};{};{}", slot.target.incarnation.text(), nameOf(info.reason),
                                     info.observed, info.limit, utf8Prefix(info.detail, longestDetail)));
}

// The daemon that carried them out was gone before the process had ended.
Outcome readAcceptedStops(Store& store, SessionSlot& slot)
{
    const std::string session = slot.target.session.text();
    const std::string incarnation = slot.target.incarnation.text();
    auto accepted = TRY(store.prepare(selectAcceptedStops, session, incarnation));
    while (TRY(accepted.step()))
        (accepted.columnText(0) == methodName(Method::SessionKill) ? slot.killRequested : slot.stopRequested) = true;
    return {};
}

// Agents tell each other of an end in another way too, which leaves this mark.
Result<bool> isEndReported(Store& store, const core::SessionTarget& target)
{
    // The mark holds an incarnation, so one left by an earlier run of the session doesn't count.
    return TRY(readMetaText(store, "a2a/reported-exit/" + target.session.text())) == target.incarnation.text();
}

Outcome checkSameEnd(Store& store, const SessionExit& exit, const SessionRow& row)
{
    const std::string session = exit.target.session.text();
    const std::string incarnation = exit.target.incarnation.text();
    auto event = TRY(store.prepare(selectEvent, session, incarnation, exit.sequence + 1));
    // The row is compared before the event is read, and step has to succeed before its columns are
    // looked at. With an end recorded as event 1 and status 0, an exit with sequence 0 and status
    // 0 is the same, while status 1 is not.
    const bool same = row.cursor == exit.sequence + 1 && row.hasEnded() && row.status == exit.status &&
                      TRY(event.step()) && event.columnText(0) == "lifecycle" &&
                      event.columnText(1) == lastWord(exit) && event.columnText(2) == exit.correlation.text();
    return same ? Outcome() : Error::CorruptStorage;
}

} // namespace

Result<SessionExit> sessionExit(const SessionSlot& slot, ExitStatus status, std::optional<ScreenCapture> screen)
{
    // The last event needs one more number after this.
    if (slot.lastSequence == INT64_MAX)
        return Error::EventLimit;
    const BudgetHold& budget = slot.budget;
    // While the budget holds the agent or a question is open, no grant clock is stopped.
    const bool waits = budget.inForce || budget.question;
    // A negative status counts as none: -1 is recorded like a lost process, with "host_stopped" as
    // the last word.
    return SessionExit{.target = slot.target,
                       .sequence = slot.lastSequence,
                       .status = status && *status >= 0 ? status : std::nullopt,
                       .correlation = slot.correlation,
                       .screen = std::move(screen),
                       .parentNote = parentNoteId(slot, NoteKind::Ended, "exit"),
                       .withdrawnQuestion = budget.question,
                       .grantClockStop = budget.since && !waits ? std::optional(budget.sinceSeconds) : std::nullopt};
}

Outcome endSession(Store& store, SessionSlot& slot, ExitStatus status, std::int64_t now,
                   const std::function<Outcome(Store&)>& alongside)
{
    if (slot.ended)
        return {};
    auto change = TRY(Transaction::begin(store));
    if (!TRY(readRow(store, slot.target)).hasEnded()) {
        // Has to come before sessionExit, which derives the parent's note from the slot. The store
        // is asked only when there is a parent not yet known to have been told.
        slot.parentKnowsEnd = slot.parentKnowsEnd || (slot.hasParent && TRY(isEndReported(store, slot.target)));
        const SessionExit exit = TRY(sessionExit(slot, status));
        TRY(failContactDeliveries(store, slot.target));
        TRY(writeEnd(store, exit, now));
        // Runs before the commit, so that its failure also undoes what writeEnd has written.
        if (alongside)
            TRY(alongside(store));
        if (exit.status)
            TRY(writeEndRecord(store, slot, exit.status));
        TRY(change.commit());
    }
    // Reached only after the commit, or when the row had ended before. An error on the way returns
    // earlier and leaves the slot open for another try.
    slot.ended = true;
    return {};
}

Result<bool> recordSessionExit(Store& store, const SessionExit& exit, std::int64_t now)
{
    {
        auto change = TRY(Transaction::begin(store));
        const SessionRow row = TRY(readRow(store, exit.target));
        // A first recording needs a row that stands exactly at the exit's sequence and has no end
        // yet. Anything else must prove to be this same end.
        if (row.cursor == exit.sequence && !row.status && !row.hasEnded()) {
            const bool noteKept = TRY(writeEnd(store, exit, now));
            TRY(change.commit());
            return noteKept;
        }
        TRY(checkSameEnd(store, exit, row));
    }
    // Stands outside the block above, so that the transaction is over before the wait.
    TRY(store.commitBarrier());
    return true;
}

Outcome reconcileSessionProcess(Store& store, const core::SessionTarget& target, ExitStatus status, Moment now)
{
    const SessionRow row = TRY(readRow(store, target));
    // Needed before the slot is built from the cursor, which an end has already moved. After an
    // end as event 1, the slot would start at 1 and recordSessionExit would look for event 2,
    // which fails as CorruptStorage.
    if (row.hasEnded())
        return {};
    const auto provider = valueNamed<ProviderKind>(row.provider);
    if (!provider)
        return Error::CorruptStorage;
    SessionSlot slot{.target = target, .provider = *provider, .lastSequence = row.cursor};
    slot.hasParent = TRY(readSessionParent(store, target.session)).has_value();
    // Before the end is written, because writeEndRecord takes the reason from these flags.
    TRY(readAcceptedStops(store, slot));
    // Also before the end: sessionExit reads the slot's budget to settle an open question or a
    // running clock.
    TRY(reconcileBudgetHold(store, slot, false, now.monotonic));
    if (slot.isAgent())
        return endSession(store, slot, status, now.milliseconds);
    TRY(recordSessionExit(store, TRY(sessionExit(slot, status)), now.milliseconds));
    return {};
}

} // namespace korvo::host
