#pragma once

#include "base/JsonValue.h"
#include "base/JsonWriter.h"

// Before the first real request, client and host find out whether they speak the same versions.
namespace korvo::core {

inline constexpr std::int64_t protocolVersion = 1;
inline constexpr std::int64_t oldestTerminalFrames = 4;
inline constexpr std::int64_t newestTerminalFrames = 6;

void writeHelloRequest(json::Writer& to, std::string_view id);

// `UnsupportedVersion` when this client can't talk to the host. `InvalidResponse`, `InvalidProviderMessage`,
// `MissingProviderField` or `InvalidProviderField` when the reply makes no sense.
Outcome checkHelloReply(const json::Value& reply);

} // namespace korvo::core
