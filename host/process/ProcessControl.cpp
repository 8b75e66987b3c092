#include "host/process/ProcessControl.h"

#include "host/process/Session.h"

#include <cerrno>
#include <csignal>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

namespace korvo::host {
namespace {

GuardianHandles* guardians = nullptr;

bool isGuarded(pid_t process)
{
    return guardians && guardians->manages(process);
}

// The id of a child is its own until it has been waited for. Any other may be anybody's by now.
bool isOurChild(pid_t process)
{
    siginfo_t ended{};
    return process > 0 && ::waitid(P_PID, static_cast<id_t>(process), &ended, WEXITED | WNOHANG | WNOWAIT) == 0;
}

Outcome signalSession(pid_t process, int signal, GuardianAction action)
{
    if (isGuarded(process))
        return guardians->send(process, action);
    if (!isOurChild(process) || sweepSession(process, signal).failed)
        return Error::SessionFailed;
    return {};
}

Outcome tellKeeper(pid_t keeper)
{
    if (!isOurChild(keeper) || ::kill(keeper, SIGTERM) != 0)
        return Error::SessionFailed;
    return {};
}

// A keeper that ended by itself has ended its session before. One that was killed left that to us.
bool isSessionGone(const siginfo_t& keeper)
{
    if (keeper.si_code == CLD_EXITED)
        return true;
    if (!freezeAndKill(keeper.si_pid))
        sweepSession(keeper.si_pid, SIGKILL);
    const Sweep left = sweepSession(keeper.si_pid, 0);
    return !left.found && !left.failed;
}

} // namespace

Result<TerminalWritten> korvo_host_pty_write(int terminal, Bytes input)
{
    if (!isTerminalAttached(terminal))
        return Error::SessionFailed;
    const ssize_t written = ::write(terminal, input.data(), input.size());
    if (written < 0 && errno != EAGAIN && errno != EINTR)
        return Error::SessionFailed;
    return TerminalWritten{.bytes = written > 0 ? static_cast<std::size_t>(written) : 0,
                           .detached = !isTerminalAttached(terminal)};
}

bool isTerminalAttached(int terminal)
{
    pollfd state{.fd = terminal, .events = 0, .revents = 0};
    return ::poll(&state, 1, 0) == 0;
}

Result<std::size_t> korvo_host_input_limit(int terminal)
{
    termios attributes{};
    if (::tcgetattr(terminal, &attributes) != 0)
        return Error::SessionFailed;
    return attributes.c_lflag & ICANON ? 1000 : 4096;
}

Outcome korvo_host_resize(int terminal, std::uint16_t columns, std::uint16_t rows)
{
    const winsize size{.ws_row = rows, .ws_col = columns, .ws_xpixel = 0, .ws_ypixel = 0};
    if (::ioctl(terminal, TIOCSWINSZ, &size) != 0)
        return Error::SessionFailed;
    return {};
}

Outcome korvo_host_interrupt(int terminal)
{
    if (const pid_t guardian = guardians ? guardians->guardianOf(terminal) : 0)
        return guardians->send(guardian, GuardianAction::interrupt);
    // The terminal itself signals its foreground job, as for Ctrl-C.
    if (::tcgetpgrp(terminal) <= 0 || ::ioctl(terminal, TIOCSIG, SIGINT) != 0)
        return Error::SessionFailed;
    return {};
}

Outcome korvo_host_stop(pid_t process)
{
    return signalSession(process, SIGTERM, GuardianAction::stop);
}

Outcome korvo_host_hangup(pid_t process)
{
    return signalSession(process, SIGHUP, GuardianAction::hangup);
}

Outcome korvo_host_kill(pid_t process)
{
    return isGuarded(process) ? guardians->send(process, GuardianAction::kill) : tellKeeper(process);
}

Result<std::optional<int>> korvo_host_reap(pid_t process)
{
    if (isGuarded(process))
        return guardians->reap(process);
    siginfo_t ended{};
    if (process <= 0 || ::waitid(P_PID, static_cast<id_t>(process), &ended, WEXITED | WNOHANG | WNOWAIT) != 0)
        return Error::ProviderExited;
    if (ended.si_pid == 0 || !isSessionGone(ended))
        return std::nullopt;
    int status = 0;
    if (::waitpid(process, &status, WNOHANG) != process)
        return Error::ProviderExited;
    return exitStatusOf(status);
}

Outcome korvo_host_terminate(pid_t process, FileDescriptor connection)
{
    if (!isGuarded(process)) {
        TRY(tellKeeper(process));
        connection.reset();
        while (::waitpid(process, nullptr, 0) < 0)
            if (errno != EINTR)
                return Error::ProviderExited;
        return {};
    }
    connection.reset();
    // One that can't be told may have ended by itself.
    if (!korvo_host_guardian_abandon(process))
        return TRY(guardians->reap(process)) ? Outcome() : Error::SessionFailed;
    while (!TRY(guardians->reap(process)))
        ::poll(nullptr, 0, 5);
    return {};
}

void korvo_host_control_guardians_with(GuardianHandles* handles)
{
    guardians = handles;
}

Outcome korvo_host_guardian_abandon(pid_t guardian)
{
    if (!guardians)
        return Error::SessionFailed;
    TRY(guardians->send(guardian, GuardianAction::kill));
    return guardians->send(guardian, GuardianAction::discard);
}

} // namespace korvo::host
