#pragma once

#include "base/JsonValue.h"

namespace korvo::host {

// The file or folder that a tool call works on, whatever the agent program calls it; none when it names no path. The
// call's own path goes before those of its changes.
std::optional<std::string_view> primaryToolPath(const json::Value& input);

} // namespace korvo::host
