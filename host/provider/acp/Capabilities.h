#pragma once

#include "base/JsonValue.h"
#include "base/Record.h"

namespace korvo::host::acp {

// What an agent said of itself when it was greeted.
struct Capabilities {
    std::optional<std::string_view> agentName;
    std::optional<std::string_view> agentVersion;
    bool loadSession = false;
    bool systemPrompt = false;
    bool image = false;
    bool audio = false;
    bool embeddedContext = false;
};

// As the host stores them and tells them to its clients.
constexpr auto members(Record<Capabilities>)
{
    return record(required("load_session", &Capabilities::loadSession),
                  required("system_prompt", &Capabilities::systemPrompt), required("image", &Capabilities::image),
                  required("audio", &Capabilities::audio), required("embedded_context", &Capabilities::embeddedContext),
                  optional("agent_name", &Capabilities::agentName),
                  optional("agent_version", &Capabilities::agentVersion));
}

// From the result of `initialize`: `UnsupportedProviderVersion` unless it speaks version 1, `InvalidACPConfiguration`
// for members that aren't what they should be.
Result<Capabilities> readCapabilities(const json::Value& result);

// The same in one settled form, as the record's data. readCapabilities reads it too.
Result<std::string_view> writeCapabilities(const Capabilities& capabilities, Arena& arena);

// Texts that agents give for people to read: no control characters but tab and line feed.
bool isAgentText(std::string_view text, std::size_t longest);

} // namespace korvo::host::acp
