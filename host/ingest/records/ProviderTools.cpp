/*
 * Stores the tools of a session and finds them again by key, by id, by task or by being open. Each
 * row has the latest record as JSON, which the lookups decode into the pass's arena, beside
 * columns for the queries to filter on. `upsertProviderTool` doesn't check the limits itself;
 * `findToolRoom` tells whether there is room and whether a new tool can be followed.
 * `checkUnknownTool` uses the same answer to decide whether a missing tool is an error.
 */
#include "host/ingest/records/ProviderTools.h"

#include "core/records/provider/ItemIdentity.h"
#include "host/ingest/records/RecordPass.h"
#include "host/provider/claude/Words.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestEvent = 2'101'248;
// The queries for open tools stop at 33 rows, one more than this, so that `readOpenTools` can
// notice an excess. Change them together.
constexpr std::size_t mostOpen = 32;
constexpr std::int64_t mostOfSession = 65'536;
constexpr std::int64_t mostOfHost = 262'144;

constexpr Sql selectByKey = "SELECT event FROM provider_tools WHERE session=? AND incarnation=? AND key=?";
// The second row is asked for only to learn that the id isn't unique.
constexpr Sql selectById =
    "SELECT event FROM provider_tools WHERE session=?1 AND incarnation=?2 AND provider=?3 AND tool=?4 LIMIT 2";
constexpr Sql selectByIdAndParent =
    "SELECT event FROM provider_tools WHERE session=?1 AND incarnation=?2 AND provider=?3 AND tool=?4 AND parent=?5 "
    "LIMIT 2";
constexpr Sql selectOpen =
    "SELECT key,event FROM provider_tools INDEXED BY tool_active WHERE session=?1 AND incarnation=?2 AND (turn=?3 OR "
    "?4=1) AND status IN ('pending','running') ORDER BY key LIMIT 33";
// An update keeps the rowid, so the latest is the run that was stored last, not the one that
// changed last.
constexpr Sql selectLatest = "SELECT event FROM provider_tools WHERE session=?1 AND incarnation=?2 AND "
                             "provider='claude' AND tool=?3 ORDER BY rowid DESC LIMIT 1";
// The translator names tasks so. That index has all that is asked for, while a row may be long.
constexpr Sql selectStartedTask =
    "SELECT 1 FROM provider_tools INDEXED BY tool_ownership WHERE session=?1 AND incarnation=?2 AND provider='claude' "
    "AND tool GLOB 'task:*' AND parent=?3 LIMIT 1";
// A sub-agent works under the tool that first started it, whichever has it go on.
constexpr Sql selectTaskAtWork =
    "SELECT 1 FROM provider_tools INDEXED BY tool_active WHERE session=?1 AND incarnation=?2 AND status IN "
    "('pending','running') AND provider='claude' AND tool GLOB 'task:*' AND (?3='' OR tool IN (SELECT tool FROM "
    "provider_tools WHERE session=?1 AND incarnation=?2 AND provider='claude' AND parent=?3)) LIMIT 1";
// Goes from the task to the tools that started it, and from these to what else is open under them.
// The task has the same parent, so it's left out by its id.
constexpr Sql selectOpenOfTask =
    "SELECT key,event FROM provider_tools WHERE session=?1 AND incarnation=?2 AND provider='claude' AND parent IN "
    "(SELECT parent FROM provider_tools WHERE session=?1 AND incarnation=?2 AND provider='claude' AND tool=?3) AND "
    "status IN ('pending','running') AND tool<>?3 LIMIT 33";
constexpr Sql selectCounts =
    "SELECT COALESCE((SELECT count FROM provider_authority_counts WHERE kind='tools' AND session=?1 AND "
    "incarnation=?2),0),(SELECT COUNT(*) FROM provider_tools WHERE session=?1 AND incarnation=?2 AND status IN "
    "('pending','running')),COALESCE((SELECT count FROM provider_authority_totals WHERE kind='tools'),0)";
