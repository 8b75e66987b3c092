/*
 * Builds real walls around small shell scripts, which tell by their output what they can see and
 * reach. For the tests with an agent, this same program is started again as a host that launches a
 * guardian; in three of them it is then killed, and a GuardedHost in the test's own process adopts
 * the guardian, which puts the agent's connection into the test's hands. The other tests start a
 * probe or ask for a program's parts directly.
 */
#include "host/process/guardian/Walls.h"

#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "host/platform/Sockets.h"
#include "host/process/testing/Agent.h"
#include "host/process/testing/GuardedHost.h"

#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using namespace korvo::testing;
namespace files = std::filesystem;

// As the words after "-c" begin at $0, that is the state directory, and $1 is a folder the agent
// has no business in. Each check prints only when it succeeds, so a place that is well hidden
// leaves no line. The two reads before the trap hold the script until the test has put up a new
// socket and has seen it connect.
constexpr const char* lookAround = R"sh(
exists() { [ -e "$1" ] && echo "$2"; }
exists "$0/host.sqlite" "the store"
exists "$0/processes" "the guardians"
exists "$1/secret" "somebody else's file"
exists /etc/shadow passwords
exists /run/user "the person's services"
[ "$(ls -d /proc/[0-9]* | wc -l)" -gt 12 ] && echo "others' processes"
[ -n "$(find /proc -path '/proc/[0-9]*' -prune -o -type f -writable -print 2>/dev/null)" ] && echo "the kernel's settings"
touch "$HOME/own" work /tmp/mine && echo "its own places"
touch /usr/here "$0/assets/here" 2>/dev/null && echo "the system's files"
python3 -c 'import socket, sys; socket.socket(socket.AF_UNIX).connect("\0" + sys.argv[1])' "$1" 2>/dev/null &&
    echo "the person's display"
pwd
echo "the end"
read line
python3 -c 'import socket, sys; socket.socket(socket.AF_UNIX).connect(sys.argv[1])' "$0/agent.sock" && echo connected
read line
trap 'exit 9' TERM
echo waiting
while :; do read line; done
)sh";

// The folders are declared before the paths made from them, as members are initialised in that
// order.
class WallsTest : public ::testing::Test {
protected:
    void SetUp() override
    {
        // GuardedHost::start names this folder as HOME but doesn't create it, and confineGuardian
        // refuses a home that doesn't exist.
        files::create_directories(state + "/session-home-" + run.text());
        files::create_directories(project);
        std::ofstream(state + "/host.sqlite") << "store";
        std::ofstream(other / "secret") << "secret";
        files::permissions(state, files::perms::owner_all);
    }

    // With this variable GuardedHost::start asks for walls; without it the agent would run
    // unconfined and the tests would prove nothing.
    std::vector<std::string> environment() const { return {fmt::format("{}={}", projectVariable, project)}; }

    // Needs a living GuardedHost in this process. The 6 is one above the epoch that
    // GuardedHost::start gave the guardian. The result has no status descriptor, so
    // Agent::startStatus isn't for adopted agents. A failure on the way reaches the constructor of
    // Agent, which throws.
    Result<Spawned> adopted() const
    {
        auto claim = TRY(korvo_host_guardian_request(run, 6));
        TRY(korvo_host_guardian_prove(claim, keyOf(run)));
        auto agent = TRY(korvo_host_guardian_adopt(std::move(claim)));
        return Spawned{agent.guardian, std::move(agent.connection), {}};
    }

    const TemporaryFolder parent;
    const TemporaryFolder other;
    const TemporaryFolder work;
    const std::string state = parent / "state";
    const std::string project = work / "project";
    const core::IncarnationId run = core::IncarnationId::fromHex(std::string(32, 'c')).value();
};

// A service without a file, where the kernel can keep an agent from it.
FileDescriptor listenByName(const std::string& name)
{
    // With nobody listening, the script's attempt to connect fails all the same, and the expected
    // output stays right on older kernels.
    if (!canLeaveNamedServices())
        return {};
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // The first byte stays zero, which makes the name an abstract one that leaves no file.
    std::ranges::copy(name, address.sun_path + 1);
    // Abstract names are told apart by their length, with no zero at the end: seven characters
    // give 2 + 1 + 7 = 10. The size of the whole structure would make another name, which the
    // script wouldn't find.
    const auto size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + name.size());
    FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    EXPECT_EQ(::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), size), 0);
    EXPECT_EQ(::listen(socket.get(), 1), 0);
    return socket;
}

