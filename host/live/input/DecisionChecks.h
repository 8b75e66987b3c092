#pragma once

#include "base/Result.h"
#include "host/ingest/requests/RequestRecords.h"

#include <optional>
#include <string_view>

namespace korvo {
class Store;
}

// What stands between a person's word on an agent's request and the agent.
namespace korvo::host {

// For a decision from outside the conversation, a notification say. Only the approval of a harmless command passes, and
// only when `shown`, the text that the person decided on, is the whole command. Denying always does; no question can be
// answered there. `OutsideDecisionQuestion`, `OutsideDecisionDestructive`, `OutsideDecisionUnreviewed`,
// `OutsideDecisionChanged`.
Outcome checkOutsideDecision(const StoredRequest& request, bool approves, std::optional<std::string_view> shown);

// What destroys something is approved with the word that the person was asked to repeat, or `ConfirmationRequired`.
Outcome checkConfirmationWord(const StoredRequest& request, std::optional<std::string_view> word);

// Why a request can't be decided again: `ApprovalAlreadyHandled`, or `DecisionMayHaveBeenSent` when nobody knows
// whether the agent got the first answer.
Error explainUncertainDecision(Store& store, const StoredRequest& request);

} // namespace korvo::host
