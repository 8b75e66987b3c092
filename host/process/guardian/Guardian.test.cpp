/*
 * Tests guardians with real processes, signals and files. The binary is run again for the other
 * parts, chosen in a constructor before `main`. `GuardedHost` is a host inside the test process,
 * while `hostCommand` runs one in a process of its own that can be killed. Most takeovers go the
 * same way: the first host prints its guardian's pid and is killed and reaped, then a
 * `GuardedHost` on the same state directory claims the run with a higher epoch and the right key.
 * Whether a program ran at all is told by a marker file.
 */
#include "host/process/guardian/Guardian.h"

#include "base/testing/BusService.h"
#include "base/testing/MessageBus.h"
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "host/platform/ErrorOutput.h"
#include "host/platform/ProcessRegistry.h"
#include "host/process/SessionProcess.h"
#include "host/process/guardian/GuardianMessage.h"
#include "host/process/testing/Agent.h"
#include "host/process/testing/GuardedHost.h"

#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <poll.h>
#include <sstream>
#include <sys/resource.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using namespace korvo::testing;

// Guardians are this test program, run again.
__attribute__((constructor)) void actAsTold(int count, char** values, char**)
{
    // Has to return when the words name no part, or the tests themselves would never start.
    actAsToldBy(count, values);
}

core::IncarnationId runNumber(Byte number)
{
    core::IncarnationId run;
    // Filled with one byte, so different numbers can't give the same run. `keyOf` of another run
    // serves as a wrong key.
    run.value.fill(number);
    return run;
}

// Resolved here because a shell that opened /proc/self/exe would find itself.
const std::string self = std::filesystem::read_symlink("/proc/self/exe");

pid_t guardianOf(Program& host)
{
    // "guardian " has 9 characters, so "guardian 4711" gives 4711. The wait also makes sure that
    // the host has got as far as having a guardian.
    return std::stoi(host.waitForLine("guardian ").substr(9));
}

bool isGone(pid_t process)
{
    // Stricter than having ended: a process that still has a snapshot isn't gone, even if
    // `hasEnded` is true.
    return !korvo_host_process_snapshot(process);
}

class GuardianTest : public ::testing::Test {
protected:
    Result<AdoptedAgent> adopt(std::uint64_t epoch, const GuardianKey& key)
    {
        // Request, proof and adoption, in this order. The first that fails gives the error, which
        // lets tests look at a refusal.
        auto claim = TRY(korvo_host_guardian_request(run, epoch));
        TRY(korvo_host_guardian_prove(claim, key));
        return korvo_host_guardian_adopt(std::move(claim));
    }

    // As an agent that this test has started itself.
    Result<Spawned> adopted(std::uint64_t epoch = 6)
    {
        // The default epoch is 6, one above that of the first host. The last member stays empty,
        // for there is no start to follow: the agent is already running.
        auto agent = TRY(adopt(epoch, keyOf(run)));
        return Spawned{agent.guardian, std::move(agent.connection), {}};
    }

    std::string state() const { return folder.path(); }
    // Lies outside the state directory, so that it can't disturb the checks that `processes` is
    // empty.
    std::string marker() const { return other / "ran"; }

    const TemporaryFolder folder;
    const TemporaryFolder other;
    const core::IncarnationId run = runNumber(0xa1);
};

TEST_F(GuardianTest, GuardsAnAgentFromItsStartToItsEnd)
{
    GuardedHost host(state());
    Agent agent(host.start(run, Connection::stream, {"/bin/sh", "-c", "read line; echo got $line; exit 7"}));
    // The agent is spawned but not released. Until the guardian is ready there is nothing that a
    // later host could find.
    EXPECT_EQ(korvo_host_guardian_status(run)->state, GuardianState::none);
    ASSERT_EQ(release(agent.process()), GateState::open);
    EXPECT_EQ(agent.startStatus(), SpawnStatus::running);
    EXPECT_EQ(korvo_host_guardian_list().value(), std::vector{run});
    // Forgetting would remove the traces of an agent that is still alive, so it is refused until
    // the exit status is there.
    EXPECT_EQ(korvo_host_guardian_forget(run).error(), Error::Busy);
    agent.write("it\n");
    EXPECT_EQ(agent.readToEnd(), "got it\n");
    EXPECT_EQ(agent.wait(), 7);
    EXPECT_EQ(korvo_host_guardian_status(run)->exitStatus, 7);
    ASSERT_TRUE(korvo_host_guardian_forget(run));
    // Neither the lease nor anything else of the run may stay behind.
    EXPECT_TRUE(std::filesystem::is_empty(state() + "/processes"));
}

