#include "host/ingest/records/ProviderTools.h"
#include "host/ingest/records/RecordPass.h"
#include "host/provider/claude/Words.h"

// Claude Code doesn't say which turn a result, a sub-agent or a background task belongs to. It's the turn of their tool,
// which may be over by now.
namespace korvo::host {
namespace {

bool isProgressNoise(const ProviderRecord& record)
{
    return record.kind == ProviderRecordKind::Status && record.scope == ProviderRecordScope::Session &&
           record.name == nameOf(claude::LineType::ToolProgress);
}

// The record then isn't held against the present turn.
void takeTurn(const RecordPass& pass, ProviderRecord& record, const ProviderRecord& tool)
{
    record.turnId = tool.turnId;
    if (record.turnId != pass.turn)
        record.scope = ProviderRecordScope::Historical;
}

// What can't be shown under its task is shown as a word about the session.
void makeStatus(ProviderRecord& task)
{
    task.kind = ProviderRecordKind::Status;
    task.scope = ProviderRecordScope::Session;
    task.toolId.reset();
    task.toolStatus.reset();
}

Outcome placeTask(RecordPass& pass, ProviderRecord& task)
{
    if (const auto known = TRY(findTaskRun(pass, task))) {
        task.turnId = known->turnId;
        task.parentToolId = known->parentToolId;
        task.scope = ProviderRecordScope::Historical;
        return {};
    }
    if (task.name != nameOf(claude::SystemSubtype::TaskStarted) || !task.parentToolId) {
        makeStatus(task);
        return {};
    }
    const auto startedBy = TRY(findProviderToolEvent(pass, *task.parentToolId));
    if (!startedBy) {
        makeStatus(task);
        return checkUnknownTool(pass);
    }
    takeTurn(pass, task, *startedBy);
    task.toolStatus = ToolStatus::Running;
    return {};
}

// A sub-agent can go on in a later run of the program. It then names the tool that started it in the earlier one, but
// the run knows only the tool that had it go on. False for one whose task isn't known either.
Result<bool> takeKnownParent(RecordPass& pass, ProviderRecord& record)
{
    if (!record.parentToolId || !record.nativeThread)
        return false;
    const auto task = TRY(findLatestRun(pass, *record.nativeThread));
    if (!task || task->parentToolId == record.parentToolId)
        return false;
    record.parentToolId = task->parentToolId;
    return true;
}

Outcome placeResult(RecordPass& pass, ProviderRecord& result)
{
    auto call = TRY(findProviderToolEvent(pass, *result.toolId, result.parentToolId));
    if (!call && TRY(takeKnownParent(pass, result)))
        call = TRY(findProviderToolEvent(pass, *result.toolId, result.parentToolId));
    if (!call)
        return checkUnknownTool(pass);
    takeTurn(pass, result, *call);
    result.origin = call->origin;
    return {};
}

Outcome placeSubAgentRecord(RecordPass& pass, ProviderRecord& record)
{
    auto tool = TRY(findProviderToolEvent(pass, *record.parentToolId));
    if (!tool && TRY(takeKnownParent(pass, record)))
        tool = TRY(findProviderToolEvent(pass, *record.parentToolId));
    if (!tool)
        return checkUnknownTool(pass);
    takeTurn(pass, record, *tool);
    // A task goes on when its turn has ended, and its last words may come behind its own end, such as those of an
    // interrupt.
    if (tool->origin == RecordOrigin::Background || TRY(hasStartedTask(pass, *tool->toolId)))
        record.origin = RecordOrigin::Background;
    const bool isLate = record.scope == ProviderRecordScope::Historical;
    return isLate && record.origin != RecordOrigin::Background ? Error::ProviderTurnMismatch : Outcome();
}

// A request names its tool, but not the sub-agent that wants to run it.
Outcome placeRequest(RecordPass& pass, ProviderRecord& request)
{
    const auto tool = TRY(findProviderToolEvent(pass, *request.toolId));
    if (!tool || !tool->parentToolId)
        return {};
    request.parentToolId = tool->parentToolId;
    request.origin = tool->origin;
    takeTurn(pass, request, *tool);
    return {};
}

} // namespace

Result<Next> placeClaudeRecord(RecordPass& pass, ProviderRecord& record)
{
    if (!protocolOf(record.provider).hasTasks)
        return Next::Continue;
    if (isProgressNoise(record))
        return Next::LeaveOut;
    if (isTask(record))
        TRY(placeTask(pass, record));
    else if (record.kind == ProviderRecordKind::ToolResult)
        TRY(placeResult(pass, record));
    else if (record.parentToolId)
        TRY(placeSubAgentRecord(pass, record));
    else if (record.requestId && record.toolId)
        TRY(placeRequest(pass, record));
    return Next::Continue;
}

} // namespace korvo::host
