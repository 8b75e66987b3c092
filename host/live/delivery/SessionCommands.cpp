#include "host/live/delivery/SessionCommands.h"

#include "base/JsonWriter.h"
#include "base/Text.h"
#include "core/protocol/HostRequest.h"
#include "database/Store.h"
#include "host/live/LiveSessions.h"
#include "host/live/delivery/CommitInput.h"
#include "host/live/delivery/InputWriter.h"
#include "host/live/delivery/QueuedWork.h"
#include "host/live/input/AgentControl.h"
#include "host/live/input/ConfigureAgent.h"
#include "host/live/input/InputRecords.h"
#include "host/live/input/PrepareInput.h"
#include "host/live/output/StorageTrouble.h"
#include "host/request/Requester.h"
#include "host/session/Attention.h"
#include "host/session/QueuedTasks.h"
#include "host/session/SessionFamily.h"
#include "host/session/SessionTargets.h"
#include "host/session/SessionTransitions.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestQueued = 16'384;

constexpr Sql selectAttention = "SELECT kind,handled FROM attention WHERE id=? AND session=? AND incarnation=?";
constexpr Sql putAttentionAside =
    "/* overview */ UPDATE attention SET handled=1 WHERE id=? AND session=? AND incarnation=?";

bool isBlank(std::string_view text)
{
    return text.find_first_not_of(" \t\r\n") == std::string_view::npos;
}

bool hasFiles(const HostRequest& request)
{
    return request.assets && !request.assets->empty();
}

// A message of text alone can wait for the end of a turn. One that is to arrive now, or brings files, can't.
Result<bool> wantsQueue(const HostRequest& request, const LiveServices& services, const LiveSession& session)
{
    if (request.deliver == DeliveryTiming::AfterTurn)
        return true;
    if (!session.slot.agent || !session.runtime.isReady || hasFiles(request) || request.deliver == DeliveryTiming::Now)
        return false;
    return isTurnOpen(session) || TRY(hasTaskToSend(services, session));
}

Outcome checkQueuedText(const HostRequest& request)
{
    if (hasFiles(request))
        return Error::QueuedAssetsUnsupported;
    if (!request.data)
        return Error::InvalidInput;
    if (isBlank(*request.data) || request.data->size() > longestQueued || !isUtf8(*request.data))
        return Error::InputLimit;
    return {};
}

Outcome checkCanBePutAside(Store& store, std::int64_t id, std::string_view session, std::string_view incarnation)
{
    auto row = TRY(store.prepare(selectAttention, id, session, incarnation));
    if (!TRY(row.step()))
        return Error::UnknownAttention;
    const auto topic = valueNamed<AttentionTopic>(row.columnText(0));
    if (!topic)
        return Error::CorruptStorage;
    if (*topic == AttentionTopic::Question || *topic == AttentionTopic::Approval)
        return Error::AttentionNeedsDecision;
    return row.columnInteger(1) != 0 ? Error::AttentionAlreadyHandled : Outcome();
}

// The grant that lets one agent speak to another.
Result<GrantVerdict> decideAgentMessage(Call& call, Store& store, const EvaluateGrants& evaluate,
                                        const SessionId& receiver)
{
    const SessionId& sender = call.requester.agent->session;
    return decideSendGrant(store, evaluate,
                           {.sender = sender,
                            .id = *call.request.commandId,
                            .receiver = receiver,
                            .toPerson = !TRY(isInTreeOf(store, sender, receiver)),
                            .richContent = hasFiles(call.request),
                            .deferred = call.request.deliver.has_value()},
                           call.detail);
}

// What an agent says names its sender, and never passes for the person's words.
Result<std::string> agentMessageText(const NewCommand& command, std::string_view text)
{
    std::string message;
    json::Writer writer(message, {.limit = longestQueued, .tooLarge = Error::InputLimit});
    writer.beginObject()
        .member("messageId", command.id)
        .member("sender", command.grant->session)
        .member("receiver", command.session->session.text())
        .key("parts")
        .beginArray()
        .beginObject()
        .member("text", text)
        .endObject()
        .endArray()
        .endObject();
    TRY(writer.finish());
    return message;
}

// Its notices outlast a run, and each names its own.
Result<core::SessionTarget> findTarget(Call& call, Store& store, const HostId& host)
{
    const auto target = checkSessionTarget(call, store, host);
    if (target || target.error() != Error::WrongTarget || call.request.op != Method::AttentionHandled)
        return target;
    const auto earlier = call.request.target->target();
    return earlier ? Result<core::SessionTarget>(*earlier) : Error::InvalidTarget;
}

Outcome commit(Call& call, Transaction& change)
{
    const Outcome committed = change.commit();
    call.dispatched = committed || committed.error() == Error::StorageFlushFailed; // then nobody can know
    return committed;
}

ReservationKind reservationFor(Method op)
{
    switch (op) {
    case Method::SessionAnswer:
    case Method::SessionApprove:
    case Method::SessionDeny:
        return ReservationKind::Answer;
    case Method::SessionMessage:
        return ReservationKind::Message;
    default:
        return ReservationKind::Control;
    }
}

} // namespace

