/*
 * Compares what an agent says of requests with the rows kept for them. checkClosing turns the
 * closing of another conversation's request into a plain status. checkHostReply keeps a digest of
 * the final reply to a host request, so that a repeat is dropped and a differing one is an error.
 * settleFollowup then finds out whether the prompt or steer replied to had carried the answer to a
 * question, and if so puts out a control record for that question. checkPromptReply has to come
 * after it, since it drops replies to prompts of other turns.
 */
#include "core/protocol/MethodNames.h"
#include "host/ingest/records/RecordPass.h"
#include "host/ingest/requests/ApprovalResolution.h"
#include "host/ingest/requests/RecordDigests.h"
#include "host/ingest/requests/RequestRecords.h"
#include "host/provider/AgentRequests.h"
#include "host/provider/RequestIds.h"

// An agent closes the requests that it made, and answers those that the host made. Either may come again, or come from
// another conversation of the same session.
namespace korvo::host {
namespace {

constexpr Sql selectReply = "SELECT request,reply FROM provider_rpc WHERE session=? AND incarnation=? AND id=?";
constexpr Sql updateReply = "UPDATE provider_rpc SET reply=? WHERE session=? AND incarnation=? AND id=?";
// Starts from the command, as its id is all that a reply gives. Where no request row names the
// command, the left join leaves the request's columns null, its state isn't `uncertain`, and
// findFollowupAnswer finds nothing.
constexpr Sql selectAnswer =
    "SELECT c.state,r.id,r.kind,r.input,r.state,r.decision,c.op FROM commands c LEFT JOIN provider_requests r ON "
    "r.command_id=c.id AND r.session=c.session AND r.incarnation=c.incarnation WHERE c.id=? AND c.session=? AND "
    "c.incarnation=? AND c.op IN ('session.answer','session.deny')";

// ---- Closings of the agent's requests -------------------------------------------------------------------------------

// Where several conversations share a session.
bool mayCloseAnothers(const ProviderRecord& record)
{
    return record.kind == ProviderRecordKind::ApprovalCancelled && record.requestId &&
           (protocolOf(record.provider).hasThreads || record.parentToolId);
}

// Without threads the parent tool alone decides, and a missing parent equals an empty one. With
// threads the agent's protocol compares the closing with the stored input, and input that isn't a
// JSON object counts as not closed by it.
bool closes(const ProviderRecord& closing, const StoredRequest& request)
{
    const AgentProtocol& agent = protocolOf(closing.provider);
    const bool sameParent = request.parent == closing.parentToolId.value_or("");
    if (!agent.hasThreads)
        return sameParent;
    Arena arena;
    const auto input = json::parse(request.input, arena);
    return input && input->isObject() && agent.closes(closing, request.kind, *input, sameParent);
}

// ---- Replies to the host's requests ---------------------------------------------------------------------------------

RequestToAgent answeredRequest(const ProviderRecord& record)
{
    // Agents that don't answer once, and records without a request id, come out as `Other`, which
    // the stages below pass over.
    const bool isReply = protocolOf(record.provider).answersOnce && record.requestId;
    return isReply ? classifyRequestId(*record.requestId) : RequestToAgent::Other;
}

// A question that was answered by a prompt, when that prompt's reply comes.
struct FollowupAnswer {
    std::string_view question; // its request id
    std::string_view decision;
    RequestOutcome outcome{};
};

// Gives an answer only while the command is dispatched and its request is still uncertain, that
// is, sent but not yet confirmed.
Result<std::optional<FollowupAnswer>> findFollowupAnswer(RecordPass& pass, AgentKind agent, std::string_view command)
{
    auto row = TRY(pass.store.prepare(selectAnswer, command, pass.session, pass.incarnation));
    if (!TRY(row.step()) || row.columnText(0) != "dispatched" || row.columnText(4) != "uncertain")
        return std::nullopt;
    const ProviderRecord question{.provider = agent,
                                  .kind = ProviderRecordKind::Question,
                                  .data = {row.columnText(3)}};
    // A request in that state which isn't a follow-up question contradicts the stored rows, so the
    // batch fails.
    if (row.columnText(2) != "question" || !isFollowupQuestion(question))
        return Error::CorruptStorage;
    const bool isAnswer = row.columnText(6) == methodName(Method::SessionAnswer);
    // The texts are copied because those of the row don't outlast the statement.
    return FollowupAnswer{.question = TRY(pass.arena.copy(row.columnText(1))),
                          .decision = TRY(pass.arena.copy(row.columnText(5))),
                          .outcome = isAnswer ? RequestOutcome::Answered : RequestOutcome::Denied};
}

// settle adds to the output and leaves the request's row as it is, so the query would find the
// same answer again for a second record of this reply. The pair of question id and reply id in the
// output tells that it's done.
bool hasSettled(RecordPass& pass, const FollowupAnswer& answer, const ProviderRecord& reply)
{
    return std::ranges::any_of(pass.output.records(), [&](const ProviderRecord& record) {
        return record.kind == ProviderRecordKind::Control && record.requestId == answer.question &&
               record.eventId == reply.requestId;
    });
}

// Without a stored decision the outcome stands alone, with no approval details.
Outcome settleFollowupText(RecordPass& pass, const FollowupAnswer& answer, ProviderRecord& settling)
{
    settling.outcome = answer.outcome;
    if (!answer.decision.empty())
        fillApprovalOutcome(settling,
                            decisionOf(TRY(readApprovalResolution(answer.decision, pass.arena)), answer.outcome));
    return {};
}

// `requestId` names the question and `eventId` the reply that settled it, which is the pair that
// hasSettled looks for. A failed one carries no outcome.
Outcome settle(RecordPass& pass, const FollowupAnswer& answer, const ProviderRecord& reply, bool succeeded)
{
    ProviderRecord settling{.provider = reply.provider,
                            .kind = ProviderRecordKind::Control,
                            .sessionId = reply.sessionId,
                            .eventId = reply.requestId,
                            .requestId = answer.question,
                            .controlStatus = ControlStatus::Success};
    if (succeeded) {
        TRY(settleFollowupText(pass, answer, settling));
    } else {
        settling.controlStatus = ControlStatus::Failed;
        settling.toolStatus = ToolStatus::Failed;
    }
    return pass.output.add(settling);
}

} // namespace

Result<Next> checkClosing(RecordPass& pass, ProviderRecord& record)
{
    if (!mayCloseAnothers(record))
        return Next::Continue;
    const auto request = TRY(readProviderRequest(pass.store, pass.target(), *record.requestId));
    // The whole record is replaced, so its request id is gone and later stages can't take it for a
    // closing. A request that isn't stored leaves the record as it was.
    if (request && !closes(record, *request))
        record = {.provider = record.provider,
                  .kind = ProviderRecordKind::Status,
                  .sessionId = record.sessionId,
                  .name = "provider_resolution_ignored",
                  .text = "Korvo ignored a record that closed a request another conversation of this session asked."};
    return Next::Continue;
}

// The first final reply is stored, the same one again is left out, and another one for the same id
// is a conflict. A reply to an id that has no row is an error too.
Result<Next> checkHostReply(RecordPass& pass, ProviderRecord& record)
{
    const bool isOver =
        record.controlStatus == ControlStatus::Success || record.controlStatus == ControlStatus::Failed;
    if (answeredRequest(record) == RequestToAgent::Other || !isOver)
        return Next::Continue;
    record.lifecycleDigest.reset(); // or it would pass for the beginning or end of a turn
    const RecordDigest digest = TRY(providerOutcomeDigest(record));
    {
        // The block ends the reading statement before the row is updated.
        auto request = TRY(pass.store.prepare(selectReply, pass.session, pass.incarnation, *record.requestId));
        if (!TRY(request.step()))
            return Error::UnexpectedProviderResponse;
        const Bytes known = request.columnBlob(1);
        if (!known.empty())
            return std::ranges::equal(known, digest) ? Result<Next>(Next::LeaveOut) : Error::ProviderResponseConflict;
    }
    TRY(pass.store.execute(updateReply, digest, pass.session, pass.incarnation, *record.requestId));
    return Next::Continue;
}

Result<Next> settleFollowup(RecordPass& pass, ProviderRecord& record)
{
    const RequestToAgent answered = answeredRequest(record);
    if (answered != RequestToAgent::Prompt && answered != RequestToAgent::Steer)
        return Next::Continue;
    // Taken without a check, so ids classed as a prompt or steer have to have a suffix. It's the
    // id of the command that sent the request.
    const std::string_view command = *requestIdSuffix(*record.requestId);
    const auto answer = TRY(findFollowupAnswer(pass, record.provider, command));
    if (!answer)
        return Next::Continue;
    if (hasSettled(pass, *answer, record))
        return Next::LeaveOut;

    const bool succeeded =
        record.kind == ProviderRecordKind::Control && record.controlStatus == ControlStatus::Success;
    // Three ways lead on from here: success settles the question, a malformed request settles it
    // as failed, and anything else becomes a status.
    if (!succeeded && !isMalformedRequestError(record)) {
        record.kind = ProviderRecordKind::Status; // the question stays open
        return Next::Continue;
    }
    // A prompt that was refused ends the turn that it began.
    if (record.kind == ProviderRecordKind::Turn && command == pass.turn) {
        // The reply is left out below and never reaches closeTurn at the end of the chain, so it's
        // called here. What it puts out comes first, then the reply, then the settling of the
        // question.
        TRY(closeTurn(pass, record));
        TRY(pass.output.add(record));
    }
    TRY(settle(pass, *answer, record, succeeded));
    return Next::LeaveOut;
}

// With turn-2 as the present turn, the reply to the prompt of turn-1 is dropped here, though
// checkHostReply has stored its digest by then. Replies to a steer go on.
Result<Next> checkPromptReply(RecordPass& pass, ProviderRecord& record)
{
    const bool isOfOtherTurn =
        answeredRequest(record) == RequestToAgent::Prompt && *requestIdSuffix(*record.requestId) != pass.turn;
    return isOfOtherTurn ? Next::LeaveOut : Next::Continue;
}

} // namespace korvo::host