TEST_F(GuardianTest, NeverRunsACancelledAgent)
{
    GuardedHost host(state());
    for (const bool isLate : {false, true}) {
        const auto agent = host.start(run, Connection::stream, {"/usr/bin/touch", marker()}).value();
        // The late case waits until the guardian has answered at the gate, but doesn't go on to
        // the last step. By then there may be files to clean up; in the early case perhaps none.
        if (isLate) {
            ASSERT_EQ(korvo_host_spawn_advance(agent.process), GateState::waiting);
            waitFor(korvo_host_spawn_gate(agent.process), POLLIN);
        }
        korvo_host_spawn_cancel(agent.process);
        // Cancelling doesn't wait for the end, so the guardian is reaped in a loop until the host
        // no longer manages it.
        waitUntil([&] {
            korvo_host_spawn_reap_cancelled();
            return !korvo_host_guardian_managed(agent.process);
        });
        EXPECT_FALSE(std::filesystem::exists(marker()));
        EXPECT_TRUE(std::filesystem::is_empty(state() + "/processes"));
    }
}

TEST_F(GuardianTest, NeverRunsAnAgentWhoseHostDiedBeforeTheLastWord)
{
    // A killed host closes its end of the gate. Whoever waits there, the guardian for `start` or
    // the agent's process for `run`, reads an end instead of a byte and gives up.
    for (const std::string_view stage : {"new", "asked", "ready"}) {
        Program host(hostCommand(state(), run, stage, Connection::stream, {"/usr/bin/touch", marker()}));
        const pid_t guardian = guardianOf(host);
        host.signal(SIGKILL);
        waitUntil([&] { return isGone(guardian); });
        EXPECT_FALSE(std::filesystem::exists(marker())) << stage;
    }
}

TEST_F(GuardianTest, RefusesAProgramThatWasReplaced)
{
    const std::string program = other / "agent";
    std::filesystem::copy_file("/usr/bin/touch", program);
    // Opened before the exchange. The new file has the same name and the same content, so only its
    // identity differs, and that must be enough for a refusal.
    const FileDescriptor opened(::open(program.c_str(), O_RDONLY | O_CLOEXEC));
    std::filesystem::copy_file("/usr/bin/touch", program + "2");
    std::filesystem::rename(program + "2", program);
    GuardedHost host(state());
    Agent agent(host.start(run, Connection::stream, {program, marker()}, opened.get()));
    // The result isn't checked, because the refusal comes at the exec, after the gate.
    release(agent.process());
    EXPECT_EQ(agent.startStatus(), SpawnStatus::failed);
    // Not 127: a stale program counts as one that wasn't started.
    EXPECT_EQ(agent.wait(), 126);
    EXPECT_FALSE(std::filesystem::exists(marker()));
}

TEST_F(GuardianTest, HandsAConversationToTheNextHost)
{
    Program first(hostCommand(state(), run, "running", Connection::stream, {self, "practice-agent"}));
    const pid_t guardian = guardianOf(first);
    first.signal(SIGKILL);
    // Reaped before the next host begins, so that the two can't compete for the authority.
    first.wait();

    GuardedHost host(state());
    ASSERT_EQ(korvo_host_guardian_list().value(), std::vector{run});
    Agent agent(adopted());
    // What an adopted agent is waited for and killed by is its guardian's pid, not that of the
    // program.
    EXPECT_EQ(agent.process(), guardian);
    agent.write(R"({"type":"control_request","request_id":"r","request":{"subtype":"initialize"}})"
                "\n"
                R"({"type":"user"})"
                "\n");
    // The agent answers on the connection that the guardian kept open while there was no host.
    agent.readUntil(R"("can_use_tool")");
    ASSERT_TRUE(korvo_host_kill(agent.process()));
    agent.readToEnd();
    // 128 + 9, the way a shell reports death by SIGKILL.
    EXPECT_EQ(agent.wait(), 137);
}

