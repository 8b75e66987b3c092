#pragma once

#include "base/JsonValue.h"
#include "core/records/provider/ProviderRecord.h"

// Small questions about the input of a request for an approval.
namespace korvo::host {

// None when the member is absent or no text.
std::optional<std::string_view> textAt(const json::Value& object, std::string_view name);

// The person can see what they would approve.
bool hasReviewableInput(AgentKind agent, const json::Value& input);

// `command` is all that the input asks for. Such a request can be approved from a notification that shows the command.
bool isExactCommandInput(const json::Value& input, std::string_view command);

// Of Codex alone: what it has to tell for an approval to be complete.
bool offersAccept(const json::Value& input);
bool hasNetworkTarget(const json::Value& input);
bool hasCommandAndCwd(const json::Value& input);
bool validCodexChanges(const json::Value& item);

} // namespace korvo::host