// On a conflict only status and event change; turn, tool and parent stay as first stored. A status
// of `unknown` doesn't go back to pending or running, so a tool that isn't followed can't become
// open by a later record, but a final status does replace it.
constexpr Sql upsertTool =
    "INSERT INTO provider_tools(session,incarnation,key,turn,status,event,provider,tool,parent) "
    "VALUES(?,?,?,?,?,?,?,?,?) ON CONFLICT(session,incarnation,key) DO UPDATE SET status=CASE WHEN status='unknown' AND "
    "excluded.status IN ('pending','running') THEN status ELSE excluded.status END,event=excluded.event";

// What a row says is gone with the next step, so it's copied. Another release of the host may have written it.
Result<ProviderRecord> decodeProviderRecord(std::string_view event, Arena& arena)
{
    constexpr Accept accept = Accept::EnumerationNumbers | Accept::UnknownMembers | Accept::BytesAsText;
    return json::read<ProviderRecord>(TRY(arena.copy(event)), arena, {.accept = accept});
}

Result<std::vector<OpenTool>> readOpenTools(StoreStatement rows, Arena& arena)
{
    std::vector<OpenTool> tools;
    while (TRY(rows.step())) {
        OpenTool& tool = tools.emplace_back();
        const Bytes key = rows.columnBlob(0);
        // Fails on the 33rd row, and on a key that isn't 32 bytes long, which wouldn't fit the
        // array below.
        if (tools.size() > mostOpen || key.size() != tool.key.size())
            return Error::ProviderEventLimit;
        std::ranges::copy(key, tool.key.begin());
        tool.record = TRY(decodeProviderRecord(rows.columnText(1), arena));
    }
    return tools;
}

Result<std::optional<ProviderRecord>> onlyEvent(StoreStatement rows, Arena& arena)
{
    if (!TRY(rows.step()))
        return std::optional<ProviderRecord>();
    // Decoded before the next step, which takes the row's text away.
    const ProviderRecord event = TRY(decodeProviderRecord(rows.columnText(0), arena));
    if (TRY(rows.step()))
        return Error::ProviderToolAmbiguous;
    return std::optional(event);
}

} // namespace

ToolKey toolKey(const ProviderRecord& record, std::string_view turn)
{
    // The lengths keep the parts apart: `ab` and `c` don't give the same key as `a` and `bc`. A
    // missing parent counts as an empty one.
    return core::lengthPrefixedDigest({record.turnId.value_or(turn), nameOf(record.provider),
                                       record.parentToolId.value_or(""), record.toolId.value_or("")});
}

Result<std::optional<ProviderRecord>> findProviderTool(RecordPass& pass, const ToolKey& key)
{
    return onlyEvent(TRY(pass.store.prepare(selectByKey, pass.session, pass.incarnation, key)), pass.arena);
}

Result<std::optional<ProviderRecord>> findProviderToolEvent(RecordPass& pass, std::string_view tool,
                                                            const ProviderRecord::Text& parent)
{
    constexpr std::string_view claude = "claude";
    // A parent that is given but empty isn't the same as none: it finds only tools stored without
    // a parent, as those have an empty text in that column.
    auto rows = parent ? pass.store.prepare(selectByIdAndParent, pass.session, pass.incarnation, claude, tool, *parent)
                       : pass.store.prepare(selectById, pass.session, pass.incarnation, claude, tool);
    return onlyEvent(TRY(std::move(rows)), pass.arena);
}

bool isTask(const ProviderRecord& record)
{
    using enum claude::SystemSubtype;
    const auto word = valueNamed<claude::SystemSubtype>(record.name.value_or(""));
    return protocolOf(record.provider).hasTasks && record.kind == ProviderRecordKind::ToolCall &&
           record.origin == RecordOrigin::Background &&
           (word == TaskStarted || word == TaskProgress || word == TaskNotification || word == TaskUpdated);
}

