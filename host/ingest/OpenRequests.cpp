/*
 * Follows each approval and question of an agent from its arrival to its end, in the turn's
 * tracker, the store and the list of what wants attention. `open` gives a request a slot or
 * refuses it, and `close` and `settle` free the slot again. All of them note what they did in
 * `changed_`, which `raiseAttention` goes through once the records have their sequence numbers.
 * The tracker belongs to the caller and is changed in place.
 */
#include "host/ingest/OpenRequests.h"

#include "core/records/items/RequestReply.h"
#include "host/ingest/TurnMoves.h"
#include "host/ingest/records/ProviderTools.h"
#include "host/ingest/requests/ApprovalResolution.h"
#include "host/ingest/requests/HostRefusals.h"
#include "host/ingest/requests/RequestRecords.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/AgentRequests.h"
#include "host/provider/RequestIds.h"
#include "host/request/Command.h"
#include "host/request/GrantDecisions.h"
#include "host/session/Attention.h"
#include "host/session/ParentNotes.h"

namespace korvo::host {
namespace {

constexpr Sql insertReview =
    "INSERT OR IGNORE INTO grant_reviews(session,incarnation,request,tool,risk_reason) VALUES(?1,?2,?3,?4,?5)";
// A request that was refused with a decision keeps its state, so a withdrawal that comes later
// doesn't wipe out what was decided.
constexpr Sql cancelRequest = "UPDATE provider_requests SET state='cancelled' WHERE session=? AND incarnation=? AND "
                              "id=? AND NOT (state='refused' AND decision<>'')";
// Finds a row only if the request still names this command as its answer, in the same session and
// run.
constexpr Sql selectAnswer =
    "SELECT c.state,r.state,r.decision,c.op FROM commands c JOIN provider_requests r ON r.command_id=c.id AND "
    "r.session=c.session AND r.incarnation=c.incarnation WHERE c.id=? AND c.session=? AND c.incarnation=? AND c.op IN "
    "('session.answer','session.deny') AND r.id=?";
// Asks for the command and the uncertain state once more, so that a row that has moved on isn't
// overwritten.
constexpr Sql settleRequestRow = "UPDATE provider_requests SET state=? WHERE session=? AND incarnation=? AND id=? AND "
                                 "command_id=? AND state='uncertain'";

constexpr Decline noRoom{"provider_request_limit",
                         "Korvo declined this request because too many requests are waiting for a decision."};
constexpr Decline late{"provider_late_request_declined",
                       "Korvo declined a request the agent made after its turn had ended."};

AttentionKind kindOf(const ProviderRecord& request)
{
    return request.kind == ProviderRecordKind::Question ? AttentionKind::Question : AttentionKind::Approval;
}

// The agent may ask before it hears that it's interrupted, and must be answered all the same.
bool wasInterrupted(const TurnTracker& tracker, const ProviderRecord& request)
{
    return protocolOf(request.provider).awaitsCancellations && tracker.phase == TurnPhase::Stopping;
}

bool isOfBackgroundTask(const ProviderRecord& request)
{
    return protocolOf(request.provider).hasTasks && request.parentToolId;
}

} // namespace

OpenRequests::OpenRequests(Store& store, const Session& session, TurnTracker& tracker, Arena& arena)
    : store_(store), session_(session), tracker_(tracker), arena_(arena), id_(session.slot.target.session.text()),
      incarnation_(session.slot.target.incarnation.text())
{
}

// The review is kept before anything else is decided, so an approval that is refused or already
// known has one too. A request that is tracked or settled already changes nothing more, which
// makes it harmless to take in the same record twice.
Result<std::optional<ProviderRecord>> OpenRequests::open(const ProviderRecord& request)
{
    if (!request.requestId)
        return Error::InvalidIdentifier;
    if (request.kind == ProviderRecordKind::Approval)
        TRY(keepReview(request));
    const AttentionKey key = keyOf(request);
    if (hasBeenSettled(tracker_, key) || tracker_.tracks(key))
        return std::nullopt;
    const bool outlivesTurn = isFollowupQuestion(request) || isOfBackgroundTask(request);
    // `takeRequestSlot` changes the tracker and so must stand last: a request that is refused for
    // another reason must not use up a slot.
    if (wasInterrupted(tracker_, request) || !TRY(isAwaited(request)) || !takeRequestSlot(tracker_, key, isBlockingQuestion(request), outlivesTurn))
        return std::optional(TRY(refuse(request)));
    changed_.push_back({key, TRY(describe(kindOf(request), *request.requestId, request.parentToolId.value_or("")))});
    return std::nullopt;
}

// Whether somebody works who waits for the answer. An agent with tasks goes on after its turn: its sub-agents run in the
// background, and a task that has ended wakes it.
Result<bool> OpenRequests::isAwaited(const ProviderRecord& request)
{
    // While the turn runs, somebody waits. After it, an agent without tasks waits for nothing.
    // With tasks, a request of the agent itself counts when a wake is noted; one with a parent
    // counts only if that task is still at work.
    if (!hasEnded(tracker_.phase))
        return true;
    if (!protocolOf(request.provider).hasTasks)
        return false;
    return (tracker_.wake && !request.parentToolId) ||
           TRY(isTaskAtWork(store_, session_.slot.target, request.parentToolId.value_or("")));
}

// The reason follows from the checks in `open`. If the turn hasn't ended and wasn't interrupted,
// only a missing slot can have led here, so it is `noRoom`. After the end, a request with a parent
// gets the sub-agent's text and any other gets `late`.
Result<ProviderRecord> OpenRequests::refuse(const ProviderRecord& request)
{
    const bool isCancelled = wasInterrupted(tracker_, request);
    const Decline& why = isCancelled                 ? interruptedRequest
                         : !hasEnded(tracker_.phase) ? noRoom
                         : request.parentToolId      ? lateSubagentRequest
                                                     : late;
    // An interruption cancels the requests of the whole session, while a refusal concerns this
    // request alone.
    if (isCancelled)
        TRY(cancelProviderRequests(store_, session_.slot.target, protocolOf(request.provider)));
    else
        TRY(refuseProviderRequest(store_, session_.slot.target, session_.project, request, why.text));
    hasRefused_ = true;
    // It carries a name, by which `withdraw` tells a decline by the host from a withdrawal by the
    // agent.
    return ProviderRecord{.provider = request.provider,
                          .kind = ProviderRecordKind::ApprovalCancelled,
                          .sessionId = request.sessionId,
                          .turnId = request.turnId,
                          .scope = request.scope,
                          .requestId = request.requestId,
                          .controlStatus = ControlStatus::Cancelled,
                          .name = why.name,
                          .text = why.text};
}

// The key is made from the stored request, since the reply needn't name the turn in which the
// request was made. A follow-up is looked at first: if its answer didn't get through, the request
// must stay tracked, and nothing is settled.
Outcome OpenRequests::close(const ProviderRecord& reply)
{
    if (!reply.requestId || core::requestReply(reply) != core::RequestReply::Ended)
        return {};
    const auto stored = TRY(readProviderRequest(store_, session_.slot.target, *reply.requestId));
    if (!stored)
        return {};
    const AttentionKey key = attentionKeyOf(*stored, session_.conversation, *reply.requestId);
    const bool isFollowup = reply.kind == ProviderRecordKind::Control && protocolOf(reply.provider).answersOnce;
    if (isFollowup && !TRY(settleFollowup(reply, key)))
        return {};
    TRY(settle(*stored, *reply.requestId, key));
    return reply.kind == ProviderRecordKind::ApprovalCancelled ? withdraw(reply, key) : Outcome();
}

Outcome OpenRequests::settle(std::string_view request)
{
    const auto stored = TRY(readProviderRequest(store_, session_.slot.target, request));
    return stored ? settle(*stored, request, attentionKeyOf(*stored, session_.conversation, request)) : Outcome();
}

// The description is made before the slot is freed, so an error leaves the request tracked. A
// request that isn't tracked isn't noted as changed either, so settling twice does no harm.
Outcome OpenRequests::settle(const StoredRequest& stored, std::string_view request, const AttentionKey& key)
{
    if (!tracker_.tracks(key))
        return {};
    const auto kind = valueNamed<AttentionKind>(stored.kind);
    if (!kind)
        return Error::CorruptStorage;
    changed_.push_back({key, TRY(describe(*kind, request, stored.parent))});
    settleRequest(tracker_, key);
    return {};
}

// Needs a request id, which `close` has checked. Attention counts as changed only if an entry was
// really cleared.
Outcome OpenRequests::withdraw(const ProviderRecord& closing, const AttentionKey& key)
{
    hasRefused_ |= closing.name.has_value(); // it tells why the host declined the request
    TRY(store_.execute(cancelRequest, id_, incarnation_, *closing.requestId));
    attentionChanged_ |= TRY(clearAttention(store_, {AttentionResolution::Withdrawn}, key)) != 0;
    return {};
}

// Codex asks some questions that only the next prompt can answer; this tells what became of that prompt. False when it
// settles nothing.
Result<bool> OpenRequests::settleFollowup(const ProviderRecord& reply, const AttentionKey& key)
{
    // Without a command in the event's id there is no prompt to judge, and `close` goes on as with
    // any other reply. The same holds below when the command isn't this request's answer.
    const auto command = requestIdSuffix(reply.eventId.value_or(""));
    if (!command)
        return true;
    auto row = TRY(store_.prepare(selectAnswer, *command, id_, incarnation_, *reply.requestId));
    if (!TRY(row.step()))
        return true;
    const auto sent = valueNamed<CommandState>(row.columnText(0));
    const auto state = valueNamed<RequestState>(row.columnText(1));
    if (!sent || !state)
        return Error::CorruptStorage;
    const std::string decision(row.columnText(2));
    const bool isAnswer = row.columnText(3) == "session.answer";
    // The decision was copied and the rest turned into plain values before this, as the columns
    // can't be read once the statement is released.
    row.release();
    if (*state != RequestState::Uncertain || (sent != CommandState::Dispatched && sent != CommandState::Pending))
        return true;

    // A dispatched command means that the answer arrived: the request is handled. A pending one is
    // still to be sent, so the request goes back from uncertain to pending, and false keeps its
    // slot and its attention.
    const bool handled = sent == CommandState::Dispatched;
    TRY(store_.execute(settleRequestRow, nameOf(handled ? RequestState::Handled : RequestState::Pending), id_,
                       incarnation_, *reply.requestId, *command));
    if (!handled)
        return false;
    // An answer to a question may have no decision, and then there is no grant to note down.
    const auto resolution = decision.empty() ? ApprovalResolution() : TRY(readApprovalResolution(decision, arena_));
    if (resolution.decision)
        TRY(addGrantDecision(store_, {.session = id_,
                                      .request = *reply.requestId,
                                      .grant = resolution.decision->grant,
                                      .rule = resolution.decision->rule,
                                      .outcome = nameOf(resolution.decision->outcome)}));
    const auto how = isAnswer ? AttentionResolution::Answered : AttentionResolution::Denied;
    attentionChanged_ |= TRY(clearAttention(store_, {how}, key)) != 0;
    return true;
}

// A request that came and went within the same piece of output stands in `changed_` twice but is
// no longer tracked, so nobody is bothered with it. Those that were only settled are passed over
// in the same way.
Outcome OpenRequests::raiseAttention(std::int64_t sequence)
{
    for (const auto& [key, request] : changed_) {
        if (!tracker_.tracks(key))
            continue;
        const bool isQuestion = request.kind == AttentionKind::Question;
        const auto topic = isQuestion ? AttentionTopic::Question : AttentionTopic::Approval;
        const auto note = isQuestion ? NoteKind::Question : NoteKind::Approval;
        attentionChanged_ |= TRY(insertAttention(store_, session_.slot.target, topic, key, sequence, request.id));
        TRY(queueParentNote(store_, session_.slot, note, request.id));
    }
    return {};
}

// `open` has checked the id. Since the insert ignores conflicts, an approval that comes again
// isn't an error.
Outcome OpenRequests::keepReview(const ProviderRecord& approval)
{
    TRY(store_.execute(insertReview, id_, incarnation_, *approval.requestId, approval.name.value_or(""),
                       approval.riskReason.value_or(unknownRiskReason)));
    return {};
}

// The turn that the request names goes before the tracker's. So a request that arrives late is
// still keyed to the turn it belongs to.
AttentionKey OpenRequests::keyOf(const ProviderRecord& request) const
{
    return requestDigest(request.turnId ? turnDigest(*request.turnId) : tracker_.turn, session_.conversation,
                         *request.requestId);
}

// The texts live as long as the arena.
Result<AttentionRequest> OpenRequests::describe(AttentionKind kind, std::string_view id, std::string_view parent)
{
    // An empty parent means that the session itself asks, and its own id becomes the source.
    return AttentionRequest{.id = TRY(arena_.copy(id)),
                            .kind = kind,
                            .source = parent.empty() ? RequestSourceKind::Session : RequestSourceKind::HarnessSubagent,
                            .sourceId = TRY(arena_.copy(parent.empty() ? std::string_view(id_) : parent))};
}

} // namespace korvo::host
