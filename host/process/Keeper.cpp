/*
 * Starts programs under a keeper, and is that keeper too. `startKept` packs a request into a
 * command line and a row of descriptors and runs the host's own program with them. There
 * `keepIfAsked` sees the command before `main` and calls `keep`, which forks: the child turns into
 * the wanted program, while the parent waits in `watchOver`, ends the session and exits with a
 * matching status. Both sides must agree on `Argument`, `Place` and the letters, by which the
 * keeper reads the request.
 */
#include "host/process/Keeper.h"

#include "host/process/OwnProgram.h"
#include "host/process/Session.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/signalfd.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::string_view keeperCommand = "session-keeper";
constexpr int hostGone = 126;
constexpr int notExecuted = 127;

// Where a keeper finds its descriptors. Behind the command stand what it was given besides, the host's process id, the
// folder and the program, and then the program's arguments.
enum class Place : int { status = 3, credentialLock, executable, folder, count };
// Counted from the keeper's own name at 0: the folder is at 4, the program at 5, and from 6 on
// stand the program's arguments, its name first.
enum class Argument : std::size_t { command = 1, given, host, folder, program, ownArguments };
constexpr char givenTerminal = 't';
constexpr char givenExecutable = 'x';
constexpr char givenFolder = 'f';
constexpr char givenOwnEnd = 'e';

constexpr int operator+(Place place) { return static_cast<int>(place); }
constexpr std::size_t operator+(Argument argument) { return static_cast<std::size_t>(argument); }

[[noreturn]] void fail(int exitStatus)
{
    // Never sends 0, which would read as no error.
    const int reason = errno ? errno : EIO;
    while (::write(+Place::status, &reason, sizeof reason) < 0 && errno == EINTR) {
    }
    ::_exit(exitStatus);
}

[[noreturn]] void becomeProgram(char** values, std::string_view gifts, pid_t keeper)
{
    // It can't outlive its keeper, whatever ends that.
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    // A keeper that ended before the call above sends no signal any more. The changed parent gives
    // that away.
    if (::getppid() != keeper)
        ::_exit(hostGone);
    // Blocked signals stay blocked through fork and exec, and the program would not react to a
    // SIGTERM, which the keeper blocks for itself.
    sigset_t none;
    sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    if (gifts.contains(givenTerminal) && !controlTerminal())
        fail(hostGone);
    const char* const path = values[+Argument::folder];
    if (gifts.contains(givenFolder) ? ::fchdir(+Place::folder) != 0 : *path && ::chdir(path) != 0)
        fail(hostGone);
    execute(values[+Argument::program], gifts.contains(givenExecutable) ? +Place::executable : -1,
            values + +Argument::ownArguments);
    // Reached only when nothing was executed: a missing program gives 127, and one that is no
    // longer the given file gives 126.
    fail(errno == ESTALE ? hostGone : notExecuted);
}

// Only the account's lock is the keeper's own.
void letGoOfDescriptors()
{
    // Copies left in the keeper would hold pipes open after the program has closed them, and
    // whoever reads output or status would wait for an end that doesn't come.
    const FileDescriptor nothing(::open("/dev/null", O_RDWR | O_CLOEXEC));
    for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        ::dup2(nothing.get(), standard);
    for (const Place place : {Place::status, Place::executable, Place::folder})
        ::close(+place);
}

// Puts an exit code into the form of `waitpid`, so that `watchOver` returns one kind of value
// however the wait ended.
constexpr int exited(int status)
{
    return W_EXITCODE(status, 0);
}

[[noreturn]] void endLike(int status)
{
    sigset_t none;
    sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    ::kill(::getpid(), WTERMSIG(status));
    ::_exit(exitStatusOf(status));
}

// Waits until the session must end, and tells with which status, as `waitpid` tells it.
int watchOver(pid_t program, int signals, int host)
{
    pollfd awaited[] = {{signals, POLLIN, 0}, {host, POLLIN, 0}};
    for (;;) {
        if (::poll(awaited, std::size(awaited), -1) < 0 && errno != EINTR)
            return exited(hostGone);
        signalfd_siginfo signal{};
        // SIGCHLD serves only to wake the poll. The other signals ask the keeper to end, which it
        // reports as 128 + 9 = 137.
        while (::read(signals, &signal, sizeof signal) == sizeof signal)
            if (signal.ssi_signo != SIGCHLD)
                return exited(128 + SIGKILL);
        int status = 0;
        // One SIGCHLD can stand for several children, and orphans from the session arrive here
        // too. All that have ended are taken, but only the program's end finishes the wait.
        for (pid_t ended; (ended = ::waitpid(-1, &status, WNOHANG)) > 0;)
            if (ended == program)
                return status;
        // Comes last, so that a program that ended at the same moment as the host still gives its
        // own status instead of 126.
        if (awaited[1].revents != 0)
            return exited(hostGone);
    }
}

