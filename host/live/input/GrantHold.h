#pragma once

#include "host/session/GrantPolicy.h"

#include <functional>
#include <optional>
#include <string>

// Grants can limit the work of a session and of those below it. What is said to an agent whose limits are used up is
// held until the person has decided.
namespace korvo {
class Store;
}

namespace korvo::protocol {
struct ErrorDetail;
}

namespace korvo::host {

using namespace protocol;


// Which limit of a grant is used up, in words; none while there is room. `session` is whose grant it is.
using AskBudget =
    std::function<Result<std::optional<std::string>>(const SessionId& session, const GrantBudgets& budgets)>;

// Where nobody measures what a session has used, no limit can be kept, so each of them counts as used up.
Result<std::optional<std::string>> budgetsUnmeasured(const SessionId& session, const GrantBudgets& budgets);

struct GrantHold {
    std::string grant;
    std::string rule;
};

// The first grant, of the session or for the trees above it, that holds its input back.
Result<std::optional<GrantHold>> findApplicableGrant(Store& store, const AskBudget& ask, const SessionId& session);

// `GrantInputRequired` when one does: it is noted down for `request`, and `detail` tells which.
Outcome recordGrantDecision(Store& store, const AskBudget& ask, const SessionId& session, std::string_view request,
                            ErrorDetail& detail);

} // namespace korvo::host
