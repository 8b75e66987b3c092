/*
 * Stores the fate of an input and makes the update that tells it to those who follow the session.
 * Settlement does all the writing inside a transaction that its caller owns. FinishedInput runs it
 * as one command of a batch for the delivery that the session holds, and settleArrived runs it
 * alone for an input whose arrival was proven later. In both, the update is published only after
 * the commit.
 */
#include "host/live/delivery/InputSettlement.h"

#include "host/ingest/TurnMoves.h"
#include "host/ingest/requests/ApprovalResolution.h"
#include "host/ingest/requests/HostRefusals.h"
#include "host/ingest/requests/RequestRecords.h"
#include "host/live/InputDelivery.h"
#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/live/SessionControl.h"
#include "host/live/delivery/CommandWitness.h"
#include "host/live/delivery/TurnBegin.h"
#include "host/live/input/MessageFiles.h"
#include "host/live/output/StorageTrouble.h"
#include "host/provider/acp/SettingChanges.h"
#include "host/request/GrantDecisions.h"
#include "host/session/AgentPermission.h"
#include "host/session/Attention.h"
#include "host/session/SessionTransitions.h"

namespace korvo::host {
namespace {

constexpr Sql returnTurn =
    "UPDATE grant_usage SET turns=turns-1 WHERE session=?1 AND EXISTS(SELECT 1 FROM grant_turns WHERE session=?1 AND "
    "incarnation=?2 AND command=?3)";
constexpr Sql forgetTurn = "DELETE FROM grant_turns WHERE session=?1 AND incarnation=?2 AND command=?3";
// Touches a request only while it's uncertain and was decided by this very command, so the
// decision of another command is never overwritten.
constexpr Sql settleRequestRow =
    "UPDATE provider_requests SET state=? WHERE session=? AND incarnation=? AND id=? AND command_id=? AND "
    "state='uncertain'";

constexpr std::string_view nothingSent = "The provider could not receive the message. No message bytes were sent.";
constexpr std::string_view partlySent =
    "Message bytes were sent, but delivery could not be confirmed. Check the saved receipt; the message will not be "
    "resent.";
constexpr std::string_view switchLost = "The switch never reached the agent; nothing changed.";

bool isStart(Method op)
{
    return op == Method::SessionStart || op == Method::SessionResume;
}

// What the command's receipt says for good. An agent may make something even of half a line, and one that was started
// but never got its prompt isn't simply undone.
CommandState receiptOf(const InputDelivery& delivery)
{
    // A failed message stays Failed, but a failed start becomes Uncertain, and so does anything
    // that was sent in part.
    const bool isUncertain = delivery.state == CommandState::Partial ||
                             (isStart(delivery.op) && delivery.state == CommandState::Failed);
    return isUncertain ? CommandState::Uncertain : delivery.state;
}

// How a decision reads for those who follow the session.
struct Decision {
    AttentionResolution attention;
    RequestOutcome outcome;
};

// Asked only about deliveries that carry a request, so the default stands for an answer.
Decision decisionBy(Method op)
{
    switch (op) {
    case Method::SessionApprove:
        return {AttentionResolution::Approved, RequestOutcome::Approved};
    case Method::SessionDeny:
        return {AttentionResolution::Denied, RequestOutcome::Denied};
    default:
        return {AttentionResolution::Answered, RequestOutcome::Answered};
    }
}

// All that one input's fate changes in the store, within one transaction.
class Settlement {
public:
    Settlement(LiveServices& services, LiveSession& session, const InputDelivery& delivery, const Moment& now)
        : services_(services), store_(services.store), session_(session), delivery_(delivery), now_(now),
          run_(session.slot.target.session.text()), incarnation_(session.slot.target.incarnation.text())
    {
    }

