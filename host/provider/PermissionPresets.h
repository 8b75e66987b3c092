#pragma once

#include "base/JsonValue.h"
#include "host/provider/programs/PermissionModes.h"

// From what an agent program says of its permissions back to the mode that people know (PermissionModes.h). None for
// what is no mode of ours.
namespace korvo::host {

std::optional<std::string_view> normalizeClaudeMode(std::string_view mode); // "default" is its own name for "manual"

// The rules that make a mode of OpenCode, and the mode that exactly these rules make.
std::span<const OpenCodePermissionRule> openCodeRules(std::string_view mode);
std::optional<std::string_view> openCodePresetForRules(const json::Value& rules);

// What a mode of Codex is made of. `mode` is one of its modes.
struct CodexPreset {
    std::string_view approvalPolicy;
    std::string_view sandbox;     // as a thread is begun with: "workspace-write"
    std::string_view sandboxType; // as Codex tells it: "workspaceWrite"
    std::string_view reviewer;
};
CodexPreset codexPreset(std::string_view mode);
std::optional<std::string_view> codexPresetFor(std::string_view approvalPolicy, std::string_view sandbox,
                                               std::string_view reviewer);

} // namespace korvo::host