TEST_F(WallsTest, ShowAnAgentItsOwnPlacesAndNothingElse)
{
    const FileDescriptor display = listenByName(other.path());
    Program first(hostCommand(state, run, "running", Connection::stream,
                              {"/bin/sh", "-c", lookAround, state, other.path()}),
                  {.environment = environment()});
    first.waitForLine("guardian ");
    // SIGKILL leaves the host no chance to end its guardian in good order, so the guardian has to
    // outlast it and wait for the next daemon.
    first.signal(SIGKILL);
    first.wait();

    GuardedHost host(state);
    Agent agent(adopted());
    // Compares the whole output, so that one place too many fails the test as surely as a missing
    // one.
    EXPECT_EQ(agent.readUntil("the end\n"), "its own places\n" + project + "\nthe end\n");
    EXPECT_TRUE(files::exists(project + "/work"));

    // The new host's socket is another file than the one that was there when the walls were built.
    const auto listener = korvo_host_listen(state + "/agent/agent.sock").value();
    agent.write("\n");
    agent.readUntil("connected");
    agent.write("\n");
    // The script sets its trap before it says this. Stopped any earlier, it would die of the
    // signal and not end with 9.
    agent.readUntil("waiting");
    ASSERT_TRUE(korvo_host_stop(agent.process()));
    EXPECT_EQ(agent.wait(), 9) << "the agent's own status, not that of its walls";
}

TEST_F(WallsTest, LeaveAnAgentItsTerminal)
{
    // Opening /dev/tty works only for a process that still has its controlling terminal, so
    // "ready" already shows that the walls didn't take it away.
    Program first(hostCommand(state, run, "running", Connection::terminal,
                              {"/bin/sh", "-c", "trap 'echo interrupted; exit 5' INT; echo ready >/dev/tty; read line"}),
                  {.environment = environment()});
    first.waitForLine("guardian ");
    first.signal(SIGKILL);
    first.wait();
    GuardedHost host(state);
    Agent agent(adopted());
    agent.readUntil("ready");
    // The byte of Ctrl-C, which the terminal turns into a SIGINT for its foreground processes.
    // This reaches the script only if it still belongs to the terminal's session.
    agent.write("\x03");
    agent.readUntil("interrupted");
    EXPECT_EQ(agent.wait(), 5);
}

TEST_F(WallsTest, ShowAServerToWhatStartsIt)
{
    const std::string server = other / "server";
    std::ofstream(server) << "#!/bin/sh\necho served\nread line\n";
    files::permissions(server, files::perms::owner_all);
    // The shell takes its second word, "opencode-server", for a script in the project. That is
    // also the word by which partsOfAgent knows that the third one is a program to show; lying in
    // `other`, the server would otherwise be hidden.
    std::ofstream(project + "/opencode-server") << "exec \"$1\"\n";
    Program first(hostCommand(state, run, "running", Connection::stream, {"/bin/sh", "opencode-server", server}),
                  {.environment = environment()});
    first.waitForLine("guardian ");
    first.signal(SIGKILL);
    first.wait();
    GuardedHost host(state);
    Agent agent(adopted());
    EXPECT_EQ(agent.readUntil("served\n"), "served\n");
}

TEST_F(WallsTest, KeepAnAgentFromStartingWithoutThem)
{
    // Without its home the session can't be walled in. The project is there and could be written
    // to, so a file in it would give away an agent that ran regardless.
    files::remove(state + "/session-home-" + run.text());
    Program host(hostCommand(state, run, "running", Connection::stream, {"/usr/bin/touch", project + "/ran"}),
                 {.environment = environment()});
    // "guardian " has nine characters, and the number of the process follows.
    const pid_t guardian = std::stoi(host.waitForLine("guardian ").substr(9));
    // Before the guardian has ended, a missing file would prove nothing, as the agent might still
    // be about to start.
    waitUntil([&] {
        const auto process = korvo_host_process_snapshot(guardian);
        return !process || process->hasEnded();
    });
    EXPECT_FALSE(files::exists(project + "/ran"));
}

TEST_F(WallsTest, LetAProgramBeLookedAtWithoutNetwork)
{
    EXPECT_TRUE(tryWalls());
    const std::string home = state + "/qualify-1";
    files::create_directory(home);
    // $0 is the state directory, in which the probe should find only its own home. The first two
    // lines of /proc/net/dev are headings; after them, a network namespace of its own lists just
    // the loopback device.
    Program probe({"/proc/self/exe", "confined-provider-probe", home, "/bin/sh", "-c",
                   "pwd; ls $0; tail -n +3 /proc/net/dev | cut -d: -f1", state});
    EXPECT_EQ(probe.readToEnd(), home + "\nqualify-1\n    lo\n");
    EXPECT_EQ(probe.wait(), 0);
}

TEST_F(WallsTest, LetAProgramSeeWhatItConsistsOf)
{
    const std::string modules = work / "lib/node_modules";
    files::create_directories(modules + "/agent/bin");
    // Doesn't begin with "#!", so the search for interpreters ends here.
    std::ofstream(work / "interpreter") << "binary";
    std::ofstream(modules + "/agent/bin/run.js") << "#!" + (work / "interpreter") + " --fast\n";
    files::create_symlink(modules + "/agent/bin/run.js", work / "agent");
    const std::vector<std::string> expected = {work / "agent", work / "interpreter", modules,
                                               modules + "/agent/bin/run.js"};
    auto parts = partsOfProgram(work / "agent");
    std::ranges::sort(parts);
    EXPECT_EQ(parts, expected);
    EXPECT_TRUE(partsOfProgram("/bin/sh").empty());
}

} // namespace
} // namespace korvo::host
