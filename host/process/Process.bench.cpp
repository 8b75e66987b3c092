#include "host/platform/Resources.h"
#include "host/process/Capture.h"
#include "host/process/ProcessControl.h"
#include "host/process/Session.h"
#include "host/process/Spawn.h"

#include <benchmark/benchmark.h>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

SessionStart shell(const char* script, Connection connection)
{
    return {.program = {.program = "/bin/sh", .arguments = {"sh", "-c", script}, .folder = "/"},
            .connection = connection};
}

void awaitByte(int connection)
{
    char byte = 0;
    pollfd awaited{.fd = connection, .events = POLLIN, .revents = 0};
    while (::poll(&awaited, 1, -1) != 1 || ::read(connection, &byte, 1) != 1) {
    }
}

// From the spawn to the first byte of the program.
void start(benchmark::State& state)
{
    korvo_resource_policy(); // as the daemon does
    for (auto _ : state) {
        auto agent = korvo_host_spawn_session(shell("echo; read line", static_cast<Connection>(state.range(0)))).value();
        awaitByte(agent.connection.get());
        state.PauseTiming();
        korvo_host_terminate(agent.process, std::move(agent.connection)).value();
        state.ResumeTiming();
    }
}
BENCHMARK(start)->ArgName("stream")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

void capture(benchmark::State& state)
{
    const FileDescriptor folder(::open("/", O_RDONLY | O_DIRECTORY));
    for (auto _ : state)
        korvo_host_capture({.program = "/bin/true",
                            .arguments = {"true"},
                            .folder = folder.get(),
                            .outputLimit = 1,
                            .timeout = std::chrono::seconds(5)},
                           [](Bytes) {});
}
BENCHMARK(capture)->Unit(benchmark::kMillisecond)->UseRealTime();

// Beside an agent, the computer runs as many processes that are none of its business.
class BesideOthers {
public:
    explicit BesideOthers(std::int64_t count)
    {
        for (std::int64_t index = 0; index < count; ++index) {
            const pid_t other = ::fork();
            if (other == 0) {
                ::pause();
                ::_exit(0);
            }
            others_.push_back(other);
        }
    }
    ~BesideOthers()
    {
        for (const pid_t other : others_)
            if (other > 0) {
                ::kill(other, SIGKILL);
                ::waitpid(other, nullptr, 0);
            }
        korvo_host_terminate(agent.process, std::move(agent.connection)).value();
    }

    Spawned agent = korvo_host_spawn_session(shell("sleep 1000 & sleep 1000 & echo; wait", Connection::terminal)).value();

private:
    std::vector<pid_t> others_;
};

void sweep(benchmark::State& state)
{
    const BesideOthers others(state.range(0));
    awaitByte(others.agent.connection.get());
    for (auto _ : state)
        benchmark::DoNotOptimize(sweepSession(others.agent.process, 0));
}
BENCHMARK(sweep)->ArgName("others")->Arg(0)->Arg(5000)->Iterations(500)->Unit(benchmark::kMicrosecond);

void attachedCheck(benchmark::State& state)
{
    const BesideOthers others(state.range(0));
    awaitByte(others.agent.connection.get());
    for (auto _ : state)
        benchmark::DoNotOptimize(isTerminalAttached(others.agent.connection.get()));
}
BENCHMARK(attachedCheck)->ArgName("others")->Arg(0)->Arg(5000)->Iterations(10'000);

} // namespace
} // namespace korvo::host
