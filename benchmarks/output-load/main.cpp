// Measures the way of what agents say, from their lines to the clients that follow them, and what it costs the host.
//
//     korvo-output-load
//
// The korvo-host beside this program runs copies of it as agents that speak ACP. The result is one line of JSON.

#include "base/Clock.h"
#include "base/JsonWriter.h"
#include "base/testing/ProcessStatus.h"
#include "benchmarks/Times.h"
#include "core/records/EventBatch.h"
#include "tests/testing/RunningHost.h"

#include <chrono>
#include <ctime>
#include <filesystem>
#include <fmt/format.h>
#include <iostream>
#include <thread>

using namespace korvo;
using korvo::testing::LocalClient;
using korvo::testing::memberOf;
using korvo::testing::readProcessStatus;
using korvo::testing::RunningHost;

namespace {

// Agents stamp their lines with this and the follower subtracts the stamp from its own reading,
// which works because processes on one machine share the monotonic clock.
std::int64_t now()
{
    return systemClock().monotonicNanoseconds();
}

// What a prompt wants of an agent: so many lines with so much text each, one after so many nanoseconds.
struct Speech {
    std::int64_t lines = 0;
    std::int64_t bytes = 0;
    std::int64_t interval = 0;
};

// The text begins with @, the time and a semicolon, which Follower looks for; bytes counts the
// filler after them. 1'048'000 bytes are 15 full blocks of 65'536 and one of 64'960.
void say(std::int64_t bytes)
{
    static const std::string filler(65'536, 'x');
    fmt::print(R"({{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"native","update":{{"sessionUpdate":)"
               R"("agent_message_chunk","content":{{"type":"text","text":"@{};)",
               now());
    for (std::int64_t left = bytes; left > 0; left -= std::ssize(filler))
        std::fwrite(filler.data(), 1, static_cast<std::size_t>(std::min(left, std::ssize(filler))), stdout);
    // Eight braces print four, which close content, update, params and the message.
    fmt::print("\"}}}}}}}}\n");
    std::fflush(stdout);
}

void hold(const Speech& speech)
{
    const auto begin = std::chrono::steady_clock::now();
    for (std::int64_t line = 0; line < speech.lines; ++line) {
        std::this_thread::sleep_until(begin + std::chrono::nanoseconds(line * speech.interval));
        say(speech.bytes);
    }
}

int beAgent()
{
    // The buffer is static because stdout uses it until the program ends. Full buffering makes the
    // flushes necessary, or short lines would wait here until the buffer is full.
    static std::array<char, 65'536> buffer;
    std::setvbuf(stdout, buffer.data(), _IOFBF, buffer.size());
    for (std::string line; std::getline(std::cin, line);) {
        // The result for requests that are neither session/new nor session/prompt. A prompt is
        // answered after its lines are out, so the end of the turn marks the end of the speech.
        std::string_view result = R"({"protocolVersion":1,"agentCapabilities":{}})";
        if (line.contains(R"("session/new")"))
            result = R"({"sessionId":"native"})";
        if (line.contains(R"("session/prompt")")) {
            Speech wanted;
            // The value still has its quotes, hence the one in the format. A text of 250 10
            // 20000000 asks for 250 lines of 10 bytes, 20 ms apart; numbers that can't be read
            // stay 0.
            std::sscanf(memberOf(line, "text").c_str(), "\"%ld %ld %ld", &wanted.lines, &wanted.bytes, &wanted.interval);
            hold(wanted);
            result = R"({"stopReason":"end_turn"})";
        }
        fmt::print("{{\"jsonrpc\":\"2.0\",\"id\":{},\"result\":{}}}\n", memberOf(line, "id"), result);
        std::fflush(stdout);
    }
    return 0;
}

// The agents' copy of this program bears this name, by which main tells which part to play.
constexpr std::string_view agentName = "speaker";

class Agents {
public:
    explicit Agents(int count)
    {
        host.serve();
        const std::string program = fmt::format("{}/{}", host.project(), agentName);
        std::filesystem::copy_file("/proc/self/exe", program);
        const std::string members =
            fmt::format(R"("provider":"acp","executable":"{}","project":"{}")", program, host.project());
        for (int agent = 0; agent < count; ++agent) {
            if (const std::string reply = host.start(members); !reply.contains(R"("state":"dispatched")"))
                throw std::runtime_error("the host answered " + reply);
            // host.target names the session just started; it is saved because the next start
            // replaces it.
            targets.push_back(host.target);
        }
    }

    void ask(const std::string& target, const Speech& speech)
    {
        // The host object speaks to its current target, so this also decides whose status a later
        // statusUntil waits for.
        host.target = target;
        const std::string reply = host.tell(fmt::format(R"("op":"session.message","data":"{} {} {}")", speech.lines,
                                                        speech.bytes, speech.interval));
        if (!reply.contains(R"("state":"dispatched")"))
            throw std::runtime_error("the host answered " + reply);
    }

    std::int64_t kilobytes(std::string_view name) { return readProcessStatus(host.daemon().id(), name); }

    // Of the host so far, on all processors.
    std::int64_t processorTime()
    {
        // This clock adds up the time of the process's threads, so it can run faster than the wall
        // clock.
        clockid_t clock{};
        timespec time{};
        ::clock_getcpuclockid(host.daemon().id(), &clock);
        ::clock_gettime(clock, &time);
        return time.tv_sec * 1'000'000'000 + time.tv_nsec;
    }