    // The steps before the updates depend on what the delivery carries, and the first return that
    // fits then picks the one update. An interrupt or a decision that didn't arrive yields an
    // empty one, while a message or a start always has something to tell.
    Result<ProviderUpdate> write()
    {
        if (!isStart(delivery_.op) || !session_.isStartSettled) // an agent that has ended may have settled its start
            TRY(setCommandState(store_, delivery_.command, receiptOf(delivery_)));
        // FinishedInput::refused sets this after an error that isn't the store's. The next try
        // then writes the receipt alone and passes over the steps that could fail again.
        if (delivery_.hasOnlyReceipt)
            return ProviderUpdate{};
        if (hasFailed())
            TRY(undo());
        if (hasArrived() || hasFailed()) // else nobody knows where the text is
            TRY(forgetMessageText(store_, delivery_.command));
        if (delivery_.beginsTurn && hasArrived())
            TRY(applySwitch());
        if (delivery_.request)
            TRY(settleRequest(*delivery_.request));
        if (delivery_.op == Method::SessionMessage || isStart(delivery_.op))
            return tellMessage();
        if (delivery_.op == Method::SessionInterrupt && hasArrived())
            return tellInterrupt();
        if (delivery_.request && hasArrived())
            return tellDecision(*delivery_.request);
        return ProviderUpdate{};
    }

private:
    // These two aren't opposites. For a Partial delivery both are false: nothing is undone, the
    // message text is kept and a request stays uncertain.
    bool hasArrived() const { return delivery_.state == CommandState::Dispatched; }
    bool hasFailed() const { return delivery_.state == CommandState::Failed; }

    Outcome undo()
    {
        if (!delivery_.settingChange.empty())
            TRY(rejectSetting());
        if (!delivery_.permission.empty())
            TRY(refuseSwitch());
        if (isStart(delivery_.op)) { // others get it back with their command's failure
            // The order matters: the first statement gives a turn back only while the row that the
            // second deletes is there. Running both once more therefore returns nothing twice.
            TRY(store_.execute(returnTurn, run_, incarnation_, delivery_.command));
            TRY(store_.execute(forgetTurn, run_, incarnation_, delivery_.command));
        }
        return {};
    }

    Outcome rejectSetting()
    {
        auto change = TRY(acp::readSettingChange(store_, delivery_.command, arena_));
        // The delivery names a setting change, so a missing row means damage, unlike a missing
        // permission in refuseSwitch.
        if (!change)
            return Error::CorruptStorage;
        change->phase = acp::SettingPhase::Rejected;
        TRY(acp::writeSettingChange(store_, *change));
        return acp::clearBarrier(store_, session_.slot.target.incarnation, delivery_.command);
    }

    Outcome refuseSwitch()
    {
        const SessionId& session = session_.slot.target.session;
        auto permission = TRY(readAgentPermission(store_, session, arena_));
        // Refuses only a switch that this command asked for and that is still awaiting. If the
        // permission has moved on since, it's left alone.
        if (!permission || permission->phase != PermissionPhase::Awaiting || permission->command != delivery_.command)
            return {};
        permission->phase = PermissionPhase::Refused;
        permission->reason = switchLost;
        return writeAgentPermission(store_, session, *permission);
    }

    // A new mode that was to go along with the prompt.
    Outcome applySwitch()
    {
        const SessionId& session = session_.slot.target.session;
        auto permission = TRY(readAgentPermission(store_, session, arena_));
        if (!permission || permission->phase != PermissionPhase::NextTurn)
            return {};
        permission->phase = PermissionPhase::Applied;
        // The requested mode becomes the current one and the request is emptied in the same step,
        // so an applied switch has nothing left to ask for.
        permission->mode = std::exchange(permission->requested, std::nullopt);
        permission->command.reset();
        return writeAgentPermission(store_, session, *permission);
    }

    Outcome settleRequest(const DecidedRequest& request)
    {
        if (hasArrived())
            TRY(clearRequest(request));
        // A decision that never got to the agent makes the request pending again. Its attention
        // entry is still there in that case, since only an arrival clears it.
        const std::string_view state = hasArrived() ? "handled" : hasFailed() ? "pending" : "uncertain";
        TRY(store_.execute(settleRequestRow, state, run_, incarnation_, request.id, delivery_.command));
        return {};
    }

