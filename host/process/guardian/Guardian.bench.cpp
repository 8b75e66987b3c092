/*
 * Measures with real processes how long an agent takes from its spawn to its first byte under a
 * guardian, and how long a new host needs to take over 256 agents whose host was killed. One
 * binary plays all the parts: a constructor reads the first word of the command line before `main`
 * and may turn the process into a guardian, a confined agent or the earlier host. `Host` sets up
 * the registry and the authority, then spawns, releases and adopts agents for both benchmarks. The
 * second also samples /proc to see what idle guardians cost.
 */
#include "base/testing/TemporaryFolder.h"
#include "host/platform/ProcessRegistry.h"
#include "host/platform/Resources.h"
#include "host/process/Confinement.h"
#include "host/process/OwnProgram.h"
#include "host/process/Spawn.h"
#include "host/process/guardian/Guardian.h"
#include "host/process/guardian/GuardianHandles.h"

#include <benchmark/benchmark.h>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <poll.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace korvo::host {
namespace {

// The earlier host starts runs 0 to 255 and the next one claims the same numbers, so both loops
// must use this one count.
constexpr std::uint64_t mostAgents = 256;

void awaitInput(int descriptor)
{
    // A hang-up ends the wait too, since poll reports it unasked. Whoever reads afterwards has to
    // tell a byte from an end.
    pollfd awaited{.fd = descriptor, .events = POLLIN, .revents = 0};
    while (::poll(&awaited, 1, -1) != 1) {
    }
}

core::IncarnationId runNumber(std::uint64_t number)
{
    // The same number gives the same run in another process, which is how the next host can name
    // what the earlier one started.
    core::IncarnationId run;
    storeBigEndian(run.value.data(), number);
    return run;
}

// As much of a host as guardians need.
class Host {
public:
    explicit Host(const std::string& state) : directory_(openEntry(AT_FDCWD, state, O_RDONLY | O_DIRECTORY))
    {
        // The registry must be open before the authority is claimed. These calls take no object,
        // so what they set up belongs to the whole process.
        korvo_resource_policy();
        korvo_host_processes_begin(directory_.get(), state).value();
        korvo_host_guardian_authority_begin().value();
    }
    ~Host() { korvo_host_processes_end(); }

    Spawned start(std::uint64_t number, SessionStart session)
    {
        const std::string run = runNumber(number).text();
        session.guardian.incarnation = run;
        // `takeOver` claims with 2, because a guardian refuses a claim with the epoch that it
        // already has.
        session.guardian.epoch = 1;
        session.guardian.key = key_.bytes();
        return korvo_host_spawn_session(session).value();
    }

    static void letRun(const Spawned& agent)
    {
        // Leaves the loop on failure as well as on an open gate, so a failed agent shows only when
        // its connection is read.
        while (korvo_host_spawn_advance(agent.process) == GateState::waiting)
            awaitInput(korvo_host_spawn_gate(agent.process));
    }

