/*
 * Keeps the input that waits for a run of a session as rows of `queued_tasks`, and moves them
 * between queued, held, sending and cancelled. Enqueuing checks the room among the waiting tasks,
 * then writes the request's command, the task's own and the row. Withdrawing, holding and sending
 * share one UPDATE, and the number of rows it changed tells whether a task still waited. Functions
 * that assert a transaction rely on their caller's; settling and holding begin one themselves.
 */
#include "host/session/QueuedTasks.h"

#include "base/Hash.h"
#include "core/protocol/QueuedCommand.h"
#include "database/Store.h"
#include "host/session/SessionSlot.h"

#include <cassert>

namespace korvo::host {
namespace {

// With the four origins of `MessageOrigin` this makes the 16 of `mostWaiting`, and `selectWaiting`
// reads up to 17 rows. A new origin or another limit has to change all of them together.
constexpr std::size_t mostOfAKind = 4;
constexpr std::size_t mostWaiting = 16;

// The sender is named in the text itself, which proves nothing: only a grant that let this very task through does.
constexpr Sql selectWaiting =
    "SELECT q.command,q.request,q.text,q.state,COALESCE((SELECT d.session FROM grant_decisions d WHERE d.session=CASE "
    "WHEN json_valid(q.text) THEN json_extract(q.text,'$.sender') END AND d.request=q.command AND "
    "d.outcome='delivered' LIMIT 1),'') FROM queued_tasks q JOIN commands c ON c.id=q.command WHERE q.session=? AND "
    "q.incarnation=? AND q.state IN ('queued','held') AND c.state='pending' ORDER BY q.rowid LIMIT 17";
constexpr Sql insertTask =
    "INSERT INTO queued_tasks(command,request,session,incarnation,text,state,created_at) VALUES(?,?,?,?,?,?,"
    "unixepoch())";
// 'a2a-in-*' matches the messages of contacts too, so these are excluded by the second pattern: a
// held one of theirs doesn't hold up other agents.
constexpr Sql selectHeldDelivery =
    "SELECT 1 FROM queued_tasks WHERE session=? AND incarnation=? AND state='held' AND request GLOB 'a2a-in-*' AND "
    "request NOT GLOB 'a2a-in-c-*' LIMIT 1";

// Fails the commands, not the tasks: the rows go with their commands. One that is being sent is
// left alone.
constexpr Sql failContactCommands =
    "UPDATE commands SET state='failed' WHERE state='pending' AND id IN (SELECT command FROM queued_tasks WHERE "
    "request GLOB 'a2a-in-c-*' AND state IN ('queued','held') AND session=? AND incarnation=?)";

// Every move of waiting tasks: ?1 the new state, ?2 and ?3 the run, ?4 one task's command or none for all, ?5 and ?6
// the states that they may leave, ?7 the run that takes them over, if any.
constexpr Sql moveTasks =
    "/* overview */ UPDATE queued_tasks SET state=CASE WHEN ?7<>'' AND request GLOB 'a2a-in-*' THEN 'queued' ELSE ?1 "
    "END,incarnation=COALESCE(NULLIF(?7,''),incarnation) WHERE session=?2 AND incarnation=?3 AND (?4='' OR "
    "command=?4) AND state IN (?5,?6) AND (?1<>'held' OR request NOT GLOB 'a2a-in-c-*')";

// The store's schema notes them when it is opened.
constexpr Sql releaseHeldByRestart =
    "/* overview */ UPDATE queued_tasks SET state='queued' WHERE session=? AND incarnation=? AND state='held' AND request "
    "NOT GLOB 'a2a-in-*' AND request NOT GLOB 'note-*' AND EXISTS(SELECT 1 FROM meta WHERE "
    "key='held-by-restart/v1/'||command)";

// Gives the number of tasks moved. Where only one state may be left, `from` and `orFrom` are the
// same. An empty `newIncarnation` becomes NULL in the statement, which then keeps the task's own.
Result<std::int64_t> move(Store& store, const core::SessionTarget& target, std::string_view to,
                          std::string_view command, std::string_view from, std::string_view orFrom,
                          std::string_view newIncarnation = "")
{
    return store.execute(moveTasks, to, target.session.text(), target.incarnation.text(), command, from, orFrom,
                         newIncarnation);
}

// `waiting` is the queue before the new task: with three alike the fourth still gets in, with four
// the next is refused. In a full queue a repeated text is therefore `QueueFull`, not
// `QueuedTaskDuplicate`.
Outcome checkRoom(const std::vector<QueuedTask>& waiting, std::string_view request, std::string_view text)
{
    const MessageOrigin origin = messageOrigin(request);
    const auto isAlike = [&](const QueuedTask& task) { return messageOrigin(task.request) == origin; };
    if (std::ranges::count_if(waiting, isAlike) >= static_cast<std::ptrdiff_t>(mostOfAKind))
        return Error::QueueFull;
    const auto repeats = [&](const QueuedTask& task) { return isAlike(task) && task.text == text; };
    if (origin != MessageOrigin::Agent && std::ranges::any_of(waiting, repeats))
        return Error::QueuedTaskDuplicate;
    return {};
}

// Cancels the task if it still waits, and fails its command, whereupon the store deletes it. One that is being sent is
// settled by whoever sends it.
Result<bool> withdraw(Store& store, const core::SessionTarget& target, std::string_view command)
{
    // No row changes when the task is being sent, is gone or belongs to another run, and then its
    // command must not be failed here. The move comes first, because failing the command removes
    // the row that it looks for.
    if (TRY(move(store, target, "cancelled", command, "queued", "held")) != 1)
        return false;
    TRY(setCommandState(store, command, CommandState::Failed));
    return true;
}

// The dash at the end closes the task's name: "a2a-in-t1-" doesn't match a delivery of task "t10".
std::string deliveryPrefix(std::string_view task)
{
    return fmt::format("a2a-in-{}-", task);
}

// The receiver is part of it, so one message sent to two sessions gets two ids. Without the zero,
// message "m1" with text "2x" and message "m12" with text "x" would be the same.
CommandDigest deliveryDigest(const SessionId& receiver, const AgentMessage& message)
{
    constexpr std::string_view zero("\0", 1); // keeps the message's id and the text apart
    return digest<Sha256>(receiver.text(), message.message, zero, message.text);
}

bool takesQueuedInput(ProviderKind provider)
{
    return provider != ProviderKind::Terminal && provider != ProviderKind::Grok;
}

} // namespace

std::string queuedTaskId(std::string_view request)
{
    return protocol::queuedCommand(request);
}

Result<std::vector<QueuedTask>> readQueuedTasks(Store& store, const core::SessionTarget& target)
{
    const std::string session = target.session.text();
    const std::string incarnation = target.incarnation.text();
    std::vector<QueuedTask> tasks;
    auto rows = TRY(store.prepare(selectWaiting, session, incarnation));
    while (TRY(rows.step())) {
        // The statement reads one row more than may wait, so a 17th shows as corruption instead of
        // being cut off unnoticed.
        if (tasks.size() == mostWaiting)
            return Error::CorruptStorage;
        tasks.push_back({.command = std::string(rows.columnText(0)),
                         .request = std::string(rows.columnText(1)),
                         .text = std::string(rows.columnText(2)),
                         .sender = std::string(rows.columnText(4)),
                         .held = rows.columnText(3) == "held"});
    }
    return tasks;
}

Outcome enqueueTask(Store& store, const NewCommand& request, std::string_view text, bool hold)
{
    assert(store.inTransaction() && request.session);
    const core::SessionTarget& target = *request.session;
    // Checked before anything is written, so that a refused request leaves no command behind.
    TRY(checkRoom(TRY(readQueuedTasks(store, target)), request.id, text));

    TRY(insertCommand(store, request));
    const std::string command = queuedTaskId(request.id);
    // The second command stays pending while the task waits; `selectWaiting` joins on that. It
    // carries the grant as well, because the sender is looked up under this id, not the request's.
    TRY(insertCommand(store, {.id = command,
                              .op = Method::SessionMessage,
                              .digest = request.digest,
                              .correlation = request.correlation,
                              .session = target,
                              .grant = request.grant}));
    TRY(store.execute(insertTask, command, request.id, target.session.text(), target.incarnation.text(), text,
                      hold ? "held" : "queued"));
    return setCommandState(store, request.id, CommandState::Dispatched);
}

Result<std::size_t> withdrawQueuedTasks(Store& store, const core::SessionTarget& target, std::string_view prefix)
{
    assert(store.inTransaction());
    std::size_t withdrawn = 0;
    // The whole list is read before the first withdrawal, so rows can disappear while the loop
    // runs.
    for (const QueuedTask& task : TRY(readQueuedTasks(store, target)))
        if (task.request.starts_with(prefix) && TRY(withdraw(store, target, task.command)))
            ++withdrawn;
    return withdrawn;
}

Result<std::size_t> settleQueuedTask(Store& store, const core::SessionTarget& target, std::string_view command)
{
    auto change = TRY(Transaction::begin(store));
    // For a single task the bool becomes 0 or 1.
    const std::size_t settled = command.empty() ? TRY(withdrawQueuedTasks(store, target))
                                                : std::size_t{TRY(withdraw(store, target, command))};
    TRY(change.commit());
    return settled;
}

Result<bool> markTaskSending(Store& store, const core::SessionTarget& target, std::string_view command)
{
    assert(store.inTransaction() && !command.empty());
    // Only a queued task may be sent; a held one gives false, like one that is gone, until it is
    // released.
    return TRY(move(store, target, "sending", command, "queued", "queued")) == 1;
}

Outcome holdQueuedTasks(Store& store, const core::SessionTarget& target, std::optional<core::IncarnationId> newRun)
{
    auto change = TRY(Transaction::begin(store));
    // Has to come before the move: that one skips contacts' messages when it holds, and they would
    // stay queued for the old run.
    TRY(failContactDeliveries(store, target));
    // Held tasks are moved too, so that earlier ones follow into the new run. With a new run, a
    // person's "a" ends up held and "a2a-in-1" queued, both under the new incarnation; without
    // one, both are held where they are.
    TRY(move(store, target, "held", "", "queued", "held", newRun ? newRun->text() : ""));
    return change.commit();
}

Outcome failContactDeliveries(Store& store, const core::SessionTarget& target)
{
    TRY(store.execute(failContactCommands, target.session.text(), target.incarnation.text()));
    return {};
}

Outcome releaseTasksHeldByRestart(Store& store, const core::SessionTarget& target)
{
    // A task qualifies only if `meta` has a key for its command. Agents' messages and the host's
    // notes stay held even then.
    TRY(store.execute(releaseHeldByRestart, target.session.text(), target.incarnation.text()));
    return {};
}

std::string agentDeliveryId(const SessionId& receiver, const AgentMessage& message)
{
    // Ten bytes of the digest make 20 hex digits after the prefix; the command itself keeps the
    // full digest.
    return deliveryPrefix(message.task) + hexText(Bytes(deliveryDigest(receiver, message)).first(10));
}

Result<bool> shouldHoldAgentDelivery(Store& store, const core::SessionTarget& receiver, const SessionSlot* running)
{
    // Decided before the provider is looked at, so a receiver that doesn't run never gives
    // `QueuedDeliveryUnsupported`.
    if (!running)
        return true;
    if (!running->agent || !takesQueuedInput(running->provider))
        return Error::QueuedDeliveryUnsupported;
    const TurnPhase phase = running->agent->tracker.phase;
    // After such a turn nothing is sent on its own. In any other phase the answer depends on
    // whether an agent's message is already held; a person's held task doesn't count.
    if (phase == TurnPhase::Failed || phase == TurnPhase::Interrupted)
        return true;
    const std::string session = receiver.session.text();
    const std::string incarnation = receiver.incarnation.text();
    auto held = TRY(store.prepare(selectHeldDelivery, session, incarnation));
    return held.step();
}

Outcome enqueueAgentDelivery(Store& store, const core::SessionTarget& receiver, SessionSlot* running,
                             const AgentMessage& message, bool hold, const Correlation& correlation)
{
    const std::string id = agentDeliveryId(receiver.session, message);
    const NewCommand delivery{.id = id,
                              .op = Method::SessionMessage,
                              .digest = deliveryDigest(receiver.session, message),
                              .correlation = correlation,
                              .session = receiver};
    TRY(enqueueTask(store, delivery, message.text, hold));
    // Set only once the task is stored, and for a held one as well.
    if (running && running->agent)
        running->agent->queuedWork = true;
    return {};
}

Result<bool> withdrawTaskDeliveries(Store& store, const core::SessionTarget& receiver, std::string_view task)
{
    return TRY(withdrawQueuedTasks(store, receiver, deliveryPrefix(task))) > 0;
}

} // namespace korvo::host
