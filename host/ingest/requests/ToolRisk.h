#pragma once

#include "base/JsonValue.h"
#include "core/review/CommandReview.h"
#include "core/review/Risk.h"

namespace korvo::host {

struct ToolRequest {
    std::string_view tool;                    // its name, as the agent has it
    json::Value input;                        // the parameters of the call or of the request for an approval
    std::span<const std::string_view> roots;  // of the project, the first also for relative paths
    core::PathResolver* resolver = nullptr;   // sees links that lead out of the project
    bool ownReview = false;                   // `korvoReview` in the input is the host's own
};

// What a person should know before this tool runs. Reads the input of any agent program: the commands and paths in it
// are found by the names that the programs give them, and held against the rules of core/review. None when nothing
// stands against it.
std::optional<core::Risk> reviewToolRisk(const ToolRequest& request);

} // namespace korvo::host
