/*
 * Checks the rule list and the path checks behind it on plain text, without walls or files being
 * set up. Most tests start from one acceptable session and change a single thing, so that a
 * refusal can have only that reason. Rule lists are compared with their order, since a later rule
 * goes over an earlier one.
 */
#include "host/process/guardian/ConfinementProfile.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

using Access = WallRule::Access;

const std::string session(32, 'a');

ConfinementSpec sessionSpec()
{
    // The project lies outside `/home/x/s`, the parent of the state directory, as anything beside
    // the state would be refused. The home's name has to repeat the session id.
    return {.root = "/home/x/s/state",
            .project = "/home/x/project",
            .home = "/home/x/s/state/session-home-" + session,
            .readable = {"/home/x/bin/agent"},
            .sessionId = session};
}

TEST(ConfinementProfile, OpensTheStateDirectoryOnlyForWhatIsTheSessions)
{
    ConfinementSpec spec = sessionSpec();
    spec.credentialId = std::string(32, 'b');
    const std::string root = spec.root;
    // The hidden state directory must stand before the home and the session's folders, which lie
    // inside it and would otherwise be hidden as well.
    const std::vector<WallRule> expected = {
        {Access::readable, "/home/x/bin/agent"},
        {Access::hidden, root},
        {Access::writable, "/home/x/project"},
        {Access::writable, spec.home},
        {Access::readable, root + "/assets/" + session},
        {Access::readable, root + "/assets/agent-plugin"},
        {Access::writable, root + "/korvo-credential-" + *spec.credentialId},
        {Access::readable, root + "/agent"},
        {Access::link, root + "/agent.sock", "agent/agent.sock"},
    };
    EXPECT_EQ(buildConfinementProfile(spec).value(), expected);
}

TEST(ConfinementProfile, HidesKeyringsAndWhatStartsByItselfInAnyProject)
{
    ConfinementSpec spec = sessionSpec();
    spec.personHome = "/home/x";
    spec.project = "/home/x/.config";
    const auto rules = buildConfinementProfile(spec).value();
    // Being last, it goes over the rule that makes the project writable.
    EXPECT_EQ(rules.back(), (WallRule{Access::hidden, "/home/x/.config/systemd/user"}));
    // The three are the state directory, `autostart` and `systemd/user`. The keyrings lie under
    // `.local`, which this project doesn't overlap, so they get no rule.
    EXPECT_EQ(std::ranges::count(rules, Access::hidden, &WallRule::access), 3);
}

TEST(ConfinementProfile, RefusesHomesThatArentTheSessions)
{
    // One id is a digit short and the other has capital letters. The home is named to match, so
    // only the id can be the reason for the refusal.
    for (const std::string& id : {std::string(31, 'a'), std::string(32, 'A')}) {
        ConfinementSpec spec = sessionSpec();
        spec.sessionId = id;
        spec.home = spec.root + "/session-home-" + id;
        EXPECT_EQ(buildConfinementProfile(spec).error(), Error::UnrepresentablePath) << id;
    }
    ConfinementSpec probe{.root = "/s/state", .project = {}, .home = "/s/state/qualify-abc"};
    // Without a session and a project, what remains is the hidden state directory and the writable
    // home.
    EXPECT_EQ(buildConfinementProfile(probe)->size(), 2u);
    // In turn: a name without the prefix, a folder too deep, one outside the state directory, and
    // the state directory itself.
    for (const std::string& home : std::initializer_list<std::string>{"/s/state/other", "/s/state/qualify-a/b", "/s/qualify-a", "/s/state"}) {
        probe.home = home;
        EXPECT_EQ(buildConfinementProfile(probe).error(), Error::UnrepresentablePath) << home;
    }
}

TEST(ConfinementProfile, KnowsPathsThatTouchTheHostsState)
{
    // With the state at `/Users/x/S`, its parent `/Users/x` and all folders above touch it, and so
    // does everything beside it, such as `/Users/x/SS`. `/Users/xy` merely begins with the same
    // letters as the parent. In the state directory, a workspace needs a name and a practice
    // folder at most six digits with nothing below.
    const std::pair<std::string, bool> cases[] = {
        {"/", true},
        {"/Users", true},
        {"/Users/x", true},
        {"/Users/x/other", true},
        {"/Users/x/SS", true},
        {"/Users/x/S", true},
        {"/Users/x/S/host.sqlite", true},
        {"/Users/x/S/workspaces/", true},
        {"/Users/x/S/workspaces/w1", false},
        {"/Users/x/S/practice/12", false},
        {"/Users/x/S/practice/12/a", true},
        {"/Users/x/S/practice/1234567", true},
        {"/Users/xy", false},
        {"/tmp", false},
    };
    for (const auto& [path, touches] : cases)
        for (const std::string& state : std::initializer_list<std::string>{"/Users/x/S", "/Users/x/S/"})
            EXPECT_EQ(touchesHostState(path, state), touches) << path;
    // With the root as state directory, no path can lie outside of it.
    EXPECT_TRUE(touchesHostState("/tmp", "/"));
}

TEST(ConfinementProfile, KnowsPathsInTheirPlainestForm)
{
    // Spaces, dots within a name, a name of three dots and letters outside ASCII are all allowed.
    for (const std::string& path : std::initializer_list<std::string>{"/", "/a", "/a b/c.d/...", "/\xc3\xa4"})
        EXPECT_TRUE(isProfileSafePath(path)) << path;
    // The last path is 1,025 bytes long with its slash, one more than allowed.
    for (const std::string& path : std::initializer_list<std::string>{std::string(), std::string("a"), std::string("/a/"), std::string("//a"),
                                   std::string("/a/./b"), std::string("/a/.."), std::string("/."), std::string("/a\"b"),
                                   std::string("/a\\b"), std::string("/a\nb"), std::string("/\x7f"),
                                   '/' + std::string(1024, 'a')})
        EXPECT_FALSE(isProfileSafePath(path)) << path;
}

} // namespace
} // namespace korvo::host
