// Measures how long a host that was killed takes until it serves again with all its agents, and an ordinary stop of them.
//
//     korvo-recovery-load [AGENTS]
//
// The korvo-host beside this program runs stand-ins that speak ACP, 256 if not said. The result is one line of JSON, in
// milliseconds.

#include "base/Clock.h"
#include "base/JsonWriter.h"
#include "tests/testing/RunningHost.h"

#include <fmt/format.h>

using namespace korvo;
using korvo::testing::RunningHost;

namespace {

template <class Action>
std::int64_t millisecondsOf(Action action)
{
    const std::int64_t begin = systemClock().monotonicNanoseconds();
    action();
    return (systemClock().monotonicNanoseconds() - begin) / 1'000'000;
}

void startAgents(RunningHost& host, int count)
{
    const std::string program = host.project() + "/agent";
    korvo::testing::putStandInAgent(program, RunningHost::acpOpening());
    const std::string members =
        fmt::format(R"("provider":"acp","executable":"{}","project":"{}")", program, host.project());
    for (int agent = 0; agent < count; ++agent)
        if (const std::string reply = host.start(members); !reply.contains(R"("state":"dispatched")"))
            throw std::runtime_error("the host answered " + reply);
}

std::string measure(int agents)
{
    RunningHost host;
    host.serve();
    host.crash();
    const std::int64_t alone = millisecondsOf([&] { host.serve(); });
    startAgents(host, agents);
    const std::size_t processes = host.agents().size();
    host.crash();
    const std::int64_t withAgents = millisecondsOf([&] { host.serve(); });
    if (host.agents().size() != processes)
        throw std::runtime_error("agents are missing");
    const std::int64_t stop = millisecondsOf([&] { host.stop(); });

    std::string text;
    json::Writer report(text);
    report.beginObject()
        .member("agents", agents)
        .member("start_alone", alone)
        .member("start_with_agents", withAgents)
        .member("stop_with_agents", stop)
        .endObject()
        .finish()
        .value();
    return text;
}

} // namespace

int main(int count, char** values)
{
    try {
        fmt::print("{}\n", measure(count > 1 ? std::atoi(values[1]) : 256));
        return 0;
    } catch (const std::exception& error) {
        fmt::print(stderr, "{}\n", error.what());
        return 1;
    }
}
