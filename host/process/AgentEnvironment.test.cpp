/*
 * Compares whole environments, in order, with what is expected from one made-up host environment,
 * so an extra, missing or misplaced variable fails a test. The last test goes through requests
 * that must be refused, mostly with a single thing wrong in each.
 */
#include "host/process/AgentEnvironment.h"

#include <gmock/gmock.h>

namespace korvo::host {
namespace {

using ::testing::ElementsAre;

// Holds the awkward cases: a name that isn't listed, "PATH" twice, and "LC_ALL" with an empty
// value.
const std::vector<std::string> host{
    "PATH=/bin",        "SECRET=x",         "LANG=de_DE.UTF-8",
    "HOME=/home/lena",  "TERM=dumb",        "CODEX_HOME=/home/lena/.codex",
    "DISPLAY=:0",       "XDG_DATA_HOME=/d", "PATH=/second",
    "TMPDIR=/scratch",  "LC_ALL="};

std::vector<std::string> environmentOf(const AgentEnvironment& wanted)
{
    return agentEnvironment(wanted, host).value();
}

TEST(AgentEnvironment, NothingOfTheHostsOwnButNamedVariables)
{
    // The order is that of the list of inherited names, not the host's. The second "PATH" is
    // dropped and the empty "LC_ALL" kept.
    EXPECT_THAT(environmentOf({}), ElementsAre("HOME=/home/lena", "PATH=/bin", "LANG=de_DE.UTF-8", "LC_ALL=", "TERM=dumb",
                                               "TMPDIR=/scratch", "XDG_DATA_HOME=/d"));
}

TEST(AgentEnvironment, ATerminalHasItsOwnKind)
{
    // An empty value is fine as long as the "=" is there.
    const std::vector<std::string> agent{"KORVO_AGENT=1", "KORVO="};
    // The token has 22 characters, the fewest allowed. "TERM=dumb" is gone from the inherited
    // part, and the terminal's own value follows after it.
    EXPECT_THAT(environmentOf({.connection = Connection::terminal,
                               .packageRoot = "/home/lena/.bun/install/global/x",
                               .serverPassword = std::string_view("0123456789abcdef0123456789abcdef0123456789abcdef"
                                                                  "0123456789abcdef"),
                               .terminalToken = "abcdefghijklmnopqrstuv",
                               .agentVariables = agent}),
                ElementsAre("HOME=/home/lena", "PATH=/bin", "LANG=de_DE.UTF-8", "LC_ALL=", "TMPDIR=/scratch",
                            "XDG_DATA_HOME=/d", "TERM=xterm-256color", "COLORTERM=truecolor",
                            "CODEX_MANAGED_PACKAGE_ROOT=/home/lena/.bun/install/global/x", "CODEX_MANAGED_BY_BUN=1",
                            "OPENCODE_SERVER_PASSWORD=0123456789abcdef0123456789abcdef0123456789abcdef0123456789abcdef",
                            "OPENCODE_SERVER_USERNAME=opencode", "OSC7577_TOKEN=abcdefghijklmnopqrstuv", "KORVO_AGENT=1",
                            "KORVO="));
}

TEST(AgentEnvironment, AnAccountHasItsOwnHome)
{
    const HomeScope home{.variable = "HOME", .folder = "/accounts/1"};
    EXPECT_THAT(environmentOf({.scope = &home}), ElementsAre("PATH=/bin", "LANG=de_DE.UTF-8", "HOME=/accounts/1"));
    // Confinement points both temporary folders at the account's, ahead of "HOME".
    EXPECT_THAT(environmentOf({.scope = &home, .confined = true}),
                ElementsAre("PATH=/bin", "LANG=de_DE.UTF-8", "TMPDIR=/accounts/1", "CLAUDE_CODE_TMPDIR=/accounts/1",
                            "HOME=/accounts/1"));
    // This scope replaces one variable and leaves the user's "HOME". `keepDisplay` asks for four
    // variables, but the host has only "DISPLAY", and the others are left out without an error.
    const HomeScope data{.variable = "XDG_DATA_HOME", .folder = "/accounts/2", .keepDisplay = true};
    EXPECT_THAT(environmentOf({.scope = &data}),
                ElementsAre("HOME=/home/lena", "PATH=/bin", "LANG=de_DE.UTF-8", "LC_ALL=", "TERM=dumb", "TMPDIR=/scratch",
                            "XDG_DATA_HOME=/accounts/2", "DISPLAY=:0"));
}

TEST(AgentEnvironment, RefusesWhatNoAgentMayGet)
{
    // The name is allowed, so the count is what fails: five where four is the limit.
    const std::vector<std::string> five(5, "KORVO=x");
    const std::vector<std::string> other{"LD_PRELOAD=x"};
    // One digit short of 64.
    const std::string password(63, 'a');
    const std::string upperCase(64, 'A');
    // The longest token allowed, so the requests that use it whole fail for their connection or
    // their scope.
    const std::string token(64, 't');
    const HomeScope path{.variable = "PATH", .folder = "/x"};
    const HomeScope relative{.variable = "HOME", .folder = "x"};
    const HomeScope storage{.variable = "HOME", .folder = "/x", .secureStorage = "/y"};
    const HomeScope home{.variable = "HOME", .folder = "/x"};
    const AgentEnvironment refused[] = {
        {.agentVariables = five},
        {.agentVariables = other},
        {.serverPassword = password},
        {.serverPassword = upperCase},
        {.scope = &path},
        {.scope = &relative},
        {.scope = &storage},
        {.terminalToken = token}, // not for a stream
        {.connection = Connection::terminal, .scope = &home, .terminalToken = token},
        {.connection = Connection::terminal, .terminalToken = std::string_view(token).substr(0, 21)},
    };
    // Iterating by reference is what makes the pointer difference valid; it prints the index of
    // the failing request.
    for (const AgentEnvironment& wanted : refused)
        EXPECT_EQ(agentEnvironment(wanted, host).error(), Error::InvalidArgument) << &wanted - refused;
    // The same token passes with a terminal and no scope, which shows that the token itself wasn't
    // the reason above.
    EXPECT_TRUE(agentEnvironment({.connection = Connection::terminal, .terminalToken = token}, host));
}

} // namespace
} // namespace korvo::host
