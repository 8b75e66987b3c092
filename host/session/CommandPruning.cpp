#include "host/session/CommandPruning.h"

#include "database/Store.h"

namespace korvo::host {
namespace {

constexpr std::int64_t longestWait = 604'800; // a week
constexpr std::int64_t keptCommands = 4'096;

// A task can't be sent when its session is gone or has started anew, or has ended: terminals for good, agents after a
// week. Only what other agents have sent waits on while the conversation can be taken up again.
constexpr Sql failStrandedTasks =
    "UPDATE commands SET state='failed' WHERE state='pending' AND id IN (SELECT q.command FROM queued_tasks q LEFT "
    "JOIN sessions s ON s.id=q.session WHERE q.state IN ('queued','held') AND (s.id IS NULL OR "
    "s.incarnation<>q.incarnation OR (s.state='ended' AND (s.provider='terminal' OR ((?1-q.created_at)>=?2 AND NOT "
    "(request GLOB 'a2a-in-*' AND request NOT GLOB 'a2a-in-c-*' AND EXISTS(SELECT 1 FROM provider_sessions p WHERE "
    "p.session=s.id AND length(p.provider_id)>0) AND NOT EXISTS(SELECT 1 FROM meta WHERE "
    "key='agent-workspace/v1/session/'||s.id AND json_extract(value,'$.state')='discarded')))))))";

constexpr Sql deleteSettledTasks =
    "DELETE FROM queued_tasks WHERE state='cancelled' OR EXISTS(SELECT 1 FROM commands c WHERE "
    "c.id=queued_tasks.command AND c.state<>'pending')";

// The commands that approvals refer to have no index: they are read once, not for each old command.
constexpr Sql deleteOldCommands =
    "DELETE FROM commands WHERE rowid IN (SELECT c.rowid FROM commands c WHERE c.state NOT IN "
    "('pending','partial','uncertain') AND c.rowid<COALESCE((SELECT rowid FROM commands WHERE state NOT IN "
    "('pending','partial','uncertain') ORDER BY rowid DESC LIMIT 1 OFFSET ?1),0) AND c.op NOT IN "
    "('device.approve','device.revoke','device.enroll','preview.grant','relay.retire','relay.rotate') AND NOT "
    "EXISTS(SELECT 1 FROM message_assets m WHERE m.command=c.id) AND NOT EXISTS(SELECT 1 FROM admin_results a WHERE "
    "a.command=c.id) AND NOT EXISTS(SELECT 1 FROM queued_tasks q WHERE q.command=c.id OR q.request=c.id) AND NOT "
    "EXISTS(SELECT 1 FROM preview_grants p WHERE p.command_id=c.id) AND NOT EXISTS(SELECT 1 FROM relay_retirements r "
    "WHERE r.command_id=c.id) AND NOT EXISTS(SELECT 1 FROM relay_generations g WHERE g.command_id=c.id) AND NOT "
    "EXISTS(SELECT 1 FROM a2a_messages m WHERE m.command=c.id) AND NOT EXISTS(SELECT 1 FROM a2a_peer_receipts r WHERE "
    "r.command=c.id) AND c.id NOT IN (SELECT command_id FROM provider_requests WHERE command_id IS NOT NULL) AND NOT "
    "EXISTS(SELECT 1 FROM remote_devices d WHERE d.enrollment_command=c.id) ORDER BY c.rowid LIMIT ?2)";

constexpr const char* returnPages = "PRAGMA incremental_vacuum(64)";

} // namespace

Result<std::int64_t> pruneCommands(Store& store, std::int64_t now)
{
    auto change = TRY(Transaction::begin(store));
    std::int64_t changed = TRY(store.execute(failStrandedTasks, now, longestWait));
    changed += TRY(store.execute(deleteSettledTasks));
    changed += TRY(store.execute(deleteOldCommands, keptCommands, pruningBatch));
    TRY(change.commit());
    if (changed > 0)
        (void)store.runScript(returnPages); // the pages stay for the next rows if not
    return changed;
}

} // namespace korvo::host
