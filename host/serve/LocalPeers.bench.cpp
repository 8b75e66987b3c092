#include "host/platform/Sockets.h"
#include "host/request/Requester.h"
#include "host/serve/LocalPeers.h"
#include "host/session/SessionProcesses.h"

#include <benchmark/benchmark.h>
#include <csignal>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

// How long it takes to tell who has connected, on a computer with many processes and many agents.
namespace korvo::host {
namespace {

constexpr std::size_t agents = 256;

// Runs `client` in a process that leads a login session of its own, and then waits to be ended.
template <class Client>
pid_t startProcess(Client client)
{
    const pid_t process = ::fork();
    if (process == 0) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        ::setsid();
        client();
        for (;;)
            ::pause();
    }
    return process;
}

class Computer {
public:
    explicit Computer(std::int64_t others)
    {
        const std::string path = fmt::format("/tmp/korvo-peers-{}.sock", ::getpid());
        const FileDescriptor listener = std::move(korvo_host_listen(path).value());
        for (std::int64_t count = 0; count < others; ++count)
            processes_.push_back(startProcess([] {}));
        // The client runs below the last of the agents.
        processes_.push_back(startProcess([&] {
            startProcess([&] {
                const auto connection = korvo_host_connect_local(path, std::nullopt);
                for (;;)
                    ::pause();
            });
        }));
        for (std::size_t agent = 0; agent < std::min(agents, processes_.size()); ++agent) {
            AgentIdentity identity;
            identity.session.value.fill(static_cast<Byte>(agent));
            sessions.add(korvo_host_process_snapshot(processes_[processes_.size() - 1 - agent])->identity, identity);
        }
        while (!client)
            client = korvo_host_accept(listener.get());
        ::unlink(path.c_str());
    }

    ~Computer()
    {
        for (const pid_t process : processes_) {
            ::kill(process, SIGKILL);
            ::waitpid(process, nullptr, 0);
        }
    }

    SessionProcesses sessions;
    FileDescriptor client;

private:
    std::vector<pid_t> processes_;
};

void identify(benchmark::State& state)
{
    const Computer computer(state.range(0));
    const HostOrigin origin = HostOrigin::find();
    for (auto _ : state) {
        Requester requester;
        identifyLocalPeer(computer.client.get(), origin, computer.sessions, requester);
        if (!requester.agent)
            return state.SkipWithError("the agent's client wasn't recognised");
    }
}
BENCHMARK(identify)->ArgName("others")->Arg(0)->Arg(5000)->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace korvo::host
