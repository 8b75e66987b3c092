/*
 * Starts an agent's program as the child of a guardian process, which lives on when the daemon
 * that asked for it dies. After the fork the two processes advance by single bytes: the guardian
 * gets `start` from the daemon, records a lease, listens, and answers `ready`; then it sends
 * `checked` to its child, which waits on the gate for the daemon's `run` before it executes the
 * program. With confinement the child first executes the command that builds the walls and comes
 * back in `runConfinedAgent`, which reports `walled`. Descriptors are found at the fixed numbers
 * of `GuardianPlace`, and what fails on the way is written as an errno to the status pipe. Once
 * the agent is released, the guardian stays in `superviseAgent`.
 */
#include "host/process/guardian/Guardian.h"

#include "base/PrivateFile.h"
#include "host/platform/Log.h"
#include "host/platform/Processes.h"
#include "host/process/OwnProgram.h"
#include "host/process/guardian/GuardianFiles.h"
#include "host/process/guardian/OwnScope.h"
#include "host/process/guardian/Supervision.h"
#include "host/process/guardian/Walls.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/signalfd.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr int notStarted = 126;
// Only for a program that was found right but couldn't be executed. One that was replaced
// meanwhile counts as not started, see `becomeProgram`.
constexpr int notExecuted = 127;

// The daemon learns the reason from the start-status pipe.
void report(int reason)
{
    // A pipe takes an int as a whole, so there is no rest to write, and only an interrupted call
    // is repeated.
    while (::write(+GuardianPlace::status, &reason, sizeof reason) < 0 && errno == EINTR) {
    }
}

// Turns an error into a number that fits the status pipe, where the agent's side writes plain
// errno values. Those without a case here become ESTALE.
int reasonFor(Error error)
{
    switch (error) {
    case Error::AccessDenied: return EACCES;
    case Error::PathAlreadyExists: return EEXIST;
    case Error::StorageFull: return ENOSPC;
    case Error::SessionConfinementUnavailable: return EPERM;
    default: return ESTALE;
    }
}

bool awaitByte(int socket, GateByte expected)
{
    char byte = 0;
    ssize_t size;
    do
        size = ::read(socket, &byte, 1);
    while (size < 0 && errno == EINTR);
    // A size of 0 means that the other side has closed its end. Callers treat that like a wrong
    // byte: the step didn't happen.
    return size == 1 && byte == static_cast<char>(expected);
}

bool sendByte(int socket, GateByte byte)
{
    // Without MSG_NOSIGNAL a peer that has died would kill this process by SIGPIPE instead of
    // making the call fail. The flag needs a socket, so this can't be used on the status pipe.
    return ::send(socket, &byte, 1, MSG_NOSIGNAL) == 1;
}

// Makes an owner for a descriptor that was inherited at a fixed number. Take a place once only: a
// second owner would later close whatever had got that number since.
FileDescriptor take(GuardianPlace place)
{
    return FileDescriptor(+place);
}

[[noreturn]] void fail(int status)
{
    // `errno` must still be that of the failed call, so nothing may come in between. A failed
    // comparison, as with `getppid`, may leave 0, which would say nothing to the reader; EIO
    // stands in.
    report(errno ? errno : EIO);
    ::_exit(status);
}

// With `false` the places stay open across an exec, with `true` they close at the next one.
void closeWhenExecuting(std::initializer_list<GuardianPlace> places, bool close)
{
    for (const GuardianPlace place : places)
        ::fcntl(+place, F_SETFD, close ? FD_CLOEXEC : 0);
}

// The agent's process, up to the moment when it may become the agent's program.
class Agent {
public:
    Agent(const GuardianCommand& command, std::vector<std::string> walls, pid_t guardian, int checked)
        : command_(command), walls_(std::move(walls)), guardian_(guardian), checked_(checked)
    {
    }

    [[noreturn]] void run()
    {
        // Until the program runs it can't outlive the guardian. Afterwards a later daemon must find it as it was.
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        // The guardian may have died between the fork and the request for the death signal, which
        // then never comes. The changed parent tells.
        if (::getppid() != guardian_ || !connect())
            fail(notStarted);
        // Doesn't return. The wait for release and the exec then happen in `runConfinedAgent`.
        if (!walls_.empty())
            enterWalls();
        if (::chdir(command_.folder.c_str()) != 0)
            fail(notStarted);
        awaitRelease(checked_);
        ::prctl(PR_SET_PDEATHSIG, 0);
        // Asked again because the death signal is off now: a guardian that died around that moment
        // would leave a program running that nobody guards.
        if (::getppid() != guardian_)
            ::_exit(notStarted);
        becomeProgram(command_, command_.opensProgram ? +GuardianPlace::executable : -1);
    }

