/*
 * Plays the daemon's part for tests, both inside the test's own process and in others that the
 * test starts from its own executable. hostCommand writes the words for such a process, and
 * actAsToldBy reads them there and becomes a host, a guardian, a confined agent or whatever else
 * they name. A GuardedHost holds the registry of processes and the authority over guardians for as
 * long as it lives, and both are state of the whole process.
 */
#include "host/process/testing/GuardedHost.h"

#include "host/platform/ProcessRegistry.h"
#include "host/platform/Resources.h"
#include "host/process/Confinement.h"
#include "host/process/PracticeAgent.h"
#include "host/process/guardian/Guardian.h"
#include "host/process/guardian/Walls.h"
#include "host/process/testing/Agent.h"

#include <fcntl.h>
#include <fstream>
#include <poll.h>
#include <stdexcept>
#include <unistd.h>

namespace korvo::testing {

using namespace host;

namespace {

// Writes straight to the descriptor, as the host is killed or leaves through _exit, and a buffered
// line would be lost.
void say(const std::string& line)
{
    (void)writeAll(STDOUT_FILENO, asBytes(line + '\n')).has_value();
}

// The rest of the words are as `hostCommand` puts them.
int runHost(std::span<const std::string_view> words)
{
    GuardedHost host{std::string(words[1])};
    const auto run = core::IncarnationId::fromHex(words[2]).value();
    const auto connection = words[4] == "terminal" ? Connection::terminal : Connection::stream;
    const auto agent = host.start(run, connection, {words.begin() + 5, words.end()}).value();
    // "running" takes the guardian through its gate to the end, "new" leaves it untouched, and
    // every other stage takes one step. "ready" then also waits until the next step could be
    // taken, but doesn't take it.
    if (words[3] == "running")
        release(agent.process);
    else if (words[3] != "new" && korvo_host_spawn_advance(agent.process) == GateState::waiting && words[3] == "ready")
        waitFor(korvo_host_spawn_gate(agent.process), POLLIN);
    say(fmt::format("guardian {}", agent.process));
    // Stays until it is killed, so that the test chooses the moment at which the guardian loses
    // its host.
    for (;;)
        ::pause();
}

// Tells on standard output whether a second process could become the host too: "claimed", or the
// name of the error. The line is written while the claim is still held.
int claimAuthority(const std::string& directory)
{
    try {
        const GuardedHost host(directory);
        say("claimed");
    } catch (const std::runtime_error& refused) {
        say(refused.what());
    }
    return 0;
}

// Where the guardians of a test find a stand-in for the service manager.
std::string serviceBusOf(std::span<const std::string_view> words)
{
    std::ifstream file(words.size() > 5 ? std::string(words[5]) + "/service-bus" : "");
    std::string address;
    std::getline(file, address);
    // Without a file, the guardian gets an address at which nobody answers, and so never reaches
    // the real service manager of the computer that runs the tests.
    return address.empty() ? "unix:path=/dev/null" : address;
}

} // namespace

GuardedHost::GuardedHost(const std::string& stateDirectory)
    : directory_(::open(stateDirectory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC))
{
    Outcome begun = korvo_host_processes_begin(directory_.get(), stateDirectory);
    if (begun)
        begun = korvo_host_guardian_authority_begin();
    // The destructor doesn't run for an object whose constructor throws, so the registry has to be
    // ended here. The descriptor of the directory is a finished member by now and closes itself.
    if (!begun) {
        korvo_host_processes_end();
        throw std::runtime_error(std::string(errorName(begun.error())));
    }
}

GuardedHost::~GuardedHost()
{
    korvo_host_processes_end();
}

Result<Spawned> GuardedHost::start(const core::IncarnationId& run, Connection connection,
                                   const std::vector<std::string>& command, int executable,
                                   std::optional<std::size_t> errorPlace)
{
    const GuardianKey key = keyOf(run);
    const std::string incarnation = run.text();
    SessionStart session{.program = {.program = command[0], .arguments = command, .folder = "/"},
                         .connection = connection,
                         .executable = executable,
                         .errorPlace = errorPlace,
                         .guardian = {.incarnation = incarnation, .epoch = 5, .key = key.bytes()}};
    // Decides between the two ways to start: without a project the agent runs with no walls, and
    // nothing below is needed.
    const char* const project = std::getenv(projectVariable);
    if (!project)
        return korvo_host_spawn_session(session);

    const std::string state = korvo_host_processes_registry()->statePath;
    // confineGuardian accepts no other level than 1.
    korvo_host_session_confinement_level(state, 1).value();
    // The scope and the folder below are only lent to the session, so they have to live until the
    // spawn has returned.
    const HomeScope scope{.variable = "HOME", .folder = state + "/session-home-" + incarnation};
    const FileDescriptor folder(::open(project, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    session.program.scope = &scope;
    // sessionOfAgent takes the part between the slashes, here the same text that ends the name of
    // the home. KORVO has to name an existing program, or confineGuardian refuses.
    session.program.agentVariables = {"KORVO_AGENT=host/" + incarnation + "/1", "KORVO=" + korvo_host_self_executable()};
    session.guardian.project = folder.get();
    return korvo_host_spawn_session(session);
}

// Depends on nothing but the run, so a test can work out the key of a guardian that another
// process has started, and prove itself to it.
GuardianKey keyOf(const core::IncarnationId& run)
{
    return guardianIncarnationKey(Secret<32>(), run);
}

// One step may not be enough, so it waits for the gate and advances again until the state is no
// longer `waiting`. That last state may also be a failure, which is left to the caller.
GateState release(pid_t guardian)
{
    for (;;) {
        const GateState state = korvo_host_spawn_advance(guardian);
        if (state != GateState::waiting)
            return state;
        waitFor(korvo_host_spawn_gate(guardian), POLLIN);
    }
}

std::vector<std::string> hostCommand(const std::string& stateDirectory, const core::IncarnationId& run,
                                     std::string_view stage, Connection connection,
                                     const std::vector<std::string>& agent)
{
    // The executable drops out before runHost counts, so the state directory is its word 1 and the
    // kind of connection its word 4. The latter has to stay last here, as it is replaced through
    // back() and the agent's words follow it.
    std::vector<std::string> command{"/proc/self/exe", "test-host",        stateDirectory,
                                     run.text(),       std::string(stage), "stream"};
    if (connection == Connection::terminal)
        command.back() = "terminal";
    command.insert(command.end(), agent.begin(), agent.end());
    return command;
}

void actAsToldBy(int count, char** values)
{
    // Skips the program's own name, and copes with a count of zero.
    const std::vector<std::string_view> words(values + std::min(count, 1), values + count);
    if (words.empty())
        return;
    // Each of these ends the process with _exit, so that it neither goes on to run the tests nor
    // cleans up what belongs to them. Words that aren't known here fall through, and the caller
    // continues as usual.
    if (words[0] == "guardian")
        ::_exit(runGuardian(words, serviceBusOf(words)));
    if (words[0] == "confined-agent")
        ::_exit(runConfinedAgent(words));
    if (words[0] == "confined-provider-probe")
        ::_exit(runConfinedProbe(words));
    if (words[0] == "test-host")
        ::_exit(runHost(words));
    if (words[0] == "practice-agent")
        ::_exit(runPracticeAgent(STDIN_FILENO, STDOUT_FILENO) ? 0 : 1);
    if (words[0] == "claim-authority")
        ::_exit(claimAuthority(std::string(words[1])));
}

} // namespace korvo::testing
