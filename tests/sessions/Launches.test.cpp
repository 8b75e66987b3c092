/*
 * Starts agents through a served host and then looks at the outcome from outside: at the agent's
 * process in /proc, at its home, and at what the agent says after calling the host back. For a
 * process, processOf finds its folder by the program's path, entriesOf splits its command line or
 * environment, and valueOf picks one variable. An agent has to be started and not yet ended when
 * its process is looked up. Other tests change the program of an agent or of the daemon, or kill
 * the daemon at one step after another and count the runs.
 */
#include "tests/testing/AgentScripts.h"
#include "tests/testing/RunningHost.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

// What an agent program is started with: its command line, its environment and what it can reach.
namespace korvo {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsSubsetOf;
using ::testing::StartsWith;
using testing::memberOf;
using testing::RunningHost;

// In /proc each argument or variable ends with a NUL, so two of them give two entries and no empty
// third. A file that can't be opened gives none, which processOf relies on for what isn't a
// process.
std::vector<std::string> entriesOf(const std::filesystem::path& file)
{
    std::ifstream text(file, std::ios::binary);
    std::vector<std::string> entries;
    for (std::string entry; std::getline(text, entry, '\0');)
        entries.push_back(entry);
    return entries;
}

// The process that runs the program of this path, or has become it.
std::filesystem::path processOf(std::string_view program)
{
    // Compares with the first argument, the path as it was given at the start, so an agent begun
    // through a link is found by the link. Empty command lines are passed over before line[0] is
    // read.
    for (const auto& entry : std::filesystem::directory_iterator("/proc"))
        if (const auto line = entriesOf(entry.path() / "cmdline"); !line.empty() && line[0] == program)
            return entry.path();
    throw std::runtime_error(fmt::format("{} doesn't run", program));
}

std::string valueOf(const std::vector<std::string>& environment, std::string_view name)
{
    // The `=` has to follow at once: for KORVO_AGENT, index 11 of KORVO_AGENT_TOKEN is `_`, so
    // that variable isn't taken for it.
    for (const std::string& variable : environment)
        if (variable.starts_with(name) && variable[name.size()] == '=')
            return variable.substr(name.size() + 1);
    return "none";
}

// A whole answer: the message and the result that ends the turn. The text is put in without
// quotes, so it must be JSON already, as what `take` keeps is.
std::string agentSays(std::string_view text)
{
    return fmt::format(R"(> {{"type":"assistant","session_id":"native","parent_tool_use_id":null,"message":{{"id":"m","type":"message","role":"assistant","model":"m","content":[{{"type":"text","text":{}}}]}}}}
        > {{"type":"result","subtype":"success","is_error":false,"session_id":"native","result":"","num_turns":1}}
)",
                       text);
}

// Tells which host it has got into.
std::string visitor()
{
    // Gets in with nothing but the socket and the token from its environment, so the host's id in
    // its answer proves that both were right.
    return R"(
        < "type":"user"
        > {"type":"system","subtype":"init","session_id":"native","cwd":"/","tools":[],"mcp_servers":[],"model":"m","permissionMode":"manual"}
        connect ${KORVO_AGENT_SOCKET}
        ask {"id":"a1","op":"hello","agent_token":"${KORVO_AGENT_TOKEN}"}
        take host host
)" + agentSays("${host}");
}