    static void awaitRelease(int checked)
    {
        // The order matters. Both processes hold the same gate, and the guardian reads `start`
        // from it. Its `checked` says that it has done so; a child that read the gate earlier
        // could take the guardian's byte.
        if (awaitByte(checked, GateByte::checked) && awaitByte(+GuardianPlace::gate, GateByte::run))
            return;
        // A closed socket or a wrong byte sets no errno, and `fail` is about to report one.
        errno = ECANCELED;
        fail(notStarted);
    }

    [[noreturn]] static void becomeProgram(const GuardianCommand& command, int executable)
    {
        // Returns only on failure. On success the close-on-exec status pipe closes with nothing
        // written, which means that the program runs.
        execute(command.program.c_str(), executable, pointersTo(command.arguments).data());
        fail(errno == ESTALE ? notStarted : notExecuted);
    }

private:
    bool connect() const
    {
        // The guardian blocked signals before the fork, and an exec keeps the mask as well as
        // ignored signals. Without this reset the program might never see a SIGTERM.
        sigset_t none;
        sigemptyset(&none);
        for (const int signal : {SIGINT, SIGTERM, SIGHUP, SIGPIPE, SIGIO, SIGTSTP, SIGTTIN, SIGTTOU, SIGCHLD})
            ::signal(signal, SIG_DFL);
        const int errors = command_.isTerminal ? +GuardianPlace::agentEnd : +GuardianPlace::errors;
        // The copies made by `dup2` stay open in the program, although their originals are marked
        // to close. Behind walls the terminal is claimed later, in `runConfinedAgent`.
        return ::sigprocmask(SIG_SETMASK, &none, nullptr) == 0 &&
               ::dup2(+GuardianPlace::agentEnd, STDIN_FILENO) >= 0 &&
               ::dup2(+GuardianPlace::agentEnd, STDOUT_FILENO) >= 0 && ::dup2(errors, STDERR_FILENO) >= 0 &&
               (!command_.isTerminal || !walls_.empty() || controlTerminal());
    }

    // Goes on in `runConfinedAgent`. Nothing open may lead out of there, as a folder would.
    [[noreturn]] void enterWalls() const
    {
        ::dup2(checked_, +GuardianPlace::project);
        // The socket to the guardian has just replaced the project folder, and a `dup2` copy is
        // open across an exec. These three still carry the mark from `becomeLeader` and would be
        // lost on the way in.
        closeWhenExecuting({GuardianPlace::status, GuardianPlace::gate, GuardianPlace::executable}, false);
        execute(walls_[0].c_str(), -1, pointersTo(walls_).data());
        fail(notStarted);
    }

    // Belongs to `runGuardian`, whose frame stays in the child because `run` never returns.
    const GuardianCommand& command_;
    const std::vector<std::string> walls_; // the command that builds them, if there are to be any
    const pid_t guardian_;
    const int checked_;
};

// Leads the agent's session, gets its orphans, and can't be looked into by it.
bool becomeLeader(const GuardianCommand& command)
{
    // Whatever the agent's program is to have must be copied or unmarked on purpose; the rest
    // closes by itself.
    for (int place = +GuardianPlace::status; place < +GuardianPlace::count; ++place)
        ::fcntl(place, F_SETFD, FD_CLOEXEC);
    // Blocked before the fork and before the signalfd exists, so that an early signal stays
    // pending until it can be read there. The child empties its mask in `connect`.
    const sigset_t signals = guardianSignals();
    return ::getsid(0) == ::getpid() && ::prctl(PR_SET_CHILD_SUBREAPER, 1) == 0 && ::prctl(PR_SET_DUMPABLE, 0) == 0 &&
           ::sigprocmask(SIG_BLOCK, &signals, nullptr) == 0 &&
           (!command.isTerminal || ::ioctl(+GuardianPlace::agentEnd, TIOCSCTTY, 0) == 0);
}

// The agent has them; the guardian's own environment stays for as long as the agent lives.
void wipeSecrets()
{
    // Overwrites the values where they lie in the environment. The child has had its own copy of
    // that memory since the fork, so its program still gets them.
    for (const char* name : {"OPENCODE_SERVER_PASSWORD", "KORVO_AGENT_TOKEN"})
        if (char* value = std::getenv(name))
            wipe({reinterpret_cast<Byte*>(value), std::strlen(value)});
}

