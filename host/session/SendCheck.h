#pragma once

#include "base/RecordNames.h"
#include "core/SessionTarget.h"

#include <functional>
#include <optional>
#include <string>

// Whether one agent may write to another session: the grants that its owner gave decide, and each verdict that kept a
// message back is noted down.
namespace korvo {
class Store;
}

namespace korvo::protocol {
struct ErrorDetail;
}

namespace korvo::host {

using namespace protocol;

struct QueuedTask;

enum class GrantOutcome : std::uint8_t { Held, Approved, Refused, Covered };

constexpr auto names(Enumeration<GrantOutcome>)
{
    return enumeration<GrantOutcome>({{"held", GrantOutcome::Held},
                                      {"approved", GrantOutcome::Approved},
                                      {"refused", GrantOutcome::Refused},
                                      {"delivered", GrantOutcome::Covered}});
}

struct GrantVerdict {
    std::string grant; // "own-agents" when none decided
    std::string rule;  // why, in words
    GrantOutcome outcome;
};

struct GrantRequest {
    std::string_view verb;
    std::string project = {};
    std::optional<std::string> target = {}; // the session addressed
    bool humanTarget = false;               // a person started that
    bool richContent = false;               // more than plain text
};

// Asks the grants of a session and of those above it.
using EvaluateGrants = std::function<Result<GrantVerdict>(const SessionId& acting, const GrantRequest& request)>;

// What holds for a session that no grant covers. One that does is `GrantRefused`.
Result<GrantVerdict> evaluateWithoutGrants(Store& store, const SessionId& acting, const GrantRequest& request);

// The verdict, if the request may go on. Otherwise it is noted down and put into `detail`, and this fails with
// `GrantInputRequired` (the person has to say) or `GrantRefused`.
Result<GrantVerdict> decideGrant(Store& store, const EvaluateGrants& evaluate, const SessionId& acting,
                                 std::string_view requestId, const GrantRequest& request, ErrorDetail& detail);

struct SendRequest {
    SessionId sender;
    std::string_view id; // of the request or command
    SessionId receiver;
    bool toPerson = false;    // addressed as a person's session, whatever it is: `AgentOutOfTree` when it is none
    bool richContent = false;
    bool deferred = false;    // delivered later
};

Result<GrantVerdict> decideSendGrant(Store& store, const EvaluateGrants& evaluate, const SendRequest& request,
                                     ErrorDetail& detail);

// The same for a task that is about to be sent. A person's own messages and the host's notes need no grant.
Outcome checkQueuedTask(Store& store, const EvaluateGrants& evaluate, const core::SessionTarget& target,
                        const QueuedTask& task, ErrorDetail& detail);

} // namespace korvo::host