TEST_F(GuardianTest, HandsAShellInItsTerminalToTheNextHost)
{
    // `mine` exists only in the memory of this shell. If "kept" comes back after the handover, it
    // is the same process and not one started anew. Echo is off, so the answer isn't mixed with
    // what the test types.
    Program first(hostCommand(state(), run, "running", Connection::terminal,
                              {"/bin/sh", "-c", "stty -echo; mine=kept; read line; echo $mine; read line; exit 3"}));
    guardianOf(first);
    first.signal(SIGKILL);
    first.wait();

    GuardedHost host(state());
    Agent agent(adopted());
    ASSERT_TRUE(korvo_host_resize(agent.connection(), 100, 30));
    EXPECT_TRUE(isTerminalAttached(agent.connection()));
    // Ends the first `read`; the newline further down ends the second, after which the shell exits
    // with 3.
    agent.write("\n");
    agent.readUntil("kept");
    agent.write("\n");
    agent.readToEnd();
    EXPECT_EQ(agent.wait(), 3);
}

TEST_F(GuardianTest, RefusesWhoeverIsNotTheNextHost)
{
    Program first(hostCommand(state(), run, "running", Connection::stream, {"/bin/cat"}));
    guardianOf(first);
    first.signal(SIGKILL);
    first.wait();

    // Opens the registry alone. Whoever can reach the guardian's socket but doesn't hold the
    // authority gets no message to prove anything with.
    const FileDescriptor directory(::open(state().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ASSERT_TRUE(korvo_host_processes_begin(directory.get(), state()));
    const auto claim = korvo_host_guardian_request(run, 6).value();
    waitFor(claim.socket.get(), POLLIN);
    EXPECT_FALSE(readGuardianMessage(claim.socket.get())) << "without the authority";
    // The registry belongs to the process, so it is closed before `GuardedHost` opens it again.
    korvo_host_processes_end();

    GuardedHost host(state());
    // Both refusals must leave the guardian waiting, or the adoption after them would fail.
    EXPECT_FALSE(adopt(5, keyOf(run))) << "with the last host's epoch";
    EXPECT_FALSE(adopt(6, keyOf(runNumber(7)))) << "with a wrong key";
    Agent agent(adopted());
    // Epoch 7 would be high enough, but a guardian with a living host takes no other. The first
    // connection must survive the attempt.
    EXPECT_EQ(adopt(7, keyOf(run)).error(), Error::Busy);
    agent.write("still there\n");
    agent.readUntil("still there");
}

TEST_F(GuardianTest, IsNoHostForTheAgentItself)
{
    // After `-c` the shell takes the next words as `$0` and `$1`, here this binary and the state
    // directory. By `exec` the claim comes from the guarded process itself.
    Program first(hostCommand(state(), run, "running", Connection::stream,
                              {"/bin/sh", "-c", "read line; exec \"$0\" claim-authority \"$1\"", self, state()}));
    guardianOf(first);
    first.signal(SIGKILL);
    first.wait();
    // Optional, so that the host can go while its agent stays.
    std::optional<GuardedHost> host(state());
    Agent agent(adopted());
    host.reset(); // the authority is free, and the guardian waits
    agent.write("\n");
    EXPECT_EQ(agent.readToEnd(), "AccessDenied\n");
    // The agent has ended by now, but its status can be asked for only with a host.
    host.emplace(state());
    EXPECT_EQ(agent.wait(), 0);
}

TEST_F(GuardianTest, HandsOverWhatAnAgentSaysOfItsTroubles)
{
    GuardedHost host(state());
    // No program was opened beforehand, hence -1. The 0 is the number under which the error output
    // is fetched at the end.
    Agent agent(host.start(run, Connection::stream, {"/bin/sh", "-c", "echo trouble >&2; echo said; exit 4"}, -1, 0));
    release(agent.process());
    agent.readToEnd();
    EXPECT_EQ(agent.wait(), 4);
    EXPECT_EQ(korvo_host_agent_stderr_take(0), "trouble\n");
}

TEST(SessionProcess, TellsWhenDescriptorsRanOut)
{
    rlimit limit{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &limit), 0);
    // Descriptors 0 to 2 stay usable, but no new one can be opened. The hard limit is kept, since
    // an ordinary user couldn't raise it again.
    const rlimit few{.rlim_cur = 3, .rlim_max = limit.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
    const auto spawned = spawnSessionProcess({.program = {.program = "/bin/true", .arguments = {"true"}}});
    // Restored before the result is looked at, because a failing check may itself need a
    // descriptor.
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &limit), 0);
    EXPECT_EQ(spawned.error(), Error::SystemFdQuotaExceeded);
}

