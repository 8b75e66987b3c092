/*
 * Lets a test talk to a started agent over its connection and learn how it ended. Reads and waits
 * give up by throwing after about thirty seconds of silence, so that a stuck agent fails its test
 * and doesn't hang it.
 */
#include "host/process/testing/Agent.h"

#include "base/Error.h"

#include <array>
#include <chrono>
#include <poll.h>
#include <stdexcept>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

namespace korvo::testing {

using namespace std::chrono_literals;

Agent::Agent(Result<host::Spawned> spawned)
{
    if (!spawned)
        throw std::runtime_error(fmt::format("not started: {}", errorName(spawned.error())));
    spawned_ = std::move(*spawned);
}

// After wait() the process has been reaped and its number may belong to another, so it mustn't be
// terminated again. Errors are dropped, as a destructor shouldn't throw.
Agent::~Agent()
{
    if (!ended_)
        (void)host::korvo_host_terminate(spawned_.process, std::move(spawned_.connection)).has_value();
}

host::SpawnStatus Agent::startStatus()
{
    waitFor(spawned_.status.get(), POLLIN);
    return host::korvo_host_spawn_status(spawned_.status.get());
}

void Agent::write(std::string_view text)
{
    writeAll(connection(), asBytes(text)).value();
}

std::string Agent::readUntil(std::string_view part)
{
    std::string text;
    // Every text contains the empty one, so readToEnd's "" is told apart first and reads on until
    // the connection ends.
    while (part.empty() || !text.contains(part)) {
        waitFor(connection(), POLLIN);
        std::array<char, 4096> piece;
        const ssize_t size = ::read(connection(), piece.data(), piece.size());
        if (size > 0)
            text.append(piece.data(), static_cast<std::size_t>(size));
        else if (size == 0 || errno != EAGAIN) // a terminal ends with an error
            return text;
    }
    return text;
}

std::string Agent::readToEnd()
{
    return readUntil("");
}

int Agent::wait()
{
    // Such a descriptor becomes readable when the process ends, which spares polling for most of
    // the wait.
    const FileDescriptor process(static_cast<int>(::syscall(SYS_pidfd_open, spawned_.process, 0)));
    if (process) // else it has gone already
        waitFor(process.get(), POLLIN);
    std::optional<int> status;
    waitUntil([&] { return (status = host::korvo_host_reap(spawned_.process).value()).has_value(); });
    ended_ = true;
    return *status;
}

void waitFor(int descriptor, short events)
{
    pollfd awaited{.fd = descriptor, .events = events, .revents = 0};
    // An interrupted poll leaves revents at zero and is repeated, with the full time again.
    while (awaited.revents == 0)
        if (::poll(&awaited, 1, 30'000) == 0)
            throw std::runtime_error("waited in vain");
}

void waitUntil(const std::function<bool()>& holds)
{
    const auto deadline = std::chrono::steady_clock::now() + 30s;
    while (!holds()) {
        if (std::chrono::steady_clock::now() > deadline)
            throw std::runtime_error("waited in vain");
        std::this_thread::sleep_for(1ms);
    }
}

} // namespace korvo::testing
