#pragma once

#include "base/Record.h"
#include "base/Result.h"
#include "core/SessionTarget.h"

#include <limits>

namespace korvo {
class Store;
}

// A session's queue has little room. Messages of other agents that found none stay in `a2a_messages`, and this cursor
// says from where on they are still to be queued. It exists as long as such messages do.
namespace korvo::host {

struct AgentResultsCursor {
    std::int64_t next = 0;        // the first row to queue
    std::int64_t last = 0;        // the newest one
    std::int64_t heldThrough = 0; // rows up to here are queued on hold
    std::int64_t allFrom = std::numeric_limits<std::int64_t>::max(); // below, only final replies are queued

    friend bool operator==(const AgentResultsCursor&, const AgentResultsCursor&) = default;
};

constexpr auto members(Record<AgentResultsCursor>)
{
    return record(required("next", &AgentResultsCursor::next), required("last", &AgentResultsCursor::last),
                  optional("held_through", &AgentResultsCursor::heldThrough),
                  optional("all_from", &AgentResultsCursor::allFrom));
}

Result<std::optional<AgentResultsCursor>> readAgentResultsCursor(Store& store, const SessionId& session);
Outcome writeAgentResultsCursor(Store& store, const SessionId& session, const AgentResultsCursor& cursor);

// Whether all of its messages are queued on hold; nothing without a cursor.
Outcome setAgentResultsHold(Store& store, const SessionId& session, bool hold);

// Whether messages for this session are still to be queued.
Result<bool> hasUnmaterialisedMessages(Store& store, const SessionId& session);

} // namespace korvo::host
