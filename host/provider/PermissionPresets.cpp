/*
 * Translates between permission modes and what makes them up, in both directions. The way back has
 * no table of its own: it builds the parts of each known mode and compares them with what was
 * told, so a change to a mode's parts changes both directions at once. The ids that come back are
 * those of the permissionModes tables.
 */
#include "host/provider/PermissionPresets.h"

#include <algorithm>

namespace korvo::host {
namespace {

using Rule = OpenCodePermissionRule;

// What "ask" is made of, and "plan" and "acceptEdits" begin with.
constexpr std::array<Rule, 12> askRules{{{"*", "*", "ask"},
                                         {"read", "*", "allow"},
                                         {"read", "*.env", "ask"},
                                         {"read", "*.env.*", "ask"},
                                         {"read", "*.env.example", "allow"},
                                         {"glob", "*", "allow"},
                                         {"grep", "*", "allow"},
                                         {"list", "*", "allow"},
                                         {"lsp", "*", "allow"},
                                         {"todowrite", "*", "allow"},
                                         {"question", "*", "allow"},
                                         {"task", "*", "deny"}}};

// Puts further rules behind the ask rules at compile time. `more` is deduced from the braced list,
// so plan gets 12 + 2 = 14 rules without a size to keep in step.
template <std::size_t more>
constexpr auto askAnd(const Rule (&rules)[more])
{
    std::array<Rule, askRules.size() + more> all{};
    std::ranges::copy(askRules, all.begin());
    std::ranges::copy(rules, all.begin() + askRules.size());
    return all;
}

// The denial for every path comes before the exception for plan files, and this order is part of
// what openCodePresetForRules compares.
constexpr auto planRules = askAnd({{"edit", "*", "deny"}, {"edit", ".opencode/plans/*.md", "allow"}});
constexpr auto acceptEditsRules = askAnd({{"edit", "*", "allow"}});
constexpr std::array<Rule, 1> allowRules{{{"*", "*", "allow"}}};

// A missing member makes the rule differ, while members besides these three aren't looked at.
bool isRule(const json::Value& written, const Rule& rule)
{
    const auto is = [&](std::string_view name, std::string_view text) {
        const json::Value* const member = written.find(name);
        return member && member->string() == text;
    };
    return is("permission", rule.permission) && is("pattern", rule.pattern) && is("action", rule.action);
}

} // namespace

std::optional<std::string_view> normalizeClaudeMode(std::string_view mode)
{
    // The id returned is the table's, not the caller's text. Names are matched as written, so
    // "Default" gives none.
    const PermissionMode* const known = findPermissionMode(ProviderKind::Claude, mode == "default" ? "manual" : mode);
    return known ? std::optional(known->id) : std::nullopt;
}

std::span<const OpenCodePermissionRule> openCodeRules(std::string_view mode)
{
    if (mode == "ask")
        return askRules;
    if (mode == "plan")
        return planRules;
    if (mode == "acceptEdits")
        return acceptEditsRules;
    // An unknown mode gives an empty span, which is no error.
    return mode == "allow" ? std::span<const Rule>(allowRules) : std::span<const Rule>();
}

std::optional<std::string_view> openCodePresetForRules(const json::Value& rules)
{
    // Length and order must both agree. Every mode in the table needs rules in openCodeRules: one
    // without them would have an empty span, and an empty array would then be taken for that mode.
    for (const PermissionMode& mode : permissionModes(ProviderKind::Opencode))
        if (rules.isArray() && std::ranges::equal(rules.elements(), openCodeRules(mode.id), isRule))
            return mode.id;
    return std::nullopt;
}

CodexPreset codexPreset(std::string_view mode)
{
    // This mode has no colon to split at and differs from "on-request:workspace-write" in its
    // reviewer alone.
    if (mode == "auto-review")
        return {"on-request", "workspace-write", "workspaceWrite", "auto_review"};
    // "never:danger-full-access" splits into the policy "never" and the sandbox
    // "danger-full-access". Both are views into `mode`, whose text must outlive the preset.
    const std::size_t colon = mode.find(':');
    const std::string_view sandbox = mode.substr(colon + 1);
    return {mode.substr(0, colon), sandbox,
            sandbox == "read-only"         ? "readOnly"
            : sandbox == "workspace-write" ? "workspaceWrite"
                                           : "dangerFullAccess",
            "user"};
}

std::optional<std::string_view> codexPresetFor(std::string_view approvalPolicy, std::string_view sandbox,
                                               std::string_view reviewer)
{
    for (const PermissionMode& mode : permissionModes(ProviderKind::Codex)) {
        const CodexPreset preset = codexPreset(mode.id);
        // The sandbox is compared in the spelling of sandboxType, so "workspaceWrite" matches and
        // "workspace-write" doesn't.
        if (preset.approvalPolicy == approvalPolicy && preset.sandboxType == sandbox && preset.reviewer == reviewer)
            return mode.id;
    }
    return std::nullopt;
}

} // namespace korvo::host
