// Measures how long people wait for an agent: from their request to a program that has answered the host.
//
//     korvo-start-load
//
// The korvo-host beside this program runs stand-ins for Claude Code. The result is one line of JSON, in milliseconds.

#include "base/Clock.h"
#include "base/JsonWriter.h"
#include "benchmarks/Times.h"
#include "tests/testing/AgentScripts.h"
#include "tests/testing/RunningHost.h"

#include <filesystem>
#include <fmt/format.h>

using namespace korvo;
using korvo::testing::LocalClient;
using korvo::testing::RunningHost;

namespace {

constexpr int samples = 50;

class Starts {
public:
    Starts()
    {
        korvo::testing::putStandInAgent(host_.project() + "/kimi", "# this one never answers");
        host_.serve({}, {"PATH=" + host_.project() + ":/usr/bin:/bin"});
    }

    // Of a program that nobody has judged yet.
    std::int64_t unknown()
    {
        program_ = fmt::format("{}/claude-{}", host_.project(), ++programs_);
        korvo::testing::putClaudeCode(program_, "");
        return known();
    }

    // Of the last one again.
    std::int64_t known()
    {
        const std::int64_t asked = systemClock().monotonicNanoseconds();
        const std::string reply = host_.start(fmt::format(R"("provider":"claude","executable":"{}","project":"{}")",
                                                          program_, host_.project()));
        const std::int64_t time = systemClock().monotonicNanoseconds() - asked;
        if (!reply.contains(R"("state":"dispatched")"))
            throw std::runtime_error("the host answered " + reply);
        host_.tell(R"("op":"session.kill")");
        return time;
    }

    // Meanwhile the host waits in vain for another program.
    std::int64_t besideAHangingProgram(std::int64_t (Starts::*start)())
    {
        LocalClient waits(host_.socket());
        waits.send(R"({"id":"w","op":"host.provider","name":"kimi"})");
        const std::int64_t time = (this->*start)();
        waits.receive();
        return time;
    }

private:
    RunningHost host_;
    std::string program_;
    int programs_ = 0;
};

std::string measure()
{
    Starts starts;
    Times unknown;
    Times known;
    while (unknown.size() < samples / 10)
        unknown.push_back(starts.unknown());
    while (known.size() < samples)
        known.push_back(starts.known());
    std::ranges::sort(unknown);
    std::ranges::sort(known);

    constexpr std::int64_t millisecond = 1'000'000;
    std::string text;
    json::Writer report(text);
    report.beginObject()
        .member("without_verdict", microsecondsAt(unknown, 0.5) / 1000)
        .member("with_verdict", microsecondsAt(known, 0.5) / 1000)
        .member("with_verdict_p95", microsecondsAt(known, 0.95) / 1000)
        .member("with_verdict_beside_hanging", starts.besideAHangingProgram(&Starts::known) / millisecond)
        .member("without_verdict_beside_hanging", starts.besideAHangingProgram(&Starts::unknown) / millisecond)
        .endObject()
        .finish()
        .value();
    return text;
}

} // namespace

int main()
{
    try {
        fmt::print("{}\n", measure());
        return 0;
    } catch (const std::exception& error) {
        fmt::print(stderr, "{}\n", error.what());
        return 1;
    }
}
