#include "host/ingest/records/AgentStep.h"
#include "host/ingest/records/ProviderTools.h"
#include "host/ingest/records/RecordPass.h"

// Each record about a tool is held against what is stored of the tool, and stored in its place.
namespace korvo::host {
namespace {

constexpr Sql selectDenial =
    "SELECT r.state='handled' FROM provider_requests r JOIN commands c ON c.id=r.command_id WHERE r.session=?1 AND "
    "r.incarnation=?2 AND r.turn=?3 AND r.tool=?4 AND r.parent=?5 AND (r.state='uncertain' OR r.state='handled' AND "
    "c.state='dispatched') AND c.op='session.deny' LIMIT 1";

bool isTool(const ProviderRecord& record)
{
    using enum ProviderRecordKind;
    const bool isCall = record.kind == ToolCall || record.kind == FileEdit || record.kind == Command;
    // Some agents tell only what changed, and that need not be the status.
    const bool tellsStatus = record.toolStatus || (isCall && protocolOf(record.provider).tellsOnlyChanges);
    return (isCall || record.kind == ToolResult) && tellsStatus && record.toolId && !record.requestId &&
           record.mode == RecordMode::Complete;
}

// The agent reports a tool that it wasn't allowed to run as failed, and may do so before it's written down that the
// denial has reached it.
Outcome checkDenial(RecordPass& pass, std::string_view turn, ProviderRecord& result)
{
    const std::string_view parent = result.parentToolId.value_or("");
    auto denial = TRY(pass.store.prepare(selectDenial, pass.session, pass.incarnation, turn, *result.toolId, parent));
    if (!TRY(denial.step()))
        return {};
    if (result.toolStatus == ToolStatus::Failed)
        result.toolStatus = ToolStatus::Denied;
    else if (denial.columnInteger(0) != 0)
        return Error::ProviderPermissionConflict;
    return {};
}

// How a tool ended is said once. Only of one whose end nobody saw may more be learnt later.
Result<ToolStatus> mergeStatus(ToolStatus stored, std::optional<ToolStatus> told)
{
    if (!told || *told == stored)
        return stored;
    if (!isFinal(stored))
        return *told;
    if (!isFinal(*told) || *told == ToolStatus::Unknown)
        return stored;
    return stored == ToolStatus::Unknown ? Result<ToolStatus>(*told) : Error::ToolOutcomeConflict;
}

Result<bool> namesKind(const ProviderRecord& update)
{
    Arena arena;
    const json::Value* const kind = TRY(json::parse(update.data.text, arena)).find("kind");
    return kind && !kind->isNull();
}

// Where an agent tells only what changed, a command that doesn't say so again is still one.
Outcome keepKind(ProviderRecord& update, const ProviderRecord& stored)
{
    if (update.kind != stored.kind && !TRY(namesKind(update)))
        update.kind = stored.kind;
    return {};
}

Outcome continueTool(ProviderRecord& record, const ProviderRecord& stored)
{
    if (stored.toolStatus)
        record.toolStatus = TRY(mergeStatus(*stored.toolStatus, record.toolStatus));
    return protocolOf(record.provider).tellsOnlyChanges ? keepKind(record, stored) : Outcome();
}

// Of another turn's tools only those of background tasks can begin now.
bool canBegin(const ProviderRecord& record)
{
    const bool isOfTask =
        protocolOf(record.provider).hasTasks && record.origin == RecordOrigin::Background && record.parentToolId;
    return record.scope != ProviderRecordScope::Historical || isOfTask;
}

} // namespace

Result<Next> recordTool(RecordPass& pass, ProviderRecord& record)
{
    if (!isTool(record))
        return Next::Continue;
    const std::string_view turn = pass.turnOf(record);
    if (turn.empty()) {
        // A conversation that is loaded tells its old tools before any turn. None will end those that were left open.
        const bool isReplay = protocolOf(record.provider).replaysTools && !pass.batch.slot.agent->tracker.started;
        if (record.toolStatus && !isFinal(*record.toolStatus))
            record.toolStatus = ToolStatus::Unknown;
        return isReplay ? Result<Next>(Next::Continue) : Error::MissingProviderIdentity;
    }
    const bool isResult = record.kind == ProviderRecordKind::ToolResult;
    if (isResult && protocolOf(record.provider).failsDeniedTools)
        TRY(checkDenial(pass, turn, record));

    const ToolKey key = toolKey(record, turn);
    const auto stored = TRY(findProviderTool(pass, key));
    if (!stored && !canBegin(record))
        return protocolOf(record.provider).namesItsTurns ? Result<Next>(Next::LeaveOut) : Error::ProviderTurnMismatch;
    if (!stored && isResult)
        return Next::Continue;
    const ToolRoom room = stored ? ToolRoom::Open : TRY(findToolRoom(pass));
    if (stored)
        TRY(continueTool(record, *stored));
    else if (!record.toolStatus)
        record.toolStatus = ToolStatus::Pending;

    record.turnId = turn;
    if (const auto step = TRY(stepOfProviderRecord(record)))
        TRY(advanceProviderStep(pass, *step, *record.toolId, !stored));
    if (room != ToolRoom::None)
        TRY(upsertProviderTool(pass, key, record, room == ToolRoom::Open));
    return Next::Continue;
}

} // namespace korvo::host
