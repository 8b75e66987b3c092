/*
 * Picks the next input for an agent that is free and commits it as the session's delivery; the
 * writing comes later. The first prompt goes before the queue. An error of the moment is returned
 * and leaves the work where it was, while one that would come again each time settles the work as
 * failed, so that it doesn't block what follows. `AgentState::queuedWork` saves reading the queue
 * from the store when nothing in it could be sent.
 */
#include "host/live/delivery/QueuedWork.h"

#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/live/SessionControl.h"
#include "host/live/delivery/CommitInput.h"
#include "host/live/input/MessageFiles.h"
#include "host/live/input/PrepareInput.h"
#include "host/session/QueuedTasks.h"
#include "host/session/SendCheck.h"

namespace korvo::host {
namespace {

// A delivery or an open turn means that the agent is busy; the other conditions mean that it isn't
// ready, is going away, or is being held back.
bool isFree(const LiveSession& session)
{
    const SessionSlot& slot = session.slot;
    return slot.agent && session.runtime.isReady && !session.delivery && !session.runtime.isStopping && !session.exit &&
           !slot.stopRequested && !slot.killRequested && !slot.budget.inForce && !session.runtime.hasUncertainInput &&
           !isTurnOpen(session);
}

// What would fail again and again, as it lies in the text or in who sent it.
bool canNeverBeSent(Error error)
{
    using enum Error;
    return error == InputLimit || error == InvalidPrompt || error == InvalidIdentifier || error == ResponseTooLarge ||
           error == GrantRefused || error == GrantInputRequired;
}

Outcome sendFirstPrompt(LiveServices& services, LiveSession& session, const Moment& now)
{
    const Method op = session.opening.resumes ? Method::SessionResume : Method::SessionStart;
    auto delivery = prepareHostedPrompt({.command = session.startCommand, .op = op, .text = session.firstPrompt}, session,
                                        now);
    // The session is left as it was, and a later call tries again.
    if (!delivery && !canNeverBeSent(delivery.error()))
        return delivery.error();
    if (!delivery) { // settled like any other message that an agent couldn't get
        // An `after` of 0 is still a value, so this isn't taken for a delivery whose commit is in
        // doubt. It begins as failed, and no byte of it is ever written.
        session.delivery = std::make_unique<InputDelivery>(InputDelivery{
            .command = session.startCommand, .op = op, .after = 0, .state = CommandState::Failed});
        return {};
    }
    const auto keepText = [&](Store& store) { // the command itself was stored by the start
        return attachMessageAssets(store, session.slot.target, session.startCommand, session.firstPrompt, {});
    };
    const Outcome sent =
        commitInput(services, session, {std::move(*delivery), ReservationKind::Message, keepText}, now);
    // Only corrupt storage ends the start. Any other error goes back to the caller with the
    // session unchanged by this function.
    if (sent || sent.error() != Error::CorruptStorage)
        return sent;
    session.startError = sent.error(); // it stays so: whoever waits for the start has to hear of it
    return stopAgent(session, now.monotonic);
}

// In their order, whatever still runs in the background. After a turn that came to no good end only agents of others are
// heard.
const QueuedTask* chooseTask(const std::vector<QueuedTask>& tasks, TurnPhase phase)
{
    const bool endedBadly = phase == TurnPhase::Failed || phase == TurnPhase::Interrupted;
    const auto chosen = std::ranges::find_if(tasks, [=](const QueuedTask& task) {
        return !task.held && (!endedBadly || messageOrigin(task.request) == MessageOrigin::Contact);
    });
    return chosen == tasks.end() ? nullptr : &*chosen;
}

Result<InputDelivery> prepareTask(const LiveServices& services, const LiveSession& session, const QueuedTask& task,
                                  const Moment& now)
{
    const MessageOrigin origin = messageOrigin(task.request);
    // Only a person's task without a sender counts as that person's own words; everything else is
    // marked as composed.
    const bool isPersons = origin == MessageOrigin::Person && task.sender.empty();
    InputDelivery delivery = TRY(
        prepareHostedPrompt({.command = task.command, .text = task.text, .composed = !isPersons}, session, now));
    // What comes from a contact is handed over as data, so the line that was prepared above as a
    // prompt is replaced.
    if (origin == MessageOrigin::Contact)
        delivery.line = TRY(session.runtime.protocol().dataPrompt(
            session.runtime.address(), {.command = task.command, .text = task.text, .composed = true},
            services.random));
    delivery.composed = !isPersons;
    return delivery;
}

Outcome sendTask(LiveServices& services, LiveSession& session, const QueuedTask& task, const Moment& now)
{
    const core::SessionTarget& target = session.slot.target;
    const EvaluateGrants evaluate = [&](const SessionId& acting, const GrantRequest& request) {
        return evaluateWithoutGrants(services.store, acting, request);
    };
    ErrorDetail detail;
    // Checked now and not just when it was queued, as what the sender may do can have changed in
    // the meantime.
    const Outcome allowed = checkQueuedTask(services.store, evaluate, target, task, detail);
    auto delivery = allowed ? prepareTask(services, session, task, now) : allowed.error();
    if (!delivery) {
        if (!canNeverBeSent(delivery.error()))
            return delivery.error();
        // The queue is settled in the store before anybody hears of it. `queuedWork` stays set, so
        // a later call goes on to the next task.
        TRY(settleQueuedTask(services.store, target, task.command));
        services.commandSettled(task.command);
        return {};
    }
    // Goes along with the input to `commitInput`. If there was no such task left to mark, it fails
    // with `QueuedTaskNotFound`.
    const auto markSending = [&](Store& store) -> Outcome {
        return TRY(markTaskSending(store, target, task.command)) ? Outcome() : Error::QueuedTaskNotFound;
    };
    return commitInput(services, session, {std::move(*delivery), ReservationKind::QueuedTask, markSending}, now);
}

} // namespace

Outcome dispatchQueuedWork(LiveServices& services, LiveSession& session)
{
    if (!isFree(session))
        return {};
    if (!session.firstPrompt.empty())
        return sendFirstPrompt(services, session, TRY(momentOf(services)));
    // `isFree` has made sure that there is an agent.
    AgentState& agent = *session.slot.agent;
    if (!agent.queuedWork || TRY(isBeingConfigured(session, services.store)))
        return {};

    const auto tasks = TRY(readQueuedTasks(services.store, session.slot.target));
    if (const QueuedTask* next = chooseTask(tasks, agent.tracker.phase))
        return sendTask(services, session, *next, TRY(momentOf(services)));
    // Tasks that aren't held keep the flag set even if none could be chosen: a person's task after
    // a failed turn waits for the phase to change. With an empty queue, or only held tasks, the
    // flag goes off and the queue isn't read again until it is set anew.
    agent.queuedWork = std::ranges::any_of(tasks, [](const QueuedTask& task) { return !task.held; });
    return {};
}

Result<bool> hasTaskToSend(const LiveServices& services, const LiveSession& session)
{
    // Whether the agent is free just now isn't asked, in contrast to `dispatchQueuedWork`. A task
    // counts even while a turn is open.
    const auto& agent = session.slot.agent;
    if (!agent || !agent->queuedWork || session.runtime.hasUncertainInput)
        return false;
    return chooseTask(TRY(readQueuedTasks(services.store, session.slot.target)), agent->tracker.phase) != nullptr;
}

} // namespace korvo::host
