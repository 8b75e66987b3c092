#pragma once

#include "base/JsonValue.h"
#include "core/protocol/AgentSettings.h"

namespace korvo::host::acp {

using namespace protocol::acp;

// From the result of `initialize`: `UnsupportedProviderVersion` unless it speaks version 1, `InvalidACPConfiguration`
// for members that aren't what they should be.
Result<Capabilities> readCapabilities(const json::Value& result);

// The same in one settled form, as the record's data. readCapabilities reads it too.
Result<std::string_view> writeCapabilities(const Capabilities& capabilities, Arena& arena);

// Texts that agents give for people to read: no control characters but tab and line feed.
bool isAgentText(std::string_view text, std::size_t longest);

} // namespace korvo::host::acp
