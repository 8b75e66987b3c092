/*
 * Builds the view of one session from its number in the store. One query joins what the tables say
 * of the session, and readColumns turns the result into a row. From that row's state, phase, exit
 * status and provider, addDetails decides what else to read, so it has to come second. The
 * project's name and the practice label are added last, from the path in the row.
 */
#include "host/view/SessionRow.h"

#include "core/protocol/SessionReference.h"
#include "database/Store.h"
#include "host/session/SessionLookups.h"
#include "host/view/SessionProjects.h"

namespace korvo::host {
namespace {

// The index holds the states of requests, so that long inputs of settled ones aren't walked through.
constexpr Sql selectSession =
    "SELECT s.id,s.incarnation,s.provider,s.project,s.state,s.cursor,s.exit_status,COALESCE(p.provider_id,''),"
    "COALESCE(p.phase,''),COALESCE(p.turn_started_at,0),COALESCE(p.step_number,0),COALESCE(p.step_kind,''),"
    "COALESCE(p.step_title,''),s.executable,COALESCE(p.outcome,''),COALESCE(g.parent,''),COALESCE(g.name,''),"
    "COALESCE((SELECT q.kind FROM provider_requests q INDEXED BY tool_denials WHERE q.session=s.id AND "
    "q.incarnation=s.incarnation AND q.state='pending' ORDER BY q.kind='question' DESC LIMIT 1),''),r.ordinal,"
    "COALESCE(r.host,''),COALESCE(r.kind,''),COALESCE(r.vm,''),COALESCE(o.origin,'human'),COALESCE(o.root,s.id),"
    "COALESCE(o.notify,-1),COALESCE(r.qualification,''),COALESCE(r.provider_version,''),"
    "COALESCE(r.reviewed_version,''),(SELECT CAST(value AS INTEGER) FROM meta WHERE "
    "key='session-created/v1/'||s.id) FROM sessions s LEFT JOIN provider_sessions p ON p.session=s.id LEFT JOIN "
    "session_parents g ON g.child=s.id LEFT JOIN session_runs r ON r.incarnation=s.incarnation LEFT JOIN "
    "session_origins o ON o.session=s.id WHERE s.rowid=?";

// The values are positions in selectSession, from 0 for s.id to 28 for the time of creation. A
// column added or moved in one has to move in the other, or the readers below take the wrong
// values.
enum Column : int {
    sessionId,
    incarnation,
    provider,
    project,
    state,
    cursor,
    exitStatus,
    providerSession,
    phase,
    turnStarted,
    stepNumber,
    stepKind,
    stepTitle,
    executable,
    outcome,
    parent,
    childName,
    waitingKind,
    runOrdinal,
    runHost,
    runKind,
    runMachine,
    origin,
    root,
    notify,
    qualification,
    providerVersion,
    reviewedVersion,
    created
};

std::string textIn(const StoreStatement& row, Column column)
{
    return std::string(row.columnText(column));
}

SessionRow::Text textIfAny(const StoreStatement& row, Column column)
{
    // Where the query turns NULL into '', an empty text means no joined row or no value in it.
    // Origin and root get "human" and the session's own id instead, so they are set even without a
    // session_origins row.
    const std::string_view text = row.columnText(column);
    return text.empty() ? SessionRow::Text() : SessionRow::Text(text);
}

std::optional<std::int64_t> integerIfAny(const StoreStatement& row, Column column)
{
    // For columns that the query leaves NULL, because 0 is a value of its own: an exit status of 0
    // isn't the same as none.
    return row.columnIsNull(column) ? std::nullopt : std::optional(row.columnInteger(column));
}

void readTurn(const StoreStatement& from, SessionRow& row)
{
    // Without a provider row the start is 0, and then the step is left out along with the turn,
    // whatever its number.
    const std::int64_t started = from.columnInteger(turnStarted);
    if (started <= 0)
        return;
    row.turnStartedAt = started;
    if (from.columnInteger(stepNumber) > 0)
        row.step = {from.columnInteger(stepNumber), textIn(from, stepKind), textIn(from, stepTitle)};
}

void readRun(const StoreStatement& from, SessionRow& row)
{
    // The ordinal stays NULL when no session_runs row has this incarnation; the place is then left
    // unset too.
    row.run = integerIfAny(from, runOrdinal);
    if (row.run)
        row.place = {textIn(from, runHost), textIn(from, runKind), textIn(from, runMachine)};
    if (!from.columnText(qualification).empty())
        row.qualification = {textIn(from, qualification), textIn(from, providerVersion), textIn(from, reviewedVersion)};
}

// What the session's own row and those joined to it say.
SessionRow readColumns(const StoreStatement& from, const std::string& host)
{
    SessionRow row{.target = {host, textIn(from, sessionId), textIn(from, incarnation)},
                   .provider = textIn(from, provider),
                   .project = textIn(from, project),
                   .shell = shellOf(from.columnText(provider), from.columnText(executable)),
                   .state = textIn(from, state),
                   .cursor = from.columnInteger(cursor),
                   .createdAt = integerIfAny(from, created),
                   .exitStatus = integerIfAny(from, exitStatus),
                   .providerSession = textIfAny(from, providerSession),
                   .agentState = textIfAny(from, phase),
                   .outcome = textIfAny(from, outcome),
                   .parent = textIfAny(from, parent),
                   .name = textIfAny(from, childName),
                   .waiting = textIfAny(from, waitingKind),
                   .origin = textIfAny(from, origin),
                   .root = textIfAny(from, root)};
    // The query takes a pending question before other kinds and passes over uncertain requests, so
    // those alone don't block the row here.
    if (row.waiting)
        row.blocked = true;
    // The query gives -1 when nothing is set, which leaves notifies unset; 0 becomes false and 1
    // true.
    if (from.columnInteger(notify) >= 0)
        row.notifies = from.columnInteger(notify) != 0;
    readTurn(from, row);
    readRun(from, row);
    return row;
}

// What stands elsewhere in the store about this run.
Outcome addDetails(const SessionSources& sources, const core::SessionTarget& run, SessionRow& row, Arena& arena)
{
    Store& store = sources.store;
    const bool hasEnded = row.state == "ended";
    SessionStatus status = TRY(readSessionStatus(store, run, hasEnded, arena));
    row.activity = status.activity;
    row.stateSequence = status.sequence;
    row.idleOutcome = status.outcome;
    row.waitingInput = status.request;
    row.waitingSubagents = subagentsOf(status);
    if (hasEnded) {
        row.end = TRY(readSessionEnd(store, run, row.exitStatus));
        row.endedBy = row.end->endedBy;
    }
    // An unset agentState equals no name, so a session without a phase skips this read.
    if (row.agentState == nameOf(TurnPhase::Failed))
        row.lastFailure = TRY(readTurnFailure(store, run));
    row.permissionMode = TRY(readPermissionMode(store, run, row.provider));
    row.queued = TRY(readQueuedInputs(store, run));
    return {};
}

} // namespace

Result<std::optional<SessionRow>> buildSessionRow(const SessionSources& sources, std::int64_t order, AnswerWait& wait,
                                                  Arena& arena)
{
    std::optional<SessionRow> row;
    {
        auto found = TRY(sources.store.prepare(selectSession, order));
        // A number without a session gives an empty result and not an error, so callers have to
        // check for it.
        if (!TRY(found.step()))
            return row;
        row = readColumns(found, sources.host.text());
    }
    row->order = order;
    const auto run = SessionReference{row->target.host, row->target.session, row->target.incarnation}.target();
    // The names come from the store itself, so if they don't form a target, the record is at fault
    // and not the caller.
    if (!run)
        return Error::CorruptStorage;
    TRY(addDetails(sources, *run, *row, arena));

    // The name may rest on the path alone while the disk's answer is outstanding; the caller's
    // wait goes along to the lookup.
    ProjectPlace place = sources.projects.place(row->project, wait);
    row->projectName = std::move(place.name);
    row->worktree = std::move(place.worktree);
    if (isPracticeProject(row->project, sources.practiceRoot)) {
        row->label = practiceLabel;
        row->practice = true;
    }
    return row;
}

} // namespace korvo::host