TEST_F(GuardianTest, EndsAnAgentThatNobodyTakesOver)
{
    // The guardian gets the short waiting time from its host's environment, so the test needn't
    // last as long as usual.
    Program first(hostCommand(state(), run, "running", Connection::stream, {"/bin/sleep", "1000"}),
                  {.environment = {"KORVO_GUARDIAN_ADOPTION_SECONDS=1"}});
    const pid_t guardian = guardianOf(first);
    first.signal(SIGKILL);
    first.wait();
    waitUntil([&] { return isGone(guardian); });
    GuardedHost host(state());
    // The guardian is gone, yet its record tells the new host how the agent ended: by SIGTERM, so
    // 143.
    const auto status = korvo_host_guardian_status(run).value();
    EXPECT_EQ(status.state, GuardianState::exited);
    EXPECT_EQ(status.exitStatus, 128 + SIGTERM);
}

TEST_F(GuardianTest, WaitsAsLongAsARightfulHostLives)
{
    Program first(hostCommand(state(), run, "running", Connection::stream, {"/bin/cat"}),
                  {.environment = {"KORVO_GUARDIAN_ADOPTION_SECONDS=1"}});
    const pid_t guardian = guardianOf(first);
    first.signal(SIGKILL);
    first.wait();
    // Holds the authority but never adopts the agent, which should be enough to keep the guardian
    // waiting.
    GuardedHost host(state());
    // Three times the waiting time of one second. The loop stops earlier if the guardian ends, and
    // the check after it then fails.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(3);
    waitUntil([&] { return std::chrono::steady_clock::now() > end || isGone(guardian); });
    EXPECT_FALSE(isGone(guardian));
    ASSERT_TRUE(korvo_host_guardian_retire_unavailable());
    waitUntil([&] { return isGone(guardian); });
}

TEST_F(GuardianTest, EndsEverythingThatAnAgentStarted)
{
    GuardedHost host(state());
    // The inner `sleep` gets a session of its own and loses its parent, so neither a signal to the
    // group nor one to the session would reach it. It does fall to the guardian, which adopts
    // orphans.
    Agent agent(host.start(run, Connection::stream,
                           {"/bin/sh", "-c", "setsid sh -c 'setsid sleep 1000 & echo $!' & sleep 1000"}));
    release(agent.process());
    const pid_t escaped = std::stoi(agent.readUntil("\n"));
    ASSERT_TRUE(korvo_host_kill(agent.process()));
    EXPECT_EQ(agent.wait(), 137);
    // Checked without waiting: when the guardian's status is there, everything must be gone
    // already.
    EXPECT_TRUE(isGone(escaped));
}

TEST_F(GuardianTest, LeavesTheAgentOfAKilledGuardianToBeContained)
{
    // `$0` is the marker here, which receives the pid of the `sleep`.
    Program first(hostCommand(state(), run, "running", Connection::stream,
                              {"/bin/sh", "-c", "sleep 1000 & echo $! > \"$0\"; wait", marker()}));
    const pid_t guardian = guardianOf(first);
    std::string left;
    waitUntil([&] { return static_cast<bool>(std::getline(std::ifstream(marker()), left)); });
    first.signal(SIGKILL);
    first.wait();
    // Killed this way it can neither end its agent nor write a record, so the lease is all that is
    // left.
    ASSERT_EQ(::kill(guardian, SIGKILL), 0);
    waitUntil([&] { return isGone(guardian); });

    GuardedHost host(state());
    // By default only runs with a guardian are listed. With `true` the one that was left behind
    // appears as well.
    EXPECT_TRUE(korvo_host_guardian_list()->empty());
    EXPECT_EQ(korvo_host_guardian_list(true).value(), std::vector{run});
    // Succeeds without killing, as a lease that doesn't fit the key gives no right to end the
    // processes it names.
    ASSERT_TRUE(korvo_host_guardian_contain(run, keyOf(runNumber(9))));
    EXPECT_FALSE(isGone(std::stoi(left))) << "its key is another";
    ASSERT_TRUE(korvo_host_guardian_contain(run, keyOf(run)));
    waitUntil([&] { return isGone(std::stoi(left)); });
    ASSERT_TRUE(korvo_host_guardian_forget(run));
}