TEST(Launches, RunClaudeCodeAsASessionNeedsIt)
{
    RunningHost host;
    const std::string program = host.project() + "/claude";
    testing::putClaudeCode(program, visitor());
    // API_KEY is set for the daemon alone; the list of names below has no place for it, so the
    // test fails if it's passed on.
    host.serve({"--agent-mcp", "on"}, {"PATH=/usr/bin:/bin", "API_KEY=the person's own"});
    const std::string started =
        host.start(fmt::format(R"("provider":"claude","executable":"{}","project":"{}","arguments":["--verbose"],)"
                               R"("settings":{{"model":"opus","permission":"plan"}},"data":"Hi")",
                               program, host.project()));
    EXPECT_THAT(started, HasSubstr(R"("ok":true)"));
    // Members of the target come as JSON; substr(1, 32) leaves out the opening quote and takes the
    // 32 characters of the id.
    const std::string own = memberOf(host.target, "host");
    host.activityUntil(own.substr(1, 32)); // it got in

    const std::filesystem::path process = processOf(program);
    const std::string session = memberOf(host.target, "session").substr(1, 32);
    const std::string assets = host.state() + "/assets/";
    // The order counts. `--verbose` is there twice, as the person's own argument is kept beside
    // the host's, and the settings turn into `--permission-mode plan` and, at the end,
    // `--model=opus`.
    EXPECT_THAT(entriesOf(process / "cmdline"),
                ElementsAre(program, "--print", "--input-format", "stream-json", "--output-format", "stream-json",
                            "--verbose", "--permission-mode", "plan", "--permission-prompts", "host",
                            "--permission-prompt-tool", "stdio", "--include-partial-messages", "--verbose", "--add-dir",
                            assets + session, "--append-system-prompt", StartsWith("You are running inside Korvo."),
                            "--plugin-dir", assets + "agent-plugin", "--mcp-config",
                            fmt::format(R"({{"mcpServers":{{"korvo":{{"type":"stdio","command":"{}","args":["agent","mcp"]}}}}}})",
                                        testing::builtProgram("korvo-host")),
                            "--model=opus"));
    const auto environment = entriesOf(process / "environ");
    std::vector<std::string> names;
    for (const std::string& variable : environment)
        names.push_back(variable.substr(0, variable.find('=')));
    EXPECT_THAT(names, IsSubsetOf({"HOME", "PATH", "LANG", "LC_ALL", "TERM", "TMPDIR", "USER", "LOGNAME",
                                   "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME", "KORVO_AGENT",
                                   "KORVO_AGENT_TOKEN", "KORVO_AGENT_SOCKET", "KORVO"}));
    EXPECT_EQ(valueOf(environment, "KORVO_AGENT"),
              fmt::format("{}/{}/{}", own.substr(1, 32), session,
                          memberOf(host.target, "incarnation").substr(1, 32)));
    EXPECT_EQ(std::filesystem::read_symlink(process / "cwd"), host.project());
}

TEST(Launches, GiveAcpAgentsTheNameAndTheArgumentsThatTheyAreKnownBy)
{
    RunningHost host;
    const std::string agent = host.project() + "/goose";
    testing::putStandInAgent(host.project() + "/tool", RunningHost::acpOpening());
    std::filesystem::create_symlink("tool", agent); // which sees by its name what it is to be
    host.serve();
    // Arguments of the person replace the default `acp` rather than follow it: the second round
    // expects `mine` alone.
    for (const auto& [more, argument] : {std::pair{"", "acp"}, {R"(,"arguments":["mine"])", "mine"}}) {
        EXPECT_THAT(host.start(fmt::format(R"("provider":"acp","executable":"{}","project":"{}"{})", agent,
                                           host.project(), more)),
                    HasSubstr(R"("ok":true)"));
        EXPECT_THAT(entriesOf(processOf(agent) / "cmdline"), ElementsAre(agent, argument));
        // Both rounds run the same path, so the first process has to be gone before processOf
        // looks for the second.
        host.tell(R"("op":"session.kill")");
        host.statusUntil(R"("session_state":"ended")");
    }
    EXPECT_THAT(host.tell(R"("op":"session.resume","resume_provider":"codex")"),
                HasSubstr(R"("ResumeNotSupported","not_dispatched":true,"detail":{"kind":"acp"})"));
}