    RunningHost host;
    std::vector<std::string> targets;
};

// Takes in what a session says from now on, until so many pieces have come.
class Follower {
public:
    Follower(const RunningHost& host, const std::string& target, std::string_view cursor) : client_(host.socket())
    {
        client_.call(fmt::format(R"({{"id":"a","op":"session.subscribe","after":{},"target":{}}})", cursor, target));
    }

    Times follow(std::size_t pieces)
    {
        Times times;
        std::array<core::SessionEvent, core::maximumBatchEvents> events;
        while (times.size() < pieces) {
            const auto page = client_.receive();
            const std::int64_t arrived = now();
            const auto batch = core::readEventBatch(asBytes(page->payload), events).value();
            for (const core::SessionEvent& event : batch) {
                const std::string_view text = asText(event.data);
                // An event may hold several pieces, so marks are counted, not events. atoll stops
                // at the semicolon behind the stamp. Pieces of one page share its arrival time,
                // and the last page can bring more than were asked for.
                for (std::size_t at = text.find('@'); at != text.npos; at = text.find('@', at + 1))
                    times.push_back(arrived - std::atoll(text.data() + at + 1));
            }
        }
        return times;
    }

private:
    LocalClient client_;
};

// Agents that write 50 short pieces of an answer a second, each with a client of its own.
void measureStreams(int count, json::Writer& report)
{
    constexpr std::size_t pieces = 250;
    Agents agents(count);
    std::vector<Times> arrivals(agents.targets.size());
    std::vector<std::unique_ptr<Follower>> followers;
    for (const std::string& target : agents.targets) {
        agents.host.target = target;
        // The cursor is taken when the session is idle and hasn't been asked anything, so the
        // follower gets the whole speech and nothing before it.
        const std::string cursor = memberOf(agents.host.statusUntil(R"("session_state":"idle")"), "cursor");
        followers.push_back(std::make_unique<Follower>(agents.host, target, cursor));
    }
    std::int64_t busy = 0;
    std::int64_t begin = 0;
    {
        std::vector<std::jthread> threads;
        // arrivals already has its full size, so each thread fills a place of its own without a
        // lock. The end of the block joins the threads, and the readings after it thus cover the
        // last piece.
        for (std::size_t place = 0; place < followers.size(); ++place)
            threads.emplace_back([&, place] { arrivals[place] = followers[place]->follow(pieces); });
        for (const std::string& target : agents.targets)
            agents.ask(target, {.lines = pieces, .bytes = 10, .interval = 20'000'000});
        busy = agents.processorTime();
        begin = now();
    }
    const std::int64_t time = now() - begin;
    busy = agents.processorTime() - busy;
    Times all;
    for (const Times& times : arrivals)
        std::ranges::copy(times, std::back_inserter(all));
    std::ranges::sort(all);
    report.key(fmt::format("line_to_client_with_{}_agents", count)).beginObject();
    report.member("p50_us", microsecondsAt(all, 0.5)).member("p99_us", microsecondsAt(all, 0.99));
    // One second of processor time in five gives 20; several busy processors can bring it above
    // 100.
    report.member("processor_percent", busy * 100 / time).endObject();
}

// One that writes as fast as the host takes it.
void measureFlood(std::string_view name, const Speech& speech, json::Writer& report)
{
    Agents agents(1);
    const std::int64_t begin = now();
    agents.ask(agents.targets.front(), speech);
    agents.host.statusUntil(R"("session_state":"idle")");
    const std::int64_t milliseconds = (now() - begin) / 1'000'000;
    // 20'000 lines in 400 ms are 50'000 a second. At least one millisecond is assumed, so as not
    // to divide by zero.
    report.member(name, speech.lines * 1000 / std::max<std::int64_t>(milliseconds, 1));
}

void measureEndlessLine(json::Writer& report)
{
    Agents agents(1);
    // VmHWM is the peak, so the difference shows what the line added at its worst, even if that
    // memory has been freed since.
    const std::int64_t before = agents.kilobytes("VmHWM:");
    const std::int64_t begin = now();
    agents.ask(agents.targets.front(), {.lines = 1, .bytes = 1'000'000'000});
    agents.host.statusUntil(R"("ended_by":"provider_line_limit")"); // it is longer than any agent may say
    report.key("line_of_1_gb").beginObject().member("milliseconds", (now() - begin) / 1'000'000);
    report.member("more_memory_kb", agents.kilobytes("VmHWM:") - before).endObject();
}

void measureIdle(json::Writer& report)
{
    Agents first(1);
    const std::int64_t one = first.kilobytes("VmRSS:");
    // The first host still runs beside this one, but each figure is read from its own process.
    Agents all(256);
    report.member("memory_with_1_idle_agent_kb", one).member("memory_with_256_idle_agents_kb", all.kilobytes("VmRSS:"));
}

std::string measure()
{
    std::string text;
    json::Writer report(text);
    report.beginObject();
    measureStreams(1, report);
    measureStreams(50, report);
    measureFlood("short_lines_a_second", {.lines = 20'000, .bytes = 10}, report);
    measureFlood("lines_below_1_mib_a_second", {.lines = 50, .bytes = 1'048'000}, report);
    measureEndlessLine(report);
    measureIdle(report);
    report.endObject().finish().value();
    return text;
}

} // namespace

int main(int, char** values)
{
    // Agents must turn off here: further on they would start hosts and agents of their own.
    if (std::string_view(values[0]).ends_with(agentName))
        return beAgent();
    try {
        fmt::print("{}\n", measure());
        return 0;
    } catch (const std::exception& error) {
        fmt::print(stderr, "{}\n", error.what());
        return 1;
    }
}
