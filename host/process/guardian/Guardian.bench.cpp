#include "base/testing/TemporaryFolder.h"
#include "host/platform/ProcessRegistry.h"
#include "host/process/Spawn.h"
#include "host/process/guardian/Guardian.h"
#include "host/process/guardian/GuardianHandles.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// Guardians are this program, run again.
__attribute__((constructor)) void guardIfAsked(int count, char** values, char**)
{
    if (count > 1 && std::string_view(values[1]) == "guardian")
        ::_exit(runGuardian(std::vector<std::string_view>(values + 1, values + count)));
}

void awaitInput(int descriptor)
{
    pollfd awaited{.fd = descriptor, .events = POLLIN, .revents = 0};
    while (::poll(&awaited, 1, -1) != 1) {
    }
}

// From the spawn to the first byte of a program under a guardian; Process.bench.cpp has the same without one.
void startGuarded(benchmark::State& state)
{
    const testing::TemporaryFolder folder;
    const FileDescriptor directory(::open(folder.path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    korvo_host_processes_begin(directory.get(), folder.path()).value();
    korvo_host_guardian_authority_begin().value();
    const GuardianKey key;
    core::IncarnationId run;
    for (auto _ : state) {
        storeBigEndian(run.value.data(), loadBigEndian<std::uint64_t>(run.value.data()) + 1);
        const std::string incarnation = run.text();
        auto agent = korvo_host_spawn_session(
                         {.program = {.program = "/bin/sh", .arguments = {"sh", "-c", "echo; read line"}, .folder = "/"},
                          .guardian = {.incarnation = incarnation, .epoch = 1, .key = key.bytes()}})
                         .value();
        while (korvo_host_spawn_advance(agent.process) == GateState::waiting)
            awaitInput(korvo_host_spawn_gate(agent.process));
        awaitInput(agent.connection.get());
        state.PauseTiming();
        korvo_host_terminate(agent.process, std::move(agent.connection)).value();
        korvo_host_guardian_forget(run).value();
        state.ResumeTiming();
    }
    korvo_host_processes_end();
}
BENCHMARK(startGuarded)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
} // namespace korvo::host
