/*
 * Writes the store rows by which a run counts as started, for a new session and for a resumed one
 * alike. writeLaunchRows first makes or resets the session's own rows, then adds those of the run,
 * and at the end the command, the program's path and the event that tells of the new run. Later
 * steps build on earlier ones, and the first error ends the sequence. Nothing here begins or
 * commits a transaction: that is up to the caller, and so is dropping a run that was only half
 * written.
 */
#include "host/live/start/LaunchRows.h"

#include "base/JsonRecord.h"
#include "core/records/provider/RecordWords.h"
#include "host/provider/programs/AgentVariables.h"
#include "host/provider/programs/SessionStartRecords.h"
#include "host/request/CommandDetails.h"
#include "host/session/AgentPermission.h"
#include "host/session/Attention.h"
#include "host/session/QueuedTasks.h"
#include "host/session/RuntimeRecords.h"
#include "host/session/SessionTransitions.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr Sql insertSession = "/* overview */ INSERT INTO sessions(id,incarnation,provider,project,executable,state,"
                              "arguments) VALUES(?,?,?,?,?,'starting',?)";
constexpr Sql insertProviderSession = "/* overview */ INSERT INTO provider_sessions(session,phase) VALUES(?,?)";
// Matches only an ended session, so the check and the change are a single statement, and restart()
// can tell from the number of changed rows whether there was anything to resume.
constexpr Sql restartSession =
    "/* overview */ UPDATE sessions SET incarnation=?,executable=?,state='starting',cursor=0,retained_from=1,"
    "exit_status=NULL WHERE id=? AND state='ended'";
constexpr Sql restartProviderSession =
    "/* overview */ UPDATE provider_sessions SET phase=?,turn_id='',step_number=0,step_kind='',step_title='',"
    "step_tool='',outcome='' WHERE session=?";
constexpr Sql settleFailures =
    "/* overview */ UPDATE attention SET handled=1 WHERE session=? AND kind='failed' AND handled=0";
// MAX over no rows is NULL, which COALESCE turns into 0: the first run of a session gets ordinal
// 1, and one that follows runs 1 to 3 gets 4. An aggregate without GROUP BY yields a row even when
// nothing matches, so the first run is inserted too.
constexpr Sql insertRun = "INSERT INTO session_runs(session,ordinal,incarnation,host) SELECT "
                          "?1,COALESCE(MAX(ordinal),0)+1,?2,?3 FROM session_runs WHERE session=?1";
constexpr Sql setQualification = "UPDATE session_runs SET qualification=?3,provider_version=?4,reviewed_version=?5 "
                                 "WHERE session=?1 AND incarnation=?2";
constexpr Sql insertCheckpoint = "INSERT INTO runtime_checkpoints(session,incarnation,credential) VALUES(?1,?2,?3)";

// As its turn tracker says, which begins without a turn.
const std::string_view phase = nameOf(TurnPhase::Finished);

std::string sessionCreatedKey(const SessionId& session)
{
    return fmt::format("session-created/v1/{}", session.text());
}

Outcome insertNewSession(Store& store, const LaunchRows& rows, Moment now)
{
    const LaunchOrder& order = rows.order;
    const SessionId& id = order.target.session;
    const std::string arguments = TRY(json::toText(order.arguments));
    TRY(store.execute(insertSession, id.text(), order.target.incarnation.text(), nameOf(order.provider), rows.project,
                      rows.program, arguments));
    TRY(store.execute(insertProviderSession, id.text(), phase));
    TRY(insertSessionOrigin(store, id, std::nullopt));
    if (order.settings)
        TRY(insertSessionSettings(store, id, order.settings->view()));
    TRY(writeMetaText(store, sessionCreatedKey(id), std::to_string(now.seconds())));
    if (!order.storesDefaults)
        return {};
    // An order without settings is passed on as none instead of being skipped; storesDefaults
    // alone decides whether the defaults are touched.
    return writeStartDefaults(store, order.provider,
                              order.settings ? std::optional(order.settings->view()) : std::nullopt);
}

// What waited for the last run is there for this one, and that it failed needs nobody any more.
Outcome restart(Store& store, const LaunchRows& rows)
{
    const core::SessionTarget& target = rows.order.target;
    // The same host and session under the old incarnation, since holdQueuedTasks needs both runs.
    // This requires endedRun to be set, which writeLaunchRows checks before it calls here.
    const core::SessionTarget ended{target.host, target.session, *rows.order.endedRun};
    const auto changed = TRY(store.execute(restartSession, target.incarnation.text(), rows.program,
                                           target.session.text()));
    // No row has changed if the session is missing or hasn't ended. Returning now leaves the other
    // tables untouched.
    if (changed != 1)
        return Error::SessionRunning;
    TRY(store.execute(restartProviderSession, phase, target.session.text()));
    TRY(clearAttentionWithContext(store, {AttentionResolution::Withdrawn}, settleFailures, target.session.text()));
    return holdQueuedTasks(store, ended, target.incarnation);
}

Outcome insertRunRows(Store& store, const StoreKeyMaterial& keys, RandomSource& random, const LaunchRows& rows)
{
    const core::SessionTarget& target = rows.order.target;
    const std::string session = target.session.text();
    const std::string run = target.incarnation.text();
    TRY(store.execute(insertRun, session, run, target.host.text()));
    // This updates the row that insertRun has just added, so it can't come earlier. Without a
    // verdict, or with one that has no state, the qualification columns stay as they were
    // inserted.
    if (rows.verdict && rows.verdict->state)
        TRY(store.execute(setQualification, session, run, nameOf(*rows.verdict->state), rows.verdict->version,
                          rows.verdict->reviewed));
    TRY(insertAgentCredential(store, target, rows.tokenDigest));
    // The credential above gets only the digest; the token itself goes into the run's checkpoint,
    // sealed for this target.
    const ByteVector credential = TRY(
        sealCheckpointValue(keys, target, RuntimePurpose::Credentials, asBytes(rows.token), random));
    TRY(store.execute(insertCheckpoint, session, run, credential));
    return {};
}

} // namespace

Outcome writeLaunchRows(Store& store, const StoreKeyMaterial& keys, RandomSource& random, const LaunchRows& rows,
                        Moment now)
{
    const LaunchOrder& order = rows.order;
    TRY(order.endedRun ? restart(store, rows) : insertNewSession(store, rows, now));
    TRY(insertRunRows(store, keys, random, rows));
    // An order without a mode writes nothing here, so a resumed session isn't given a new one.
    if (order.permission)
        TRY(writeAgentPermission(store, order.target.session, {.inherited = false, .mode = *order.permission}));
    TRY(insertCommand(store, {.id = order.command,
                              .op = order.op,
                              .digest = order.digest,
                              .correlation = order.correlation,
                              .session = order.target}));
    TRY(writeMetaText(store, launchExecutableKey(order.command), rows.program));
    return applySessionEvent(store, order.target, {.cause = SessionCause::IncarnationStarted}, now.milliseconds);
}

} // namespace korvo::host