    Outcome clearRequest(const DecidedRequest& request)
    {
        const auto stored = TRY(readProviderRequest(store_, session_.slot.target, request.id));
        if (!stored)
            return Error::CorruptStorage;
        const AttentionKey key = attentionKeyOf(*stored, session_.runtime.conversation, request.id);
        // Kept in a member until `tell` adds it to the update, which is why write settles the
        // request before it tells the decision.
        attentionChanged_ =
            TRY(clearAttention(store_, {decisionBy(delivery_.op).attention, delivery_.device}, key)) != 0;
        const auto verdict = TRY(readApprovalResolution(request.decision, arena_)).decision;
        // Without a verdict in the stored decision there is no grant or rule to record.
        if (!verdict)
            return {};
        return addGrantDecision(store_, {run_, request.id, verdict->grant, verdict->rule, nameOf(verdict->outcome)});
    }

    // A turn that began with this message never came to be, unless the agent got a part of it: then its end follows.
    Result<ProviderUpdate> tellMessage()
    {
        // With an uncertain prompt in the session, the message that is now known to have arrived
        // also confirms its turn.
        if (hasArrived())
            return tell("korvo-input",
                        {.kind = ProviderRecordKind::Message,
                         .role = korvo::MessageRole::User,
                         .name = delivery_.composed ? ProviderRecord::Text("korvo_note") : std::nullopt,
                         .text = delivery_.text},
                        {.confirmsTurn = session_.runtime.hasUncertainPrompt});
        // A message taken back ends its turn as Interrupted and any other failure as Failed. One
        // sent in part gets no phase at all.
        const TurnPhase end = delivery_.isTakenBack ? TurnPhase::Interrupted : TurnPhase::Failed;
        return tell("korvo-input-failed", {.kind = ProviderRecordKind::Status,
                                           .phase = hasFailed() ? std::optional(end) : std::nullopt,
                                           .name = "input_delivery_failed",
                                           .text = hasFailed() ? nothingSent : partlySent});
    }

    // A turn of which nobody knows whether it has begun is given up: the agent may have nothing to interrupt.
    Result<ProviderUpdate> tellInterrupt()
    {
        TRY(applySessionEvent(store_, session_.slot.target, {.cause = SessionCause::InterruptRequested},
                              now_.milliseconds));
        std::vector<std::string> cancelled;
        if (session_.runtime.protocol().awaitsCancellations)
            cancelled = TRY(cancelProviderRequests(store_, session_.slot.target, session_.runtime.protocol()));
        // The interrupt's own status record stays in front, because the phase below is set on the
        // first one. The cancelled requests follow it.
        std::vector<ProviderRecord> records{{.kind = ProviderRecordKind::Status, .name = interruptRecordName}};
        if (session_.runtime.hasUncertainPrompt)
            records.front().phase = TurnPhase::Interrupted;
        for (const std::string& request : cancelled)
            records.push_back({.kind = ProviderRecordKind::ApprovalCancelled,
                               .requestId = request,
                               .controlStatus = ControlStatus::Cancelled});
        ProviderUpdate update = TRY(tell("korvo-interrupt", records, {.interrupts = true}));
        // saved passes this on to the session once the commit has happened.
        update.hasRefusals |= !cancelled.empty();
        return update;
    }

    Result<ProviderUpdate> tellDecision(const DecidedRequest& request)
    {
        ProviderRecord record{.kind = ProviderRecordKind::Control,
                              .requestId = request.id,
                              .controlStatus = ControlStatus::Success,
                              .name = "permission_decision"};
        fillApprovalOutcome(record, decisionOf(TRY(readApprovalResolution(request.decision, arena_)),
                                               decisionBy(delivery_.op).outcome));
        return tell("korvo-decision", {&record, 1}, {.answers = request.id});
    }

    Result<ProviderUpdate> tell(std::string_view label, ProviderRecord record, TranslatedOutput output = {})
    {
        return tell(label, {&record, 1}, output);
    }