void enterScope(const GuardianCommand& command, const std::string& bus)
{
    const std::string name = fmt::format("korvo-agent-{}.scope", command.incarnation.text());
    // An empty bus means that of this user. Failure isn't fatal: the agent runs without a scope,
    // and the log says what that costs.
    if (!command.scope || enterOwnScope(name, bus.empty() ? busOfThisUser() : bus))
        return;
    if (korvo_host_log_begin())
        korvo_host_log("An agent got no scope of its own, so it ends whenever the host's service is stopped.\n");
    korvo_host_log_end();
}

// The parent's side after the fork. `prepare` comes first, then exactly one of `guard` and
// `giveUp`, depending on its result.
class Guardian {
public:
    Guardian(const GuardianCommand& command, HostAuthority& authority, pid_t agent, FileDescriptor checked)
        : command_(command), authority_(authority), agent_(agent), checked_(std::move(checked))
    {
    }

    // Up to "ready" a later daemon knows nothing of this agent, so it must not have run.
    Result<GuardedAgent> prepare(const std::string& bus)
    {
        if (!awaitByte(+GuardianPlace::gate, GateByte::start) || authority_.daemon() != daemon_)
            return Error::AccessDenied;
        GuardianKey key;
        // A short key is refused. The same descriptor becomes the control connection later, so no
        // more than the key may be read from it here.
        if (TRY(readUpTo(+GuardianPlace::keys, key.mutableBytes())) != key.bytes().size())
            return Error::AccessDenied;
        // Can't hang on walls that failed: the child's end of the socket closes when it dies, and
        // the guardian has closed its own copy of that end.
        if (command_.confinement != 0 && !awaitByte(checked_.get(), GateByte::walled))
            return Error::SessionConfinementUnavailable;
        const auto agent = korvo_host_process_snapshot(agent_);
        if (!agent)
            return Error::SessionFailed;
        FileDescriptor lease = TRY(createLease(+GuardianPlace::processes, command_.incarnation));
        // Set before the lease is sealed, so that `giveUp` leaves an exit record even if one of
        // the next steps fails.
        leased_ = true;
        // Ties the guardian and the agent to the key, so that a later daemon can check whom the
        // lease speaks of.
        TRY(sealLease(lease.get(), key, ::getpid(), agent->identity));
        FileDescriptor listener = TRY(listenAsGuardian(+GuardianPlace::processes, command_.incarnation));
        TRY(lockFile(+GuardianPlace::stateDirectory, Lock::shared));
        enterScope(command_, bus);
        const sigset_t signals = guardianSignals();
        // Places change their owner only here, after the last step that can return an error.
        // Before that `giveUp` still needs `processes` open at its number.
        return GuardedAgent{.command = command_,
                            .authority = authority_,
                            .agent = agent_,
                            .daemon = daemon_,
                            .key = std::move(key),
                            .stateDirectory = take(GuardianPlace::stateDirectory),
                            .processes = take(GuardianPlace::processes),
                            .lease = std::move(lease),
                            .listener = std::move(listener),
                            .control = take(GuardianPlace::keys),
                            .connection = take(GuardianPlace::hostEnd),
                            .errors = command_.keepsErrors ? take(GuardianPlace::errorsReading) : FileDescriptor(),
                            .signals = ::signalfd(-1, &signals, SFD_CLOEXEC | SFD_NONBLOCK)};
    }

    int guard(GuardedAgent guarded)
    {
        sendByte(+GuardianPlace::gate, GateByte::ready);
        // Comes after `ready`. Should the daemon's `run` arrive before this byte, it waits in the
        // gate. Should the daemon be dead, the child finds the gate closed and gives up.
        sendByte(checked_.get(), GateByte::checked);
        // What only the agent needs. Its status pipe must close when its program runs, its connection when it ends.
        checked_.reset();
        for (const GuardianPlace place : {GuardianPlace::status, GuardianPlace::agentEnd, GuardianPlace::gate,
                                          GuardianPlace::errors, GuardianPlace::executable, GuardianPlace::project})
            take(place).reset();
        wipeSecrets();
        return superviseAgent(std::move(guarded));
    }

