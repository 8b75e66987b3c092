#pragma once

#include "core/protocol/SessionMembers.h"
#include "core/protocol/SessionParts.h"

#include <optional>
#include <span>
#include <string_view>

// How freely an agent may edit files and run commands without asking.
namespace korvo::host {

using namespace protocol;

// How the person must confirm the mode before an agent gets it.
enum class PermissionConfirmation : std::uint8_t { Simple, Named };

constexpr auto names(Enumeration<PermissionConfirmation>)
{
    return enumeration<PermissionConfirmation>(
        {{"simple", PermissionConfirmation::Simple}, {"named", PermissionConfirmation::Named}});
}

struct PermissionMode {
    std::string_view id; // the agent program's own word
    std::string_view label;
    std::string_view detail;
    PermissionRisk risk = PermissionRisk::Normal;
    std::optional<PermissionConfirmation> confirmation = {};
    bool switchable = true; // also while the agent runs
};

constexpr auto members(Record<PermissionMode>)
{
    return record(required("id", &PermissionMode::id), required("label", &PermissionMode::label),
                  required("detail", &PermissionMode::detail), required("risk", &PermissionMode::risk),
                  optional("confirmation", &PermissionMode::confirmation),
                  required("switchable", &PermissionMode::switchable));
}

// In the order in which people are shown them. Empty for agents that bring their own modes, and for terminals.
std::span<const PermissionMode> permissionModes(ProviderKind kind);

const PermissionMode* findPermissionMode(std::span<const PermissionMode> modes, std::string_view id); // or nullptr
const PermissionMode* findPermissionMode(ProviderKind kind, std::string_view id);

// What the mode of an OpenCode session is made of; the last rule that fits counts.
struct OpenCodePermissionRule {
    std::string_view permission;
    std::string_view pattern;
    std::string_view action;
};

constexpr auto members(Record<OpenCodePermissionRule>)
{
    return record(required("permission", &OpenCodePermissionRule::permission),
                  required("pattern", &OpenCodePermissionRule::pattern),
                  required("action", &OpenCodePermissionRule::action));
}

} // namespace korvo::host
