/*
 * Checks the rules by which a child agent is bounded by its parent, along with the name and count
 * checks made when a session starts. The first tests build a ParentLaunch by hand and need no
 * store. ParentLaunchTest writes sessions, settings and permission records into one and reads them
 * back through resolveParentLaunch. Most expectations are tables in which a refusal is written as
 * the error's name, so a failing row shows which rule answered.
 */
#include "host/provider/programs/ChildLaunch.h"

#include "host/provider/programs/SessionStartChecks.h"
#include "host/provider/programs/SessionStartRecords.h"
#include "host/session/AgentPermission.h"
#include "host/session/testing/SessionTest.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

using enum ProviderKind;
using Text = std::optional<std::string_view>;

// "model/effort/permission" or the refusal's name.
std::string launched(const ParentLaunch& parent, ProviderKind child, const ProviderSettings& wanted, bool pinned = true)
{
    const auto settings = boundChildLaunch(parent, child, wanted, pinned);
    if (!settings)
        return std::string(errorName(settings.error()));
    // A "-" stands for a setting that was left open, so "-/-/manual" means that only the
    // permission was filled in.
    return fmt::format("{}/{}/{}", settings->model.value_or("-"), settings->effort.value_or("-"),
                       settings->permission.value_or("-"));
}

TEST(ChildLaunch, GivesAChildNoWiderPermission)
{
    // Several rows reach their refusal by different steps. "acceptEdits" under "bypassPermissions"
    // passes the comparison, being of the same kind, and fails for want of confirmation.
    // "untrusted:read-only" under "never:workspace-write" fails in the comparison itself, as a
    // parent that never asks admits only "never:read-only" besides its own mode.
    const struct {
        ProviderKind parent;
        Text parentMode;
        ProviderKind child;
        Text wanted;
        std::string_view result;
    } cases[] = {
        {Claude, "acceptEdits", Codex, {}, "-/-/untrusted:read-only"},
        {Claude, "acceptEdits", Claude, {}, "-/-/manual"},
        {Claude, "acceptEdits", Opencode, "plan", "-/-/plan"},
        {Claude, "manual", Codex, "on-request:read-only", "ChildPermissionWider"},
        {Claude, "manual", Acp, {}, "ChildProviderUnbounded"},
        {Claude, "plan", Codex, {}, "ChildProviderUnbounded"},
        {Claude, "plan", Claude, {}, "-/-/plan"},
        {Claude, "plan", Claude, "manual", "ChildPermissionWider"},
        {Claude, "bypassPermissions", Claude, "acceptEdits", "ChildPermissionUnconfirmed"},
        {Claude, {}, Claude, {}, "ParentPermissionUnknown"},
        {Codex, "never:read-only", Codex, "read-only", "-/-/never:read-only"},
        {Codex, "never:workspace-write", Codex, {}, "-/-/never:read-only"},
        {Codex, "never:workspace-write", Codex, "untrusted:read-only", "ChildPermissionWider"},
        {Codex, "auto-review", Codex, {}, "-/-/untrusted:read-only"},
        {Codex, "untrusted:workspace-write", Codex, "never:danger-full-access", "ChildPermissionWider"},
        {Codex, "untrusted:workspace-write", Codex, "untrusted:danger-full-access", "ChildPermissionUnconfirmed"},
        {Codex, "on-request:read-only", Codex, "on-request:workspace-write", "ChildPermissionWider"},
        {Codex, "on-request:workspace-write", Codex, "on-request:read-only", "-/-/on-request:read-only"},
        {Codex, "untrusted:read-only", Claude, {}, "ChildProviderUnbounded"},
        {Terminal, {}, Codex, {}, "-/-/untrusted:workspace-write"},
        {Terminal, {}, Terminal, "read-only", "UnsupportedProviderSettings"},
        {Terminal, {}, Claude, "unheard-of", "UnsupportedProviderSettings"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(launched({.provider = each.parent, .permission = each.parentMode}, each.child,
                           {.permission = each.wanted}),
                  each.result)
            << nameOf(each.parent) << ' ' << each.parentMode.value_or("-") << " > " << nameOf(each.child) << ' '
            << each.wanted.value_or("-");

    // With a program that the host didn't pin, Claude is refused for that reason. Acp has no
    // permission modes at all, and that is reported first.
    const ParentLaunch claude{.provider = Claude, .permission = "manual"};
    EXPECT_EQ(launched(claude, Claude, {}, false), "ChildProgramUnpinned");
    EXPECT_EQ(launched(claude, Acp, {}, false), "ChildProviderUnbounded");
}

TEST(ChildLaunch, HoldsAChildToItsParentsModelAndEffort)
{
    // "medium" lets "low" pass and stops "high". "Low" is stopped too, so levels must be spelled
    // exactly.
    const ParentLaunch parent{
        .provider = Claude, .settings = {.model = "opus", .effort = "medium"}, .permission = "manual"};
    EXPECT_EQ(launched(parent, Claude, {}), "opus/medium/manual");
    EXPECT_EQ(launched(parent, Claude, {.effort = "low"}), "opus/low/manual");
    EXPECT_EQ(launched(parent, Claude, {.effort = "high"}), "GrantEffortLimit");
    EXPECT_EQ(launched(parent, Claude, {.effort = "Low"}), "GrantEffortLimit");
    EXPECT_EQ(launched(parent, Claude, {.model = "other"}), "GrantModelLimit");
    // The parent has a model but no variant, so naming any variant already differs from it.
    EXPECT_EQ(launched(parent, Claude, {.variant = "fast"}), "GrantModelLimit");
    // Nothing was asked for here: another kind of program is enough to break a model limit.
    EXPECT_EQ(launched(parent, Codex, {}), "GrantModelLimit");
}

TEST(ChildLaunch, NeedsAParentThatMayWriteForAWorkspace)
{
    // The same missing mode is fine for a Terminal and unknown for Claude. "auto-review" can't be
    // split into approval and sandbox, so it counts as unknown, and Acp is refused whatever its
    // mode says.
    const struct {
        ProviderKind provider;
        Text mode;
        std::optional<Error> error;
    } cases[] = {
        {Terminal, {}, {}},
        {Claude, {}, Error::ParentPermissionUnknown},
        {Claude, "manual", {}},
        {Claude, "dontAsk", Error::WorkspaceWriteRequired},
        {Codex, "never:read-only", Error::WorkspaceWriteRequired},
        {Codex, "never:workspace-write", {}},
        {Codex, "auto-review", Error::ParentPermissionUnknown},
        {Acp, "any", Error::WorkspaceWriteRequired},
    };
    for (const auto& each : cases) {
        const Outcome checked = checkWorkspaceWrite({.provider = each.provider, .permission = each.mode});
        EXPECT_EQ(checked ? std::nullopt : std::optional(checked.error()), each.error) << each.mode.value_or("-");
    }
}

TEST(SessionStartChecks, BoundNamesAndNumbers)
{
    for (const std::string_view name : {"feature/x", "release-1.0"})
        EXPECT_TRUE(isReferenceName(name)) << name;
    // One name for each thing refused: nothing at all, a leading hyphen, two dots in a row, a
    // space, a colon, a tilde and a backslash.
    for (const std::string_view name : {"", "-x", "a..b", "a b", "a:b", "a~b", "a\\b"})
        EXPECT_FALSE(isReferenceName(name)) << name;
    EXPECT_TRUE(isChildName("build-2_a"));
    // Names of children are stricter: no capitals and no dots, though a dot is fine in
    // "release-1.0" above. 33 characters are too many.
    for (const std::string& name : {std::string("Build"), std::string("build.2"), std::string(33, 'a'), std::string()})
        EXPECT_FALSE(isChildName(name)) << name;

    // The last counts that pass: a parent at depth 3 may still have a child and one at depth 4 may
    // not; 15 living children leave room for one more and 16 don't.
    EXPECT_TRUE(checkChildCounts({.parentDepth = 3, .liveChildren = 15}));
    EXPECT_EQ(checkChildCounts({.parentDepth = 4}).error(), Error::AgentDepthLimit);
    EXPECT_EQ(checkChildCounts({.liveChildren = 16}).error(), Error::AgentChildLimit);
    EXPECT_EQ(checkChildCounts({.isNameTaken = true}).error(), Error::AgentNameTaken);
}

class ParentLaunchTest : public testing::SessionTest {};

TEST_F(ParentLaunchTest, TellsHowFreelyAParentMayActByNow)
{
    using enum PermissionPhase;
    // Each session's settings say "plan", so "acceptEdits" in a result must come from the
    // permission record, and the first row shows the settings used when there is none. The same
    // Reported phase is a mere note for Claude and a refusal for Codex.
    const struct {
        std::string_view provider;
        std::optional<AgentPermission> stored;
        std::string_view result;
    } cases[] = {
        {"claude", {}, "opus plan"},
        {"claude", AgentPermission{.mode = "acceptEdits"}, "opus acceptEdits"},
        {"claude", AgentPermission{.mode = "acceptEdits", .phase = Reported}, "opus acceptEdits reported"},
        {"claude", AgentPermission{.mode = "plan", .phase = Awaiting, .requested = "manual"}, "ParentPermissionUnsettled"},
        {"claude", AgentPermission{.mode = "plan", .phase = Uncertain}, "ParentPermissionUnsettled"},
        {"codex", AgentPermission{.mode = "untrusted:read-only", .phase = Reported}, "ParentPermissionReported"},
        {"codex", AgentPermission{.inherited = true, .mode = "untrusted:read-only"}, "ParentPermissionInherited"},
    };
    Byte number = 0;
    for (const auto& each : cases) {
        // A new number for each row gives it a session of its own, so no row sees the record of
        // another.
        const SessionId parent = addSession(++number, each.provider).session;
        insertSessionSettings(*store, parent, {.model = "opus", .permission = "plan"}).value();
        if (each.stored)
            writeAgentPermission(*store, parent, *each.stored).value();
        // Declared before the launch, whose texts lie in it and are read below.
        Arena arena;
        const auto launch = resolveParentLaunch(*store, parent, arena);
        EXPECT_EQ(launch ? fmt::format("{} {}{}", *launch->settings.model, launch->permission.value_or("-"),
                                       launch->isReported ? " reported" : "")
                         : std::string(errorName(launch.error())),
                  each.result);
    }
    Arena arena;
    // The rows above used the numbers 1 to 7, so there is no session 99 to be found.
    EXPECT_EQ(resolveParentLaunch(*store, target(99).session, arena).error(), Error::AgentEnded);
}

} // namespace
} // namespace korvo::host
