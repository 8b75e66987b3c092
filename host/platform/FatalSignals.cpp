#include "host/platform/FatalSignals.h"

#include <atomic>
#include <csignal>
#include <ctime>
#include <iterator>
#include <memory>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr int fatalSignals[] = {SIGABRT, SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGTRAP};

std::atomic<int> recordFile = -1;
std::atomic<pid_t> recordOwner = 0;
struct sigaction savedActions[std::size(fatalSignals)];
std::size_t replaced = 0;

// Runs in a broken process: nothing but system calls.
void record(int signal)
{
    timespec now{};
    if (::getpid() == recordOwner && recordFile >= 0 && ::clock_gettime(CLOCK_REALTIME, &now) == 0) {
        Byte bytes[fatalSignalSize] = {static_cast<Byte>(signal)};
        storeLittleEndian(bytes + 1, static_cast<std::uint64_t>(now.tv_sec));
        [[maybe_unused]] const auto written = ::write(recordFile, bytes, sizeof bytes);
    }
    ::_exit(128 + signal);
}

// A stack that has overflown can't carry the handler.
bool provideSignalStack()
{
    stack_t present{};
    if (::sigaltstack(nullptr, &present) != 0)
        return false;
    if (!(present.ss_flags & SS_DISABLE))
        return true;
    constexpr std::size_t size = 64 * 1024;
    static const auto memory = std::make_unique<std::byte[]>(size);
    const stack_t stack{.ss_sp = memory.get(), .ss_flags = 0, .ss_size = size};
    return ::sigaltstack(&stack, nullptr) == 0;
}

bool restoreActions()
{
    bool restored = true;
    while (replaced > 0) {
        --replaced;
        restored = ::sigaction(fatalSignals[replaced], &savedActions[replaced], nullptr) == 0;
    }
    recordFile = -1;
    return restored;
}

} // namespace

std::optional<FatalSignal> readFatalSignal(Bytes record)
{
    if (record.size() != fatalSignalSize)
        return std::nullopt;
    return FatalSignal{.signal = record[0], .unixSeconds = loadLittleEndian<std::uint64_t>(&record[1])};
}

Outcome korvo_host_fault_begin(int descriptor)
{
    restoreActions();
    if (!provideSignalStack())
        return Error::SignalSetupFailed;
    recordFile = descriptor;
    recordOwner = ::getpid();
    struct sigaction action{};
    action.sa_handler = record;
    action.sa_flags = SA_ONSTACK;
    sigfillset(&action.sa_mask);
    for (const int signal : fatalSignals) {
        if (::sigaction(signal, &action, &savedActions[replaced]) != 0) {
            restoreActions();
            return Error::SignalSetupFailed;
        }
        ++replaced;
    }
    return {};
}

Outcome korvo_host_fault_end()
{
    if (!restoreActions())
        return Error::SignalSetupFailed;
    return {};
}

} // namespace korvo::host
