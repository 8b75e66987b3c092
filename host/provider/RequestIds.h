#pragma once

#include "base/JsonValue.h"
#include "base/RecordNames.h"

#include <string>
#include <variant>

namespace korvo::json {
class Writer;
}

// Ids of JSON-RPC requests. Those that the host makes say what the reply will answer, so nobody keeps a table of
// requests under way. Those of agents are numbers or texts, and become one kind of text.
namespace korvo::host {

enum class RequestToAgent : std::uint8_t {
    Initialize,
    AccountRead,
    AccountLimits,
    SkillsRoots,
    SessionNew,
    SessionLoad,
    Prompt, // these four with what follows the prefix
    Steer,
    Interrupt,
    Permission,
    Other,
};

constexpr std::string_view initializeId = "korvo-initialize-v1";
constexpr std::string_view sessionNewId = "korvo-session-new-v1";
constexpr std::string_view sessionLoadId = "korvo-session-load-v1";
constexpr std::string_view configurationIdPrefix = "korvo-config-"; // of ACP agents alone

RequestToAgent classifyRequestId(std::string_view id);
std::optional<std::string_view> requestIdSuffix(std::string_view id); // none for those without one

// "n:7" or "s:abc". `InvalidIdentifier` for what is neither whole number nor identifier.
Result<std::string_view> providerRequestKey(const json::Value& id, Arena& arena);

// The id that such a key stands for, as the answer has to name it.
using JsonRpcId = std::variant<std::int64_t, std::string_view>;
Result<JsonRpcId> readRequestKey(std::string_view key);
void writeRequestId(json::Writer& writer, const JsonRpcId& id); // the member "id"

} // namespace korvo::host
