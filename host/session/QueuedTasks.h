#pragma once

#include "host/request/Command.h"
#include "host/session/RecordIds.h"

#include "core/SessionTarget.h"

#include <string>
#include <vector>

namespace korvo {
class Store;
}

// Input that waits until the agent can take it. Each task stands for a command of its own, which stays pending as long
// as the task exists: settling the command deletes the task.
namespace korvo::host {

struct SessionSlot;

struct QueuedTask {
    std::string command; // the task's own
    std::string request; // the command that asked for it
    std::string text;
    std::string sender;  // the session that was allowed to send it; empty for a person's and the host's own
    bool held = false;   // not to be sent before it is released
};

// The task's own command, made from the request's id.
std::string queuedTaskId(std::string_view request);

// What waits for this run of the session, oldest first; never more than 16.
Result<std::vector<QueuedTask>> readQueuedTasks(Store& store, const core::SessionTarget& target);

// Takes a message into the queue of `request.session`: the request's command is done with that, the task's own is
// pending. `QueueFull` when four of its kind wait, `QueuedTaskDuplicate` when one of them has the same text (but agents
// may repeat themselves). Only within a write transaction, and so is withdrawing.
Outcome enqueueTask(Store& store, const NewCommand& request, std::string_view text, bool hold);

// Takes back what waits and whose request begins with `prefix`; what is being sent stays. The number taken back.
Result<std::size_t> withdrawQueuedTasks(Store& store, const core::SessionTarget& target, std::string_view prefix = {});

// The same for one task, by its own command, or for all of a run when that is empty; in a transaction of its own where
// none is open. For tasks that must not be sent.
Result<std::size_t> settleQueuedTask(Store& store, const core::SessionTarget& target, std::string_view command);

// For whoever sends the task, in the transaction that reserves it. False when it doesn't wait any more.
Result<bool> markTaskSending(Store& store, const core::SessionTarget& target, std::string_view command);

// When a turn failed, and when a session is resumed: what waits is put on hold, and a new run takes it over; messages
// of other agents go to that one at once. Those of contacts have failed.
Outcome holdQueuedTasks(Store& store, const core::SessionTarget& target,
                        std::optional<core::IncarnationId> newRun = std::nullopt);
Outcome failContactDeliveries(Store& store, const core::SessionTarget& target);

// An agent that outlived its daemon goes on as before: the person's tasks that this start of the host has put on hold are
// queued again. What was on hold before stays so.
Outcome releaseTasksHeldByRestart(Store& store, const core::SessionTarget& target);

// Messages between agents

struct AgentMessage {
    std::string_view task;
    std::string_view message;
    std::string_view text; // 1 to 16,384 bytes
};

// The id under which the message is delivered, always the same for the same receiver and text.
std::string agentDeliveryId(const SessionId& receiver, const AgentMessage& message);

// `running` is the receiver's slot, or none while it doesn't run; `QueuedDeliveryUnsupported` for an agent that takes
// no queued input. Later messages wait behind held ones.
Result<bool> shouldHoldAgentDelivery(Store& store, const core::SessionTarget& receiver, const SessionSlot* running);
Outcome enqueueAgentDelivery(Store& store, const core::SessionTarget& receiver, SessionSlot* running,
                             const AgentMessage& message, bool hold, const Correlation& correlation);

// Whether any message of this task still waited and was taken back.
Result<bool> withdrawTaskDeliveries(Store& store, const core::SessionTarget& receiver, std::string_view task);

} // namespace korvo::host
