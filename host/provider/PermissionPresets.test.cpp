/*
 * Checks that modes are found again from what the agent programs report. OpenCode's rules go
 * through JSON text and back, as they would from a program, while Claude and Codex are checked by
 * their plain words.
 */
#include "host/provider/PermissionPresets.h"

#include "base/JsonRecord.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(PermissionPresets, KnowOpenCodeModesByTheirRulesInOrder)
{
    Arena arena;
    const auto presetFor = [&](std::span<const OpenCodePermissionRule> rules) {
        const std::string text = json::toText(rules).value();
        return openCodePresetForRules(json::parse(arena.copy(text).value(), arena).value());
    };
    for (const std::string_view mode : {"ask", "plan", "acceptEdits", "allow"})
        EXPECT_EQ(presetFor(openCodeRules(mode)), mode);
    const auto plan = openCodeRules("plan");
    std::vector<OpenCodePermissionRule> swapped(plan.begin(), plan.end());
    // Rules 0 to 11 are those of ask, so 12 and 13 are plan's own two. The same rules in another
    // order must not count as plan.
    std::swap(swapped[12], swapped[13]);
    EXPECT_EQ(presetFor(swapped), std::nullopt);
    EXPECT_EQ(presetFor({}), std::nullopt);
}

TEST(PermissionPresets, KnowModesByWhatTheProgramsSay)
{
    EXPECT_EQ(normalizeClaudeMode("default"), "manual");
    EXPECT_EQ(normalizeClaudeMode("acceptEdits"), "acceptEdits");
    EXPECT_EQ(normalizeClaudeMode("Default"), std::nullopt);
    EXPECT_EQ(codexPresetFor("on-request", "workspaceWrite", "auto_review"), "auto-review");
    EXPECT_EQ(codexPresetFor("on-request", "workspaceWrite", "user"), "on-request:workspace-write");
    EXPECT_EQ(codexPresetFor("never", "dangerFullAccess", "user"), "never:danger-full-access");
    // "read-only" is the spelling a thread is begun with; Codex tells it as "readOnly", so this
    // matches no mode.
    EXPECT_EQ(codexPresetFor("never", "read-only", "user"), std::nullopt);
}

} // namespace
} // namespace korvo::host
