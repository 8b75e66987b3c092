/*
 * Turns the stop signals into a flag and a readable eventfd, and the end of the parent into a
 * SIGTERM to this process. Call korvo_host_signals before korvo_host_exit_with_parent, or that
 * SIGTERM finds no handler and kills the process. The process that made the eventfd is remembered,
 * as forked children inherit both handler and descriptor.
 */
#include "host/platform/Signals.h"

#include "base/FileDescriptor.h"
#include "host/platform/QuietThread.h"

#include <atomic>
#include <cerrno>
#include <csignal>
#include <memory>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <system_error>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr int stopSignals[] = {SIGTERM, SIGINT, SIGHUP};

std::atomic<bool> stopping = false;
std::atomic<int> stopDescriptor = -1;
std::atomic<pid_t> stopOwner = 0;
// The handler may interrupt a thread anywhere, and an atomic with a lock could then wait for
// itself.
static_assert(std::atomic<bool>::is_always_lock_free && std::atomic<int>::is_always_lock_free);

void stop(int)
{
    stopping = true;
    // A forked child has a flag of its own but shares the descriptor, and must not stop its parent.
    if (::getpid() != stopOwner)
        return;
    // The interrupted code may be about to look at errno, which write can change.
    const int reason = errno;
    const std::uint64_t one = 1;
    [[maybe_unused]] const auto written = ::write(stopDescriptor, &one, sizeof one);
    errno = reason;
}

void stopAtEndOf(int parent)
{
    pollfd ended{.fd = parent, .events = POLLIN, .revents = 0};
    while (::poll(&ended, 1, -1) < 0 && errno == EINTR) {
    }
    ::kill(::getpid(), SIGTERM);
}

} // namespace

Outcome korvo_host_signals()
{
    if (stopOwner != ::getpid()) {
        const int descriptor = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
        if (descriptor < 0)
            return Error::SignalSetupFailed;
        // Stored before the owner, so a handler that finds itself the owner never writes to the
        // descriptor inherited from a parent.
        stopDescriptor = descriptor; // stays open: a signal may come at any moment
        stopOwner = ::getpid();
        stopping = false;
    }
    // The flags stay zero: with SA_RESTART many blocked calls would go on instead of returning
    // EINTR.
    struct sigaction action{};
    action.sa_handler = stop;
    sigemptyset(&action.sa_mask);
    for (const int signal : stopSignals)
        if (::sigaction(signal, &action, nullptr) != 0)
            return Error::SignalSetupFailed;
    return {};
}

bool korvo_host_stopping()
{
    return stopping;
}

int korvo_host_stop_descriptor()
{
    return stopDescriptor;
}

Outcome korvo_host_reset_signal_mask()
{
    sigset_t none;
    sigemptyset(&none);
    // Changes the calling thread only; threads started later inherit it.
    if (::pthread_sigmask(SIG_SETMASK, &none, nullptr) != 0)
        return Error::SignalSetupFailed;
    return {};
}

Outcome korvo_host_exit_with_parent(pid_t parent)
{
    if (parent <= 1)
        return Error::SignalSetupFailed;
    // A pidfd stands for the process itself, so a reused id can't mislead the watch.
    FileDescriptor process(static_cast<int>(::syscall(SYS_pidfd_open, parent, 0)));
    const int reason = errno;
    // Looked at after opening: were the id another program's by now, it wouldn't be our parent's.
    if (::getppid() != parent) {
        ::kill(::getpid(), SIGTERM);
        return {};
    }
    if (!process) {
        errno = reason;
        return Error::SignalSetupFailed;
    }
    try {
        // The thread outlives this call, so it owns the descriptor.
        startQuietThread([process = std::make_shared<FileDescriptor>(std::move(process))] {
            stopAtEndOf(process->get());
        }).detach();
    } catch (const std::system_error&) {
        return Error::SignalSetupFailed;
    }
    return {};
}

} // namespace korvo::host