    Result<ProviderUpdate> tell(std::string_view label, std::span<ProviderRecord> records, TranslatedOutput output)
    {
        // Made of the label and the command alone, as in `korvo-input:` followed by the command's
        // id. Settling the same input again after a failed try therefore gives its records the
        // same event id.
        const std::string id = fmt::format("{}:{}", label, delivery_.command);
        for (ProviderRecord& record : records) {
            record.provider = session_.runtime.kind;
            record.sessionId = session_.runtime.conversation;
            record.eventId = id;
            record.at = now_.milliseconds;
        }
        output.bytes = id;
        output.records = records;
        ProviderUpdate update =
            TRY(enterProviderIngestion(services_.ingestion, session_.ingested(), output, now_, arena_));
        update.attentionChanged |= attentionChanged_;
        return update;
    }

    LiveServices& services_;
    Store& store_;
    LiveSession& session_;
    const InputDelivery& delivery_;
    const Moment& now_;
    const std::string run_;
    const std::string incarnation_;
    Arena arena_;
    bool attentionChanged_ = false;
};

// Settles the delivery that the session holds when this is made. Until saved is called the batch
// can still be undone, so write keeps its update here and leaves the session's state as it is.
class FinishedInput final : public BatchedCommand {
public:
    FinishedInput(LiveServices& services, LiveSession& session) : services_(services), session_(session)
    {
        // Stays set until refused clears it or saved removes the delivery.
        session.delivery->isBeingSettled = true;
    }

    Outcome write(const Moment& now) override
    {
        update_ = TRY(Settlement(services_, session_, *session_.delivery, now).write());
        return {};
    }

    WitnessedCommand witness() const override
    {
        // The id is a view into the delivery, which therefore has to stay in place until the
        // commit is decided.
        return {.id = session_.delivery->command, .target = session_.slot.target, .delivery = session_.deliveries};
    }

    void saved() override
    {
        // Taken out of the session first, so that everything called below finds it without an
        // input. The local keeps the delivery alive for the checks that follow.
        const auto settled = std::exchange(session_.delivery, nullptr);
        session_.prompt.cancel();
        session_.hasRefusals |= update_.hasRefusals;
        publishUpdate(services_, session_, std::move(update_));
        // An answer is due only for a change that got to the agent. One that failed was already
        // rejected in the store by undo.
        if (!settled->settingChange.empty() && settled->state == CommandState::Dispatched)
            session_.settingAnsweredBy = services_.loop.now() + inputPatience;
        if (settled->waitsForPrompt)
            session_.runtime.permission = settled->permission;
        if (settled->command == session_.startCommand)
            session_.firstPrompt.clear();
        if (settled->state == CommandState::Partial) // half a line stands before whatever comes next
            (void)stopAgent(session_, services_.loop.now());
        services_.commandSettled(settled->command);
        services_.wake(session_);
    }

    void refused(Error error) override
    {
        session_.delivery->isBeingSettled = false;
        // The session keeps its input, and this puts the next try 250 ms off: refused at 1000 ms,
        // it's due from 1250 ms.
        session_.delivery->settledFrom = services_.loop.now() + milliseconds(250);
        // Damage to one session must not keep its place for ever.
        session_.delivery->hasOnlyReceipt |= !isStoresFault(error);
        services_.wake(session_);
    }

private:
    LiveServices& services_;
    LiveSession& session_; // stays as long as it has a delivery
    ProviderUpdate update_;
};

} // namespace

// Works on a delivery rebuilt from the store, so the one that the session holds now, if any, isn't
// touched. An error before the commit leaves nothing published.
Outcome settleArrived(LiveServices& services, LiveSession& session, const InputDelivery& delivery)
{
    const Moment now = TRY(momentOf(services));
    auto change = TRY(Transaction::begin(services.store));
    // write leaves out the receipt of a start that already counts as settled. Its arrival is
    // proven now, so the receipt is set here whatever the command was.
    TRY(setCommandState(services.store, delivery.command, CommandState::Dispatched));
    ProviderUpdate update = TRY(Settlement(services, session, delivery, now).write());
    TRY(change.commit());
    publishUpdate(services, session, std::move(update));
    services.commandSettled(delivery.command);
    return {};
}

// The session must have a delivery, since the constructor marks it at once.
std::unique_ptr<BatchedCommand> settlementOf(LiveServices& services, LiveSession& session)
{
    return std::make_unique<FinishedInput>(services, session);
}

} // namespace korvo::host