// Looks for the run under the very tool that the record names, then for the latest run of the
// task. A record without a parent takes the latest, if any. If the latest run under A has ended, a
// start under B finds nothing and so counts as a new run, while progress under B is a conflict, as
// is a start while A's run goes on.
Result<std::optional<ProviderRecord>> findTaskRun(RecordPass& pass, const ProviderRecord& task)
{
    if (task.parentToolId)
        if (const auto run = TRY(findProviderToolEvent(pass, *task.toolId, task.parentToolId)))
            return run;
    const auto latest = TRY(findLatestRun(pass, *task.toolId));
    if (!latest || !task.parentToolId)
        return latest;
    const bool beginsAgain = task.name == nameOf(claude::SystemSubtype::TaskStarted) && latest->toolStatus &&
                             isFinal(*latest->toolStatus);
    return beginsAgain ? Result<std::optional<ProviderRecord>>(std::nullopt) : Error::ProviderToolConflict;
}

Result<std::optional<ProviderRecord>> findLatestRun(RecordPass& pass, std::string_view task)
{
    return onlyEvent(TRY(pass.store.prepare(selectLatest, pass.session, pass.incarnation, task)), pass.arena);
}

Result<bool> hasStartedTask(RecordPass& pass, std::string_view tool)
{
    auto task = TRY(pass.store.prepare(selectStartedTask, pass.session, pass.incarnation, tool));
    return task.step();
}

// The task is matched by id over all its runs. If A started it and B had it go on, asking for A
// finds it at work although the running row has B as its parent.
Result<bool> isTaskAtWork(Store& store, const core::SessionTarget& session, std::string_view tool)
{
    const std::string id = session.session.text();
    const std::string incarnation = session.incarnation.text();
    auto task = TRY(store.prepare(selectTaskAtWork, id, incarnation, tool));
    return task.step();
}

Outcome upsertProviderTool(RecordPass& pass, const ToolKey& key, const ProviderRecord& record, bool followed)
{
    // A tool that isn't followed and hasn't ended is stored as `unknown`, which keeps it out of
    // the open tools and their count. The event still has the record's own status.
    const ToolStatus status = followed || isFinal(*record.toolStatus) ? *record.toolStatus : ToolStatus::Unknown;
    // A record too long for the limit fails here, before the row is touched.
    const std::string_view event = TRY(stringifyJsonLimited(pass.arena, record, {}, longestEvent));
    TRY(pass.store.execute(upsertTool, pass.session, pass.incarnation, key, *record.turnId, nameOf(status), event,
                           nameOf(record.provider), *record.toolId, record.parentToolId.value_or("")));
    return {};
}

Result<std::vector<OpenTool>> findOpenTools(RecordPass& pass, bool allTurns)
{
    return readOpenTools(
        TRY(pass.store.prepare(selectOpen, pass.session, pass.incarnation, pass.turn, int{allTurns})), pass.arena);
}

Result<std::vector<OpenTool>> findOpenToolsOfTask(RecordPass& pass, std::string_view task)
{
    return readOpenTools(TRY(pass.store.prepare(selectOpenOfTask, pass.session, pass.incarnation, task)), pass.arena);
}

Result<ToolRoom> findToolRoom(RecordPass& pass)
{
    auto counts = TRY(pass.store.prepare(selectCounts, pass.session, pass.incarnation));
    if (!TRY(counts.step()))
        return Error::CorruptStorage;
    // The limits on all tools come first, since they leave no room for a row of any kind. Open
    // tools are limited apart: with 31 open another can be followed, with 32 it can only be
    // stored.
    if (counts.columnInteger(0) >= mostOfSession || counts.columnInteger(2) >= mostOfHost)
        return ToolRoom::None;
    return counts.columnInteger(1) < std::int64_t{mostOpen} ? ToolRoom::Open : ToolRoom::NotFollowed;
}

Outcome checkUnknownTool(RecordPass& pass)
{
    // When the session or the host is full, the tool's call may have been left out for that
    // reason, so its absence proves nothing wrong with the record.
    return TRY(findToolRoom(pass)) == ToolRoom::None ? Outcome() : Error::MissingProviderIdentity;
}

} // namespace korvo::host