TEST(Launches, JudgeAProgramAnewOnceItIsReplaced)
{
    RunningHost host;
    host.serve();
    const std::string program = host.project() + "/claude";
    // Counts up so that each of the nine starts is a new command and none a repeat.
    int command = 0;
    const auto start = [&] {
        return host.ask(fmt::format(R"("op":"session.start","command_id":"{}","provider":"claude","executable":"{}",)"
                                    R"("project":"{}")",
                                    ++command, program, host.project()));
    };
    for (const auto& [version, refusal] : {std::pair{"2.1.1", "ProviderVersionOlder"},
                                           {"3.0.0", "ProviderVersionOutOfRange"},
                                           {"soon", "ProviderVersionUnavailable"},
                                           {"2.1.303", "ProviderConformanceFailed"}}) { // knows no option
        testing::putStandInAgent(program, fmt::format("[--version]\n> {} (Claude Code)\nexit 0\n", version));
        for (int time = 0; time < 2; ++time)
            EXPECT_THAT(start(), HasSubstr(fmt::format(R"("error":"{}","not_dispatched":true)", refusal)));
    }
    // Same path, other program: an earlier refusal mustn't stick to the path.
    testing::putClaudeCode(program, "");
    EXPECT_THAT(start(), HasSubstr(R"("ok":true)"));
}

TEST(Launches, GiveWalledInAgentsAHomeOfTheirOwnAndAWayToTheHost)
{
    RunningHost host;
    const testing::TemporaryFolder project;
    // Says two things in one line: `entered` is the `ok` of the host's reply to the token, and
    // HOME is what the agent itself sees. The text awaited below needs both to be right.
    testing::putStandInAgent(project / "agent", std::string(RunningHost::acpOpening()) + R"(
        < "method":"session/prompt"
        take id id
        connect ${KORVO_AGENT_SOCKET}
        ask {"id":"a1","op":"hello","agent_token":"${KORVO_AGENT_TOKEN}"}
        take entered ok
        > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"${entered} in ${HOME}"}}}}
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}})");
    host.serve({"--session-confinement", "state"});
    const std::string started =
        host.start(fmt::format(R"("provider":"acp","executable":"{}","project":"{}","data":"Hi")", project / "agent",
                               project.path().string()));
    EXPECT_THAT(started, HasSubstr(R"("ok":true)"));
    const std::string home = host.state() + "/session-home-" + memberOf(host.target, "session").substr(1, 32);
    host.activityUntil("true in " + home);
    EXPECT_EQ(std::filesystem::status(home).permissions(), std::filesystem::perms::owner_all);

    testing::putClaudeCode(project / "claude", visitor());
    EXPECT_THAT(host.start(fmt::format(R"("provider":"claude","executable":"{}","project":"{}","data":"Hi")",
                                       project / "claude", project.path().string())),
                HasSubstr(R"("ok":true)"));
    host.activityUntil(fmt::format(R"("text":{})", memberOf(host.target, "host")));

    host.start(R"("practice":true,"data":"Hello")");
    host.activityUntil(R"("role":"assistant")");
}

TEST(Launches, SucceedWhileAnUpdateReplacesTheHostsProgram)
{
    struct Case {
        const char* provider;
        std::string_view confinement;
        std::function<void(const std::string& program, const std::string& update)> replace;
    };
    // By rename the path leads to another file at once; after remove it leads to none. The daemon
    // runs on from the old file in either case.
    const Case cases[] = {
        {"acp", "state", [](const auto& program, const auto& update) { std::filesystem::rename(update, program); }},
        {"claude", "none", [](const auto& program, const auto&) { std::filesystem::remove(program); }}, // half-way
    };
    for (const auto& [provider, confinement, replace] : cases) {
        const testing::TemporaryFolder place;
        const testing::TemporaryFolder project;
        testing::putStandInAgent(project / "acp", RunningHost::acpOpening());
        testing::putClaudeCode(project / "claude", "");
        for (const char* const name : {"korvo-host", "update"})
            std::filesystem::copy_file(testing::builtProgram("korvo-host"), place / name);
        testing::Program daemon(
            {place / "korvo-host", "--state-dir", place / "state", "--session-confinement", std::string(confinement)},
            {.environment = {"LC_ALL=C", "HOME=" + place.path().string()}});
        // Without this wait the file could be gone before the daemon has started from it.
        daemon.waitForLine("listening on " + (place / "state"));

        replace(place / "korvo-host", place / "update");
        EXPECT_THAT(testing::LocalClient(place / "state/host.sock")
                        .call(fmt::format(R"({{"id":"1","op":"session.start","command_id":"c","provider":"{}",)"
                                          R"("executable":"{}","project":"{}"}})",
                                          provider, project / provider, project.path().string())),
                    HasSubstr(R"("state":"dispatched")"));
        daemon.signal(SIGTERM);
        EXPECT_EQ(daemon.wait(), 0);
    }
}