TEST_F(GuardianTest, IsMissedOnlyWhenItsAgentIsGoneToo)
{
    // `exec` keeps the pid, so the printed number is that of the `sleep`.
    Program first(hostCommand(state(), run, "running", Connection::stream,
                              {"/bin/sh", "-c", "echo $$; exec sleep 1000"}));
    const pid_t guardian = guardianOf(first);
    first.signal(SIGKILL);
    first.wait();
    GuardedHost host(state());
    Agent agent(adopted());
    const pid_t left = std::stoi(agent.readUntil("\n"));
    ASSERT_EQ(::kill(guardian, SIGKILL), 0);
    waitUntil([&] { return isGone(guardian); });
    // Nobody is left to know the exit status, hence -1. It may be given only once the agent itself
    // has ended.
    EXPECT_EQ(agent.wait(), -1);
    const auto rest = korvo_host_process_snapshot(left);
    // The process may still be listed until its new parent reaps it, so having ended is enough.
    EXPECT_TRUE(!rest || rest->hasEnded());
}

TEST_F(GuardianTest, IsMissedOnlyWhenNothingIsLeftOfItsEndedAgent)
{
    Program first(hostCommand(state(), run, "running", Connection::stream,
                              {"/bin/sh", "-c", "sleep 1000 & echo $$ $!; wait"}));
    const pid_t guardian = guardianOf(first);
    first.signal(SIGKILL);
    first.wait();
    GuardedHost host(state());
    Agent agent(adopted());
    std::istringstream said(agent.readUntil("\n"));
    pid_t shell = 0;
    pid_t left = 0;
    ASSERT_TRUE(said >> shell >> left);
    // The guardian goes first, so that it can't notice the end of the shell and clean up. What
    // remains is a `sleep` whose guardian and parent are both gone.
    for (const pid_t killed : {guardian, shell}) {
        ASSERT_EQ(::kill(killed, SIGKILL), 0);
        waitUntil([&] { return isGone(killed); });
    }
    EXPECT_EQ(agent.wait(), -1);
    // The missing status may not be reported while a descendant still lives.
    EXPECT_TRUE(isGone(left));
}

TEST_F(GuardianTest, EndsWhenItsDirectoryIsMoved)
{
    // A folder inside the temporary one, so that it can be renamed without disturbing the cleanup.
    const std::string directory = other / "state";
    std::filesystem::create_directory(directory);
    std::filesystem::permissions(directory, std::filesystem::perms::owner_all);
    Program first(hostCommand(directory, run, "running", Connection::stream, {"/bin/cat"}));
    const pid_t guardian = guardianOf(first);
    std::filesystem::rename(directory, directory + "2");
    // The host is alive here, so only the move can be the cause. Having ended is enough, since the
    // host may not have reaped the guardian yet.
    waitUntil([&] {
        const auto process = korvo_host_process_snapshot(guardian);
        return !process || process->hasEnded();
    });
}

TEST_F(GuardianTest, AsksForAScopeOfItsOwnBeforeItIsReady)
{
    const MessageBus bus;
    std::string asked;
    // Plays systemd on a private bus, so the test needs no running service manager and changes
    // nothing in a real one.
    const BusService manager(bus.address(), "org.freedesktop.systemd1", "/org/freedesktop/systemd1",
                             {{"StartTransientUnit", [&](sd_bus_message* call) {
                                   // The first argument of the call is the name of the unit. The
                                   // reply is an object path, as the caller expects a job.
                                   const char* name = "";
                                   sd_bus_message_read(call, "s", &name);
                                   asked = name;
                                   return sd_bus_reply_method_return(call, "o", "/org/freedesktop/systemd1/job/1");
                               }}});
    // Gives the address to the guardian, which is another process. systemd sets INVOCATION_ID for
    // its services, so with it the host looks like one while it starts the agent.
    std::ofstream(state() + "/service-bus") << bus.address();
    ::setenv("INVOCATION_ID", "1", 1);
    GuardedHost host(state());
    Agent agent(host.start(run, Connection::stream, {"/bin/true"}));
    ::unsetenv("INVOCATION_ID");
    ASSERT_EQ(release(agent.process()), GateState::open);
    // An open gate means that the guardian was ready, so the request must have arrived by now.
    EXPECT_EQ(asked, "korvo-agent-" + run.text() + ".scope");
    EXPECT_EQ(agent.wait(), 0);
}

} // namespace
} // namespace korvo::host