SessionCommands::SessionCommands(Services services)
    : services_(std::move(services)),
      replies_(live().loop, live().clock, services_.commands, services_.answers),
      messages_(services_.sessions,
               [this](std::string_view command, Error error) { replies_.refused(command, error, true); })
{
}

LiveServices& SessionCommands::live() const
{
    return services_.sessions.services();
}

InputServices SessionCommands::inputServices() const
{
    return {.store = live().store, .host = live().host, .stateFolder = services_.stateFolder};
}

Result<Answer> SessionCommands::serve(Call& call)
{
    CommandJournal::Begun begun = TRY(services_.commands.begin(call));
    const std::string_view id = begun.command.id;
    if (begun.receipt) {
        const auto known = TRY(findCommand(live().store, id, call.arena));
        return known && known->isPending() ? replies_.wait(call, id) : *begun.receipt;
    }
    if (const auto underWay = messages_.find(id)) {
        call.dispatched = true;
        return *underWay == begun.command.digest ? Result<Answer>(replies_.wait(call, id)) : Error::CommandConflict;
    }
    return run(call, begun.command);
}

Result<Answer> SessionCommands::run(Call& call, NewCommand& command)
{
    const core::SessionTarget target = TRY(findTarget(call, live().store, live().host));
    command.session = target;
    const EvaluateGrants evaluate = [this](const SessionId& acting, const GrantRequest& request) {
        return evaluateWithoutGrants(live().store, acting, request);
    };
    TRY(checkAgentControlGrant(call, live().store, evaluate, target));
    if (call.requester.agent && command.op == Method::SessionMessage)
        return messageFromAgent(call, command, TRY(decideAgentMessage(call, live().store, evaluate, target.session)));
    if (command.op == Method::SessionUnqueue)
        return withdraw(call, command);
    if (command.op == Method::AttentionHandled)
        return putAside(call, command);

    LiveSession* session = services_.sessions.find(target);
    if (!session)
        return Error::SessionEnded;
    switch (command.op) {
    case Method::SessionMessage:
        return TRY(wantsQueue(call.request, live(), *session)) ? enqueue(call, command, *session) : message(call, command, *session);
    case Method::SessionStop:
    case Method::SessionKill:
        return control(call, command, *session);
    case Method::SessionInput:
    case Method::SessionResize:
        return Error::TerminalProviderRequired; // agents that are spoken to in messages have no terminal
    default:
        return tell(call, command, *session);
    }
}

Result<Answer> SessionCommands::message(Call& call, const NewCommand& command, LiveSession& session)
{
    TRY(messages_.add(command, TRY(deliverPendingCommand(call, session, inputServices()))));
    return replies_.wait(call, command.id);
}

Result<Answer> SessionCommands::messageFromAgent(Call& call, NewCommand& command, const GrantVerdict& verdict)
{
    LiveSession* const session = services_.sessions.find(*command.session);
    if (!session)
        return Error::SessionEnded;
    const std::string sender = call.requester.agent->session.text();
    command.grant = GrantCover{sender, verdict.grant, verdict.rule};
    return enqueue(call, command, *session);
}

Result<Answer> SessionCommands::enqueue(Call& call, const NewCommand& command, LiveSession& session)
{
    if (messageOrigin(command.id) != MessageOrigin::Person)
        return Error::InvalidRequest; // the host's own tasks have such names
    if (!session.slot.agent)
        return Error::QueuedDeliveryUnsupported;
    TRY(checkQueuedText(call.request));
    std::string text(*call.request.data);
    if (command.grant) {
        if (!TRY(readSessionParent(live().store, session.slot.target.session)))
            return Error::GrantRefused; // only a person speaks to what a person has started
        text = TRY(agentMessageText(command, text));
    }
    TRY(session.runtime.protocol().checkPrompt(text)); // when its turn comes, nobody would hear of a refusal
    auto change = TRY(Transaction::begin(live().store));
    TRY(enqueueTask(live().store, command, text, false));
    TRY(commit(call, change));
    session.slot.agent->queuedWork = true;
    services_.sessions.wake(session);
    live().sessionChanged(session.slot.target);
    return carriedOut(call, command.id);
}

Result<Answer> SessionCommands::withdraw(Call& call, const NewCommand& command)
{
    const OptionalText request = call.request.queued ? call.request.queued : call.request.data;
    if (!request || !isSafeName(*request))
        return Error::InvalidRequest;
    const auto tasks = TRY(readQueuedTasks(live().store, *command.session));
    const auto task = std::ranges::find_if(tasks, [&](const QueuedTask& one) {
        return one.request == *request || (!call.requester.agent && one.command == *request); // as sessions list it
    });
    if (task == tasks.end())
        return Error::QueuedTaskNotFound;
    const Answer answer = TRY(carryOut(call, command, [&](Store& store) -> Outcome {
        const bool isWithdrawn = TRY(settleQueuedTask(store, *command.session, task->command)) == 1;
        return isWithdrawn ? Outcome() : Error::QueuedTaskNotFound;
    }));
    live().commandSettled(task->command);
    live().sessionChanged(*command.session);
    return answer;
}

