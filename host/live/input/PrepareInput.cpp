/*
 * Turns a call, or a prompt from the host itself, into an `InputDelivery`: the line for the agent
 * and what must be recorded with it. `deliverPendingCommand` first checks that the agent listens
 * and is sound, then whether a grant holds the input back, and only then has the line built for
 * the operation. Much of this relies on that order, since later steps read the slot's agent and
 * the requested mode without checking them again. Sending happens elsewhere.
 */
#include "host/live/input/PrepareInput.h"

#include "base/Text.h"
#include "core/protocol/HostRequest.h"
#include "host/live/LiveSession.h"
#include "host/live/input/ConfigureAgent.h"
#include "host/live/input/MessageFiles.h"
#include "host/live/input/PermissionSwitch.h"
#include "host/live/input/RequestAnswer.h"
#include "host/provider/acp/AgentState.h"
#include "host/provider/acp/Content.h"
#include "host/provider/acp/SettingChanges.h"
#include "host/request/Requester.h"

namespace korvo::host {
namespace {

bool isAnswer(Method op)
{
    return op == Method::SessionAnswer || op == Method::SessionApprove || op == Method::SessionDeny;
}

bool isStopping(const LiveSession& session)
{
    const SessionSlot& slot = session.slot;
    return slot.stopRequested || slot.killRequested || slot.ended || session.runtime.isStopping || session.exit;
}

// The first check guards the others: `checkAgentIsSound` and `isTurnOpen` read through
// `slot.agent` without asking whether it is there.
Outcome checkAgentListens(const LiveSession& session, Method op)
{
    if (!session.slot.agent)
        return Error::StructuredProviderRequired;
    if (!session.runtime.protocol().isServed)
        return Error::ProviderNotInThisBuild;
    // An interrupt still gets through to a session that is stopping, but like all else it needs an
    // agent that is ready.
    if (isStopping(session) && op != Method::SessionInterrupt)
        return Error::SessionStopping;
    if (session.isStarting() || !session.runtime.isReady)
        return Error::ProviderInitializing;
    return {};
}

// An agent that may have missed its prompt can be told anew, and an interrupt does no harm.
Outcome checkAgentIsSound(const LiveSession& session, Method op)
{
    const bool mayRepeat =
        op == Method::SessionInterrupt || (op == Method::SessionMessage && session.runtime.hasUncertainPrompt);
    if (session.runtime.hasUncertainInput && !mayRepeat)
        return Error::ProviderInputUncertain;
    // No exception here: a failed agent isn't even interrupted.
    if (session.slot.agent->failure || session.failure)
        return Error::ProviderFailed;
    return {};
}

// Its prompt will hold the files themselves.
Outcome checkAgentTakes(const LiveSession& session, std::span<const AttachedFile> files, Store& store)
{
    Arena arena;
    const auto state = TRY(acp::readAgentState(store, session.slot.target, arena));
    if (!state || !state->capabilities)
        return Error::ProviderInitializing;
    // Only a refusal matters; the class of the file is not kept.
    for (const AttachedFile& file : files)
        TRY(acp::classifyMime(*state->capabilities, file.mime));
    return {};
}

Outcome prepareMessage(Call& call, const LiveSession& session, const InputServices& services, InputDelivery& delivery)
{
    // A prompt would run under settings that nobody is sure of, so it waits until the barrier is
    // gone.
    if (TRY(isBeingConfigured(session, services.store)))
        return Error::ACPConfigurationUncertain;
    if (isTurnOpen(session))
        return Error::InputBusy;
    // Keeps the person's own words. The list of files is added only to the text in the line, as
    // the files are recorded separately.
    delivery.text = call.request.data.value_or("");
    if (!isUtf8(delivery.text))
        return Error::InvalidPrompt;
    if (call.request.assets && !call.request.assets->empty()) {
        if (!call.request.target)
            return Error::InvalidTarget;
        delivery.files = TRY(findMessageFiles(services.store, services.host, *call.request.target, *call.request.assets,
                                              services.stateFolder));
    }
    // Stands after the files, since a message may consist of files alone.
    if (delivery.text.empty() && delivery.files.empty())
        return Error::EmptyInput;

    delivery.beginsTurn = true;
    // For such an agent the delivery goes back with its files and an empty line, so the length
    // check on the line finds nothing to refuse yet.
    if (!session.runtime.protocol().readsFilesItself && !delivery.files.empty())
        return checkAgentTakes(session, delivery.files, services.store); // the line is built elsewhere
    const std::string text = composePromptWithAttachments(delivery.text, delivery.files);
    delivery.line = TRY(session.runtime.protocol().prompt(session.runtime.address(),
                                                          {.command = delivery.command, .text = text}));
    return {};
}

// Relies on `checkPermissionSwitch` having refused a call without a mode.
Outcome prepareSwitch(const Call& call, const LiveSession& session, InputDelivery& delivery)
{
    delivery.permission = *call.request.mode;
    delivery.line = TRY(session.runtime.protocol().changePermission(session.runtime.address(), delivery.command,
                                                                    delivery.permission));
    // An empty line means that the agent can't be told now. `recordInput` then notes the mode for
    // the next turn.
    delivery.waitsForPrompt = delivery.line.empty();
    return {};
}

Outcome prepareLine(Call& call, const LiveSession& session, const InputServices& services, InputDelivery& delivery)
{
    switch (delivery.op) {
    case Method::SessionMessage:
        return prepareMessage(call, session, services, delivery);
    case Method::SessionAnswer:
    case Method::SessionApprove:
    case Method::SessionDeny:
        return answerAgentRequest(call, session, services.store, delivery);
    case Method::SessionInterrupt:
        delivery.line = TRY(session.runtime.protocol().interrupt(session.runtime.address(), delivery.command));
        return {};
    case Method::SessionPermission:
        return prepareSwitch(call, session, delivery);
    case Method::SessionConfigure:
        return configureAgent(call, session, services.store, delivery);
    default:
        return Error::InvalidRequest;
    }
}

Outcome checkLength(const InputDelivery& delivery, ErrorDetail& detail)
{
    // A line of exactly `longestInput` bytes still passes. For a longer one the detail is emptied
    // first, so that it holds nothing but the limit and the size.
    if (delivery.line.size() <= longestInput)
        return {};
    detail = {};
    detail.limit = longestInput;
    detail.size = delivery.line.size();
    return Error::InputLimit;
}

} // namespace

// Needs a session with an agent. An uncertain turn doesn't count as open, or a prompt that may
// have been missed could not be sent again.
bool isTurnOpen(const LiveSession& session)
{
    const TurnPhase phase = session.slot.agent->tracker.phase;
    return !hasEnded(phase) && phase != TurnPhase::Uncertain;
}

Result<bool> isBeingConfigured(const LiveSession& session, Store& store)
{
    // The store is asked only for agents that offer settings; for others the answer is false
    // without reading.
    return session.runtime.protocol().offersSettings &&
           TRY(acp::readBarrier(store, session.slot.target.incarnation)).has_value();
}

Result<InputDelivery> deliverPendingCommand(Call& call, const LiveSession& session, const InputServices& services)
{
    const HostRequest& request = call.request;
    if (!request.commandId)
        return Error::MissingCommandID;
    if (request.vetoOnly.value_or(false))
        return Error::NoVetoWindow; // no step waits for a veto yet

    TRY(checkAgentListens(session, request.op));
    // Asked before the soundness of the agent, so that a request already closed is reported as
    // such even while other input is uncertain.
    if (isAnswer(request.op))
        TRY(checkStillOpen(call, session, services.store));
    TRY(checkAgentIsSound(session, request.op));
    if (request.op == Method::SessionPermission)
        TRY(checkPermissionSwitch(call, session, services.store));
    // Grants hold back what sets the agent to work. Denying, interrupting and changing modes or
    // settings pass even with a used-up budget.
    if (request.op == Method::SessionMessage || request.op == Method::SessionAnswer ||
        request.op == Method::SessionApprove)
        TRY(recordGrantDecision(services.store, services.askBudget, session.slot.target.session, *request.commandId,
                                call.detail));

    // The deadline runs on the monotonic clock, so setting the system's time doesn't move it.
    InputDelivery delivery{.command = std::string(*request.commandId),
                           .op = request.op,
                           .deliverBy = call.now.monotonic + inputPatience};
    if (call.requester.device)
        delivery.device = call.requester.device->key;
    // A session has one delivery at a time. Only an interrupt gets past a waiting one: it comes
    // back without a line, marked to cancel that input.
    if (session.delivery) {
        if (request.op != Method::SessionInterrupt)
            return Error::InputBusy;
        delivery.cancelsWaitingInput = true;
        return delivery;
    }
    TRY(prepareLine(call, session, services, delivery));
    TRY(checkLength(delivery, call.detail));
    return delivery;
}

// The way for prompts that come without a call. There is no `ErrorDetail` to fill, so a line that
// is too long gives only `InputLimit`, without the sizes.
Result<InputDelivery> prepareHostedPrompt(const HostedPrompt& prompt, const LiveSession& session, Moment now)
{
    TRY(checkAgentListens(session, prompt.op));
    TRY(checkAgentIsSound(session, prompt.op));
    if (session.delivery || isTurnOpen(session))
        return Error::InputBusy;
    // The delivery gets its own copies of the command and the text, so it doesn't depend on how
    // long `prompt` lives.
    InputDelivery delivery{.command = std::string(prompt.command),
                           .op = prompt.op,
                           .beginsTurn = true,
                           .text = std::string(prompt.text),
                           .composed = prompt.composed,
                           .deliverBy = now.monotonic + inputPatience};
    delivery.line = TRY(session.runtime.protocol().prompt(
        session.runtime.address(), {.command = prompt.command, .text = prompt.text, .composed = prompt.composed}));
    if (delivery.line.size() > longestInput)
        return Error::InputLimit;
    return delivery;
}

} // namespace korvo::host