// It may run once the store knows of it, and not before: the next daemon would run it again.
TEST(Launches, RunAProgramOnceWhereverTheDaemonIsKilled)
{
    const testing::TemporaryFolder place;
    const std::string fatalStep = place / "step";
    const auto environment = testing::preloading("fatal-steps.so", "FATAL_STEP=" + fatalStep);
    RunningHost host;
    host.serve({}, environment);
    const std::string agent = host.project() + "/agent";
    testing::putStandInAgent(agent + "-itself", RunningHost::acpOpening());
    // Each run adds one line break to the file before the real agent takes over the process, so
    // the size of the file in bytes is the number of runs.
    std::ofstream(agent) << "#!/bin/sh\necho >>\"$0-runs\"\nexec \"$0-itself\"\n";
    std::filesystem::permissions(agent, std::filesystem::perms::owner_all);
    int step = 0;
    // Round 1 has the daemon killed at its first step, round 2 at its second, and so on, until it
    // gets through to a reply. The command id changes with the step, so rounds don't meet each
    // other's receipts.
    for (bool isAnswered = false; !isAnswered;) {
        std::filesystem::remove(agent + "-runs");
        const std::string start = fmt::format(R"({{"id":"1","op":"session.start","command_id":"start-{}",)"
                                              R"("provider":"acp","executable":"{}","project":"{}"}})",
                                              ++step, agent, host.project());
        testing::LocalClient person(host.socket());
        // Names the process and the step. The id is read in each round, as every round ends with a
        // new daemon.
        std::ofstream(fatalStep) << host.daemon().id() << ' ' << step;
        person.send(start);
        isAnswered = person.receive().has_value();
        std::filesystem::remove(fatalStep);

        // Also after a reply, so the last round checks that an answered start isn't run again.
        host.crash();
        host.serve({}, environment);
        const std::string again = testing::LocalClient(host.socket()).call(start);
        std::error_code never;
        const auto runs = std::filesystem::file_size(agent + "-runs", never);
        // The repeat to the next daemon sets the bound: at most one run if it's ok, none if it
        // isn't. A missing file counts as 0, since `never` is set then.
        EXPECT_LE(never ? 0 : runs, again.contains(R"("ok":true)") ? 1 : 0) << step << ' ' << again;
    }
    // The file is removed at the start of each round, so this is the run of the last one; without
    // it the counts above could all be 0.
    EXPECT_TRUE(std::filesystem::exists(agent + "-runs"));
    EXPECT_GT(step, 4) << "it was killed before the start was stored, flushed, let run and settled";
}

TEST(Launches, LetPracticeBeginAnewEachTime)
{
    RunningHost host;
    host.serve();
    host.start(R"("practice":true,"data":"Hello")");
    host.activityUntil(R"("role":"assistant")");
    host.tell(R"("op":"session.kill")");
    host.statusUntil(R"("session_state":"ended")");
    // Refused although the session has ended as asked; `next` names the command to use instead.
    EXPECT_THAT(host.tell(R"("op":"session.resume")"),
                HasSubstr(R"("ResumeUnavailable","not_dispatched":true,"detail":{"kind":"practice","next":"session.start"})"));
}

} // namespace
} // namespace korvo