    // As many at a time as the daemon does.
    std::vector<AdoptedAgent> takeOver(std::uint64_t count)
    {
        // The last round may be smaller: 256 agents make eight rounds of 32, while 40 would make
        // one of 32 and one of 8.
        constexpr std::uint64_t atOnce = 32;
        std::vector<AdoptedAgent> agents;
        for (std::uint64_t first = 0; first < count; first += atOnce) {
            // Three passes and not one loop per agent: once all requests of a round are out, the
            // guardians work on their answers side by side while the host serves one after the
            // other.
            std::vector<GuardianClaim> claims;
            for (std::uint64_t number = first; number < std::min(first + atOnce, count); ++number)
                claims.push_back(korvo_host_guardian_request(runNumber(number), 2).value());
            for (GuardianClaim& claim : claims) {
                awaitInput(claim.socket.get());
                korvo_host_guardian_prove(claim, key_).value();
            }
            for (GuardianClaim& claim : claims) {
                awaitInput(claim.socket.get());
                agents.push_back(korvo_host_guardian_adopt(std::move(claim)).value());
            }
        }
        return agents;
    }

private:
    const FileDescriptor directory_;
    const GuardianKey key_;
};

SessionStart shell(const char* script)
{
    return {.program = {.program = "/bin/sh", .arguments = {"sh", "-c", script}, .folder = "/"}};
}

// Starts all the agents that there can be, says so by a byte, and waits to be killed.
[[noreturn]] void beEarlierHost(const std::string& state)
{
    // This host's destructor never runs, so the state directory stays as a crash leaves it.
    Host host(state);
    std::vector<Spawned> agents;
    for (std::uint64_t number = 0; number < mostAgents; ++number)
        agents.push_back(host.start(number, shell("read line")));
    // Released only after all are spawned, so that the guardians get ready at the same time.
    for (const Spawned& agent : agents)
        Host::letRun(agent);
    (void)writeAll(STDOUT_FILENO, asBytes("1")).has_value();
    // `pause` returns after a handled signal, hence the loop.
    for (;;)
        ::pause();
}

// Guardians and the earlier host are this program, run again.
__attribute__((constructor)) void actAsTold(int count, char** values, char**)
{
    // Skips the program's own name, or nothing if the list is empty: with a count of 0 both ends
    // are `values`.
    const std::vector<std::string_view> words(values + std::min(count, 1), values + count);
    const std::string_view part = words.empty() ? "" : words[0];
    if (part == "guardian")
        ::_exit(runGuardian(words));
    if (part == "confined-agent")
        ::_exit(runConfinedAgent(words));
    if (part == "earlier-host")
        beEarlierHost(std::string(words[1]));
}

// From the spawn to the first byte of a program under a guardian, and in walls too; Process.bench.cpp has the same
// without one. Who has walls once has them for good, so they come last.
void startGuarded(benchmark::State& state)
{
    const testing::TemporaryFolder folder;
    const testing::TemporaryFolder project;
    const std::string root = folder / "state"; // no project may lie beside it
    const std::string session(32, 'a');
    const HomeScope home{.variable = "HOME", .folder = root + "/session-home-" + session};
    std::filesystem::create_directories(home.folder);
    // `create_directories` made this folder on the way with the usual mode, and the state is to be
    // open to its owner alone.
    std::filesystem::permissions(root, std::filesystem::perms::owner_all);
    const FileDescriptor projectFolder = openEntry(AT_FDCWD, project.path(), O_RDONLY | O_DIRECTORY);
    SessionStart start = shell("echo; read line");
    if (state.range(0) != 0) {
        korvo_host_session_confinement_level(root, 1).value();
        start.program.scope = &home;
        start.program.agentVariables = {"KORVO_AGENT=host/" + session + "/1", "KORVO=" + korvo_host_self_executable()};
        start.guardian.project = projectFolder.get();
    }
    Host host(root);
    std::uint64_t number = 0;
    bool didRun = true;
    for (auto _ : state) {
        auto agent = host.start(++number, start);
        Host::letRun(agent);
        // The script's bare `echo` sends one newline, which ends the measured time. Its `read
        // line` then keeps the shell alive until it is terminated with the clock stopped.
        awaitInput(agent.connection.get());
        state.PauseTiming();
        char byte = 0;
        // An agent that died at once also wakes the poll, but then the read gives 0 and the
        // measurement is rejected.
        didRun &= ::read(agent.connection.get(), &byte, 1) == 1;
        korvo_host_terminate(agent.process, std::move(agent.connection)).value();
        // Comes after the termination, as a run can't be forgotten while its agent lives.
        korvo_host_guardian_forget(runNumber(number)).value();
        state.ResumeTiming();
    }
    if (!didRun)
        state.SkipWithError("an agent didn't run");
}

// The number behind a name in a file of /proc.
double numberIn(pid_t process, const char* file, std::string_view name)
{
    std::ifstream lines(fmt::format("/proc/{}/{}", process, file));
    // Matches from the start of a line, so "voluntary_ctxt_switches:" doesn't find the line that
    // begins with "nonvoluntary". `atof` skips the blanks after the name. A process that is gone
    // gives 0.
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with(name))
            return std::atof(line.c_str() + name.size());
    return 0;
}

// All agents of a host that was killed. What their guardians take while nothing happens is counted afterwards.
void takeOver(benchmark::State& state)
{
    const testing::TemporaryFolder folder;
    std::array<int, 2> ready{};
    if (::pipe2(ready.data(), O_CLOEXEC) != 0)
        return state.SkipWithError("no pipe");
    const FileDescriptor reading(ready[0]);
    FileDescriptor writing(ready[1]);
    const pid_t earlier =
        startOwnProgram({"korvo-host", "earlier-host", folder.path()}, {}, std::array{-1, writing.get(), -1}).value();
    // With this copy closed, the death of the earlier host ends the wait below as a hang-up;
    // otherwise it would last forever.
    writing.reset();
    awaitInput(reading.get());
    ::kill(earlier, SIGKILL);
    ::waitpid(earlier, nullptr, 0);

    // Made only after the killed host was reaped, when that one can no longer hold the authority.
    Host host(folder.path());
    std::vector<AdoptedAgent> agents;
    for (auto _ : state)
        agents = host.takeOver(mostAgents);

    constexpr double rest = 30; // seconds
    const auto countWakeUps = [&] {
        double wakeUps = 0;
        for (const AdoptedAgent& agent : agents)
            wakeUps += numberIn(agent.guardian, "status", "voluntary_ctxt_switches:");
        return wakeUps;
    };
    const double before = countWakeUps();
    std::this_thread::sleep_for(std::chrono::duration<double>(rest));
    // If 256 guardians together made 256 more switches in 30 seconds, that is 1 each, and 1 * 60 /
    // 30 gives 2 per minute.
    state.counters["wakeUpsPerMinute"] = (countWakeUps() - before) / mostAgents * 60 / rest;
    const pid_t one = agents.front().guardian;
    state.counters["privateKB"] = numberIn(one, "smaps_rollup", "Private_Clean:") +
                                  numberIn(one, "smaps_rollup", "Private_Dirty:");
    // These agents are built to outlive their host, so they would also outlive the benchmark if
    // nobody ended them.
    for (AdoptedAgent& agent : agents)
        korvo_host_terminate(agent.guardian, std::move(agent.connection)).value();
}
// One iteration, because guardians that were adopted once are busy and would refuse a second
// round. Real time counts, since the work is done in other processes.
BENCHMARK(takeOver)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(startGuarded)->ArgName("walls")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
} // namespace korvo::host
