#pragma once

#include "base/JsonValue.h"
#include "core/SessionTarget.h"

#include <optional>

// Reading the few forms of values that the JSON records of many families share. Nothing here allocates: strings are
// views into the parsed text. Identifiers are written with `writeHex` and `Identifier::text`.
namespace korvo::core {

// 32 lower-case hexadecimal digits. `InvalidIdentity` for anything else.
template <class Id = RequestId>
Result<Id> parseIdentifierHex(std::string_view text)
{
    const auto id = Id::fromHex(text);
    if (!id)
        return Error::InvalidIdentity;
    return *id;
}

// An object with `host`, `session` and `incarnation`; others are passed over. `InvalidProviderMessage`,
// `MissingProviderField`, `InvalidProviderField` or `InvalidIdentity`.
Result<SessionTarget> readTargetMember(const json::Value& value);

// An optional member: none when `object` is no object or the member is absent or null. `InvalidProviderField` when it
// is of another kind; so is a number that isn't a whole one of 64 bits.
Result<std::optional<std::string_view>> readOptionalStringMember(const json::Value& object, std::string_view name);
Result<std::optional<std::int64_t>> readOptionalIntegerMember(const json::Value& object, std::string_view name);

// A flag in a host's answer about a repository: false when absent, `InvalidRepoResponse` for null and all other kinds.
Result<bool> readOptionalBool(const json::Value& object, std::string_view name);

} // namespace korvo::core