// What the agent waits for has to be decided instead.
Result<Answer> SessionCommands::putAside(Call& call, const NewCommand& command)
{
    const auto& id = call.request.attentionId;
    if (!id || *id == 0 || *id > std::uint64_t{INT64_MAX})
        return Error::InvalidRequest;
    const Answer answer = TRY(carryOut(call, command, [&](Store& store) -> Outcome {
        const auto row = static_cast<std::int64_t>(*id);
        const std::string session = command.session->session.text();
        const std::string incarnation = command.session->incarnation.text();
        TRY(checkCanBePutAside(store, row, session, incarnation));
        AttentionClearing clearing{.resolution = AttentionResolution::Dismissed};
        if (call.requester.device)
            clearing.device = call.requester.device->key;
        TRY(clearAttentionWithContext(store, clearing, putAttentionAside, row, session, incarnation));
        return {};
    }));
    live().attentionChanged(*command.session);
    return answer;
}

Result<Answer> SessionCommands::tell(Call& call, const NewCommand& command, LiveSession& session)
{
    const auto& change = call.request.configuration;
    if (command.op == Method::SessionConfigure && change && change->acknowledge)
        return takeNote(call, command, session);
    InputDelivery delivery = TRY(deliverPendingCommand(call, session, inputServices()));
    if (delivery.cancelsWaitingInput)
        return interruptWaiting(call, command, session);

    NewInput input{.kind = reservationFor(command.op)};
    input.record = [&command, &session](Store& store) { return recordInput(store, command, *session.delivery); };
    input.delivery = std::move(delivery);
    const Outcome committed = commitInput(live(), session, std::move(input), call.now);
    call.dispatched = session.delivery != nullptr;
    services_.sessions.wake(session); // also to find out about a commit that is in doubt
    TRY(committed);
    return replies_.wait(call, command.id);
}

// Nothing is said to the agent: it hasn't heard yet what was to be interrupted.
Result<Answer> SessionCommands::interruptWaiting(Call& call, const NewCommand& command, LiveSession& session)
{
    if (!canTakeBackInput(session))
        return Error::InputBusy;
    const Answer answer = TRY(carryOut(call, command, [](Store&) { return Outcome(); }));
    takeBackInput(session);
    services_.sessions.wake(session);
    return answer;
}

Result<Answer> SessionCommands::takeNote(Call& call, const NewCommand& command, LiveSession& session)
{
    const Answer answer =
        TRY(carryOut(call, command, [&](Store& store) { return acknowledgeConfiguration(call, session, store); }));
    services_.sessions.wake(session); // what waited in its queue can go
    return answer;
}

Result<Answer> SessionCommands::control(Call& call, const NewCommand& command, LiveSession& session)
{
    if (command.op == Method::SessionStop && session.slot.stopRequested) {
        call.detail.method = methodName(Method::SessionKill); // is all that may help now
        return Error::SessionStopping;
    }
    LiveServices& services = live();
    const ProcessControl control = command.op == Method::SessionKill ? ProcessControl::Kill : ProcessControl::Stop;
    if (const Outcome stored = storeControl(call, command); !stored) {
        // The agent may be what fills the disk. Whoever asked still hears that nothing could be stored.
        if (isStorageTrouble(stored.error()) && controlSessionProcess(session, control))
            call.dispatched = true;
        services_.sessions.wake(session);
        return stored.error();
    }
    session.controls.push_back(
        {.command = std::string(command.id), .control = control, .after = services.durability.current()});
    services.sessionChanged(*command.session);
    services_.sessions.wake(session);
    return replies_.wait(call, command.id);
}

Outcome SessionCommands::storeControl(Call& call, const NewCommand& command)
{
    Store& store = live().store;
    auto change = TRY(Transaction::begin(store));
    TRY(insertCommand(store, command));
    TRY(applySessionEvent(store, *command.session, {.cause = SessionCause::StopRequested}, call.now.milliseconds));
    return commit(call, change);
}

// For commands whose whole effect lies in the store.
Result<Answer> SessionCommands::carryOut(Call& call, const NewCommand& command, const CommandJournal::Effect& effect)
{
    Store& store = live().store;
    auto change = TRY(Transaction::begin(store));
    TRY(insertCommand(store, command));
    TRY(effect(store));
    TRY(setCommandState(store, command.id, CommandState::Dispatched));
    TRY(commit(call, change));
    return carriedOut(call, command.id);
}

Result<Answer> SessionCommands::carriedOut(const Call& call, std::string_view command)
{
    const auto receipt = TRY(services_.commands.receipt(call, command));
    return receipt ? Result<Answer>(*receipt) : Error::CorruptStorage;
}

} // namespace korvo::host
