/*
 * Prepares approvals, questions and tool records and then stores the requests among them. The
 * stages build on each other: a follow-up question gets its final id first, an approval gets its
 * data from the item that it names, and paths and risk are worked out from that data.
 * recordRequest comes last, so that the row holds the finished record, and it drops a request that
 * was stored before.
 */
#include "host/ingest/records/RecordPass.h"
#include "host/ingest/requests/CodexItems.h"
#include "host/ingest/requests/ProjectLinks.h"
#include "host/ingest/requests/RequestRecords.h"
#include "host/provider/AgentRequests.h"

// What agents ask of the person: it's reviewed, and stored once.
namespace korvo::host {

Result<Next> nameFollowup(RecordPass& pass, ProviderRecord& record)
{
    if (record.requestId && isFollowupQuestion(record))
        record.requestId = TRY(pass.arena.copy(followupQuestionId(pass.target().incarnation, *record.requestId)));
    return Next::Continue;
}

Result<Next> reviewCodexItem(RecordPass& pass, ProviderRecord& record)
{
    if (!protocolOf(record.provider).approvesNamedItems)
        return Next::Continue;
    if (record.kind == ProviderRecordKind::FileEdit || record.kind == ProviderRecordKind::Command)
        TRY(keepCodexItem(pass.store, pass.target(), record, pass.turn));
    // The output so far is passed along as well, because an approval can come in the same batch as
    // earlier records that bear on it.
    if (record.kind == ProviderRecordKind::Approval)
        record.data = TRY(reviewCodexApproval(pass.store, pass.target(), record, pass.turn, pass.output.records(),
                                              pass.arena));
    return Next::Continue;
}

Result<Next> reviewFileAndRisk(RecordPass& pass, ProviderRecord& record)
{
    using enum ProviderRecordKind;
    const bool isTool = record.kind == ToolCall || record.kind == FileEdit || record.kind == Command;
    // An approval is parsed even when it has no data, so data that isn't valid JSON fails the
    // batch. A tool without data is passed over.
    if (record.kind != Approval && !(isTool && record.hasData()))
        return Next::Continue;
    const json::Value data = TRY(json::parse(record.data.text, pass.arena));
    // Links are only followed where the names alone don't lead into the project.
    const std::string& project = pass.batch.runtime.project;
    addDisplayPath(record, data, {.project = project, .realProject = project, .temporary = {}});
    ProjectLinks& links = *pass.batch.runtime.links;
    // A path that still starts with a slash wasn't placed in the project by its name, so it's
    // tried again with the real folders.
    if (record.path.value_or("").starts_with('/'))
        addDisplayPath(record, data, links.folders(project));
    if (record.kind == Approval)
        reviewApproval(record, data, links.folders(project), links);
    return Next::Continue;
}

Result<Next> recordRequest(RecordPass& pass, ProviderRecord& record)
{
    const auto recording = TRY(recordProviderRequestItem(pass.store, pass.target(), record, pass.turn));
    return recording == RequestRecording::Repeated ? Next::LeaveOut : Next::Continue;
}

} // namespace korvo::host
