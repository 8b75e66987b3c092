#include "host/process/Session.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace korvo::host {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Without its leader only the session itself still tells what belongs together: all else fell to others.
std::vector<ProcessSnapshot> membersOf(pid_t leader)
{
    if (const auto leading = korvo_host_process_snapshot(leader); leading && !leading->hasEnded())
        return processesBelow(leader);
    return processesInSession(leader);
}

void signalOne(const ProcessSnapshot& process, int signal, Sweep& sweep)
{
    const Signalled signalled = signalProcess(process.identity, signal);
    sweep.found |= signalled == Signalled::done;
    sweep.failed |= signalled == Signalled::refused;
}

// True once two looks in a row find nothing that still runs, so that nothing was being forked either.
bool freeze(pid_t leader)
{
    const auto deadline = Clock::now() + 200ms;
    for (;;) {
        const Sweep first = sweepSession(leader, SIGSTOP);
        const Sweep second = sweepSession(leader, SIGSTOP);
        if (!first.found && !first.failed && !second.found && !second.failed)
            return true;
        if (Clock::now() >= deadline)
            return false;
        std::this_thread::sleep_for(1ms);
    }
}

// Keepers and guardians get the orphans of their agents, and must take their statuses for them to be gone.
void reapOrphans()
{
    while (::waitpid(-1, nullptr, WNOHANG) > 0) {
    }
}

} // namespace

Sweep sweepSession(pid_t leader, int signal, const Spared& spared)
{
    Sweep sweep;
    for (const ProcessSnapshot& process : membersOf(leader)) {
        if (process.identity.id == leader || process.identity.id == ::getpid() || process.hasEnded() ||
            (signal == SIGSTOP && process.isStopped()) || (spared && spared(process)))
            continue;
        signalOne(process, signal, sweep);
        if (signal == SIGTERM || signal == SIGHUP)
            signalOne(process, SIGCONT, sweep);
    }
    return sweep;
}

bool freezeAndKill(pid_t leader)
{
    return freeze(leader) && !sweepSession(leader, SIGKILL).failed;
}

void killSession()
{
    for (;;) {
        if (!freezeAndKill(::getpid()))
            sweepSession(::getpid(), SIGKILL);
        for (int probe = 0; probe < 20; ++probe) {
            reapOrphans();
            const Sweep left = sweepSession(::getpid(), 0);
            if (!left.found && !left.failed)
                return;
            std::this_thread::sleep_for(1ms);
        }
        std::this_thread::sleep_for(20ms);
    }
}

int exitStatusOf(int status)
{
    return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

Result<bool> korvo_host_budget_hold(pid_t leader, BudgetList& held)
{
    if (leader <= 0 || korvo_host_session_id(leader) != leader)
        return Error::InvalidArgument;
    bool stopped = false;
    // Once more after something was stopped: it may have forked just before.
    for (bool again = true; again;) {
        again = false;
        for (const ProcessSnapshot& process : membersOf(leader)) {
            if (process.identity.id == leader || process.hasEnded() || process.isStopped())
                continue;
            const Signalled signalled = signalProcess(process.identity, SIGSTOP);
            if (signalled == Signalled::refused)
                return Error::SessionFailed;
            if (signalled != Signalled::done || std::ranges::find(held, process.identity) != held.end())
                continue;
            held.push_back(process.identity);
            stopped = again = true;
        }
    }
    return stopped;
}

Outcome korvo_host_budget_release(BudgetList& held)
{
    while (!held.empty()) {
        if (signalProcess(held.back(), SIGCONT) == Signalled::refused)
            return Error::SessionFailed;
        held.pop_back();
    }
    return {};
}

} // namespace korvo::host