    int giveUp(Error error)
    {
        // Reported before the kill, and with `checked_` still open, so that a child waiting on it
        // doesn't wake up and put its own ECANCELED first.
        report(reasonFor(error));
        ::kill(agent_, SIGKILL);
        ::waitpid(agent_, nullptr, 0);
        // A lease without an exit record would look like an agent whose guardian had vanished.
        // Without a lease there is nothing to explain.
        if (leased_)
            (void)writeExitRecord(+GuardianPlace::processes, command_.incarnation, notStarted).has_value();
        return notStarted;
    }

private:
    const GuardianCommand& command_;
    HostAuthority& authority_;
    const pid_t agent_;
    FileDescriptor checked_;
    // Read after `runGuardian` compared the parent with the authority. If the daemon died in
    // between, this is another process, and `prepare` refuses.
    const pid_t daemon_ = ::getppid();
    bool leased_ = false;
};

Result<GuardianCommand> readCommand(std::span<const std::string_view> words)
{
    // The parser wants a whole command line, and `words` lack the program's name.
    std::vector<std::string> line{"korvo-host"};
    for (const std::string_view word : words)
        line.emplace_back(word);
    return readGuardianCommandLine(line);
}

// For failures while there is no child yet; `giveUp` also has one to end.
int refuse(int reason)
{
    report(reason);
    return notStarted;
}

} // namespace

int runGuardian(std::span<const std::string_view> words, const std::string& serviceBus)
{
    const auto command = readCommand(words);
    if (!command || !becomeLeader(*command))
        return notStarted;
    std::vector<std::string> walls;
    if (command->confinement != 0) {
        // The words of this guardian follow unchanged, so {"guardian", …} becomes
        // {"confined-agent", "guardian", …}, and the inner process reads the same command again.
        std::vector<std::string> inside{"confined-agent"};
        inside.insert(inside.end(), words.begin(), words.end());
        auto confined = confineGuardian(*command, +GuardianPlace::project, inside);
        if (!confined)
            return refuse(EPERM);
        walls = std::move(*confined);
    }
    auto authority = HostAuthority::open(+GuardianPlace::stateDirectory);
    std::array<int, 2> checked{};
    if (!authority || authority->daemon() != ::getppid() || !authority->lockAsGuardian() ||
        ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, checked.data()) != 0)
        return refuse(EACCES);
    // Each keeps only its own end, or nobody would notice that the other one is gone.
    FileDescriptor guardianEnd(checked[0]);
    FileDescriptor agentEnd(checked[1]);
    // Taken before the fork, since the child compares its parent with it.
    const pid_t self = ::getpid();
    const pid_t agent = ::fork();
    if (agent < 0)
        return refuse(errno);
    if (agent == 0) {
        guardianEnd.reset();
        Agent(*command, std::move(walls), self, agentEnd.get()).run();
    }
    agentEnd.reset();

    Guardian guardian(*command, *authority, agent, std::move(guardianEnd));
    auto guarded = guardian.prepare(serviceBus);
    return guarded ? guardian.guard(std::move(*guarded)) : guardian.giveUp(guarded.error());
}

int runConfinedAgent(std::span<const std::string_view> words)
{
    // Drops "confined-agent", which leaves the guardian's own words.
    const auto command = readCommand(words.subspan(1));
    if (!command)
        return notStarted;
    // Not a folder any more: `enterWalls` put the socket to the guardian at this number.
    const int guardian = +GuardianPlace::project;
    // Sets the marks again that were removed for the way through the walls. A status pipe that
    // stayed open in the program would never tell the daemon that it runs.
    closeWhenExecuting({GuardianPlace::status, GuardianPlace::gate, GuardianPlace::executable, GuardianPlace::project},
                       true);
    leaveNamedServices();
    // Only here, so that Ctrl-C means the agent and not the program that makes its walls.
    if (command->isTerminal && !controlTerminal())
        fail(notStarted);
    // Must precede the wait below: the guardian sends `checked` only after it has read this, so in
    // the other order both would wait forever.
    if (!sendByte(guardian, GateByte::walled))
        fail(notStarted);
    Agent::awaitRelease(guardian);
    if (!command->opensProgram)
        Agent::becomeProgram(*command, -1);
    // The same file as this side sees it, so that the program can find itself.
    const char* const program = command->program.c_str();
    const FileDescriptor seen(::open(program, O_RDONLY | O_CLOEXEC));
    // Compares the file at this path behind the walls with the one that was opened outside. A
    // mismatch ends with 126, as for an agent without walls.
    if (!seen || !stillNames(program, +GuardianPlace::executable)) {
        errno = ESTALE;
        fail(notStarted);
    }
    Agent::becomeProgram(*command, seen.get());
}

} // namespace korvo::host