[[noreturn]] void keep(char** values)
{
    const std::string_view gifts = values[+Argument::given];
    const pid_t hostId = std::atoi(values[+Argument::host]);
    // The program must not inherit these. The status descriptor closing by itself at exec also
    // tells its reader that the program runs.
    for (int place = +Place::status; place < +Place::count; ++place)
        ::fcntl(place, F_SETFD, FD_CLOEXEC);

    // Blocked before the fork, so that the SIGCHLD of a child that ends at once is kept for the
    // signalfd and not dropped.
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGTERM, SIGHUP, SIGINT, SIGCHLD})
        sigaddset(&signals, signal);
    ::sigprocmask(SIG_BLOCK, &signals, nullptr);
    const int arriving = ::signalfd(-1, &signals, SFD_CLOEXEC | SFD_NONBLOCK);
    const int host = static_cast<int>(::syscall(SYS_pidfd_open, hostId, 0));
    // The parent is compared after the pidfd was opened: if it is still the host, the pidfd can't
    // belong to a later process with the same id.
    if (arriving < 0 || host < 0 || ::getppid() != hostId || ::prctl(PR_SET_CHILD_SUBREAPER, 1) != 0 ||
        ::prctl(PR_SET_DUMPABLE, 0) != 0 ||
        (gifts.contains(givenTerminal) && ::ioctl(STDIN_FILENO, TIOCSCTTY, 0) != 0))
        fail(hostGone);

    const pid_t self = ::getpid();
    const pid_t child = ::fork();
    if (child < 0)
        fail(hostGone);
    if (child == 0)
        becomeProgram(values, gifts, self);
    letGoOfDescriptors();
    const int status = watchOver(child, arriving, host);
    killSession();
    // A program ended by signal 11 gives 139 as a plain exit status; with `endsAlike` the keeper
    // dies by signal 11 itself.
    if (WIFSIGNALED(status) && gifts.contains(givenOwnEnd))
        endLike(status);
    ::_exit(exitStatusOf(status));
}

// Whichever program starts others is what keeps them too: run again like this, it never gets to its `main`, and so has
// opened nothing and read no secret.
__attribute__((constructor)) void keepIfAsked(int count, char** values, char**)
{
    // More than 6 values means that the program's own name is there too, so each place that `keep`
    // reads exists.
    if (count > static_cast<int>(+Argument::ownArguments) && values[+Argument::command] == keeperCommand)
        keep(values);
}

} // namespace

Result<pid_t> startKept(const KeptProgram& kept)
{
    if (kept.program.empty() || kept.arguments.empty())
        return Error::InvalidArgument;
    // One letter for each thing given: a capture with a folder descriptor and `endsAlike` sends
    // "-fe".
    std::string gifts = "-";
    if (kept.terminal)
        gifts += givenTerminal;
    if (kept.executable >= 0)
        gifts += givenExecutable;
    if (kept.folderDescriptor >= 0)
        gifts += givenFolder;
    if (kept.endsAlike)
        gifts += givenOwnEnd;
    std::vector<std::string> command{
        "korvo-host", std::string(keeperCommand), gifts, fmt::to_string(::getpid()), kept.folder, kept.program};
    std::ranges::copy(kept.arguments, std::back_inserter(command));

    // The position is the descriptor's number in the keeper: 0 to 2 are the standard ones, and 3
    // to 6 follow the order of `Place`. A new entry must go into both at the same position.
    const std::array descriptors{kept.input,          kept.output,     kept.errors,          kept.status,
                                 kept.credentialLock, kept.executable, kept.folderDescriptor};
    static_assert(descriptors.size() == +Place::count);
    return startOwnProgram(command, kept.environment, descriptors);
}

} // namespace korvo::host
