#pragma once

#include "base/JsonValue.h"

// Members of what agents write. A required one that is absent is `MissingProviderField`, one of the wrong type
// `InvalidProviderField`, and whatever should be an object and is none `InvalidProviderMessage`. An optional member may
// also be null.
namespace korvo::host {

const json::Value* optionalMember(const json::Value& object, std::string_view name);
Result<std::optional<std::string_view>> optionalString(const json::Value& object, std::string_view name);
Result<json::Value> requiredObject(const json::Value& object, std::string_view name);
Result<std::uint64_t> requiredCount(const json::Value& object, std::string_view name); // a whole number, 0 or more

// Every identifier that an agent makes: 1 to 256 bytes, none of them zero, else `InvalidIdentifier`.
Result<std::string_view> checkIdentifier(std::string_view text);
Result<std::string_view> requiredIdentifier(const json::Value& object, std::string_view name);
Result<std::optional<std::string_view>> optionalIdentifier(const json::Value& object, std::string_view name);

// The agent's id of the conversation. Once one is bound, `ProviderSessionMismatch` for any other; a line without one
// belongs to the bound one. `MissingProviderSession` when it's required and absent.
Result<std::string_view> readNativeSession(const json::Value& object, std::string_view name, std::string_view bound,
                                           bool required);

// One line without control characters, as names, models and addresses are.
bool isPrintable(std::string_view text, std::size_t longest);

} // namespace korvo::host
