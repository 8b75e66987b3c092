// Measures the daemon from outside: how fast it starts and answers, and what it costs while nobody needs it.
//
//     korvo-daemon-load [--store-mb N]
//
// The korvo-host beside this program serves a new folder, which is gone afterwards. With `--store-mb` its store holds
// that much before the restarts. The result is one line of JSON.

#include "base/Clock.h"
#include "base/JsonWriter.h"
#include "base/testing/ProcessStatus.h"
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "benchmarks/Times.h"
#include "core/testing/LocalClient.h"
#include "host/store/HostStore.h"

#include <charconv>
#include <csignal>
#include <fmt/format.h>
#include <fstream>
#include <thread>

using namespace korvo;
using korvo::testing::LocalClient;

namespace {

constexpr std::size_t places = 128; // that the host has for clients
// Requests in one call of measureHello, shared among its clients: with 127 of them, each asks 157
// or 158 times.
constexpr std::size_t samples = 20'000;
constexpr std::chrono::seconds idleTime{10};

// The host's process, from one start to its end.
class Daemon {
public:
    // Members are initialised in the order of their declaration, so begun_ takes the time before
    // program_ starts the process. The start counts as over once the host reports that it listens;
    // the long patience leaves room for a start with a large store.
    explicit Daemon(const std::string& state)
        : begun_(systemClock().monotonicNanoseconds()),
          program_({korvo::testing::builtProgram("korvo-host"), "--state-dir", state},
                   {.environment = {"LC_ALL=C"}, .patience = std::chrono::minutes(10)})
    {
        program_.waitForLine("listening on " + state);
        startMilliseconds = (systemClock().monotonicNanoseconds() - begun_) / 1'000'000;
    }

    // Waiting for the process to go lets the next Daemon use the same state folder without meeting
    // this one.
    void end(int signal)
    {
        program_.signal(signal);
        program_.wait();
    }

    // A number that the system keeps for each thread, of all threads together.
    std::int64_t sumOverThreads(std::string_view name) const
    {
        // A thread that has ended has no entry under task any more, so the difference between two
        // sums is meaningful while the set of threads stays the same.
        std::int64_t sum = 0;
        for (const auto& thread : std::filesystem::directory_iterator(fmt::format("/proc/{}/task", program_.id())))
            sum += korvo::testing::readProcessStatus(thread.path(), name);
        return sum;
    }

    std::int64_t residentKilobytes() const
    {
        return korvo::testing::readProcessStatus(program_.id(), "VmRSS:");
    }

    std::int64_t startMilliseconds;

private:
    std::int64_t begun_;
    korvo::testing::Program program_;
};

// One client that always has many requests under way, until this object goes.
class Flood {
public:
    // The thread keeps a reference, so the client must outlive this object and must not be used
    // elsewhere meanwhile. Destroying the jthread requests the stop and joins.
    explicit Flood(LocalClient& client) : thread_([&client](const std::stop_token& ended) { run(client, ended); }) {}

private:
    static void run(LocalClient& client, const std::stop_token& ended)
    {
        constexpr const char* request = R"({"id":"f","op":"api.describe","method":"session.start"})";
        constexpr int underWay = 64;
        for (int count = 0; count < underWay; ++count)
            client.send(request);
        // A new request follows each reply, so 64 are outstanding whenever the condition is
        // checked. That is why 64 replies remain to be taken after the loop; left unread, they
        // would reach the next Flood on this client.
        for (; !ended.stop_requested(); client.send(request))
            client.receive();
        for (int count = 0; count < underWay; ++count)
            client.receive();
    }

    std::jthread thread_;
};

// Every client asks in its turn, and all others stay connected.
void measureHello(std::vector<LocalClient>& clients, bool flooded, json::Writer& report)
{
    Times times;
    times.reserve(samples);
    while (times.size() < samples) {
        LocalClient& client = clients[times.size() % clients.size()];
        const std::int64_t asked = systemClock().monotonicNanoseconds();
        const std::string reply = client.call(R"({"id":"1","op":"hello"})");
        times.push_back(systemClock().monotonicNanoseconds() - asked);
        if (!reply.starts_with(R"({"id":"1","ok":true)"))
            throw std::runtime_error("the host answered " + reply);
    }
    std::ranges::sort(times);
    report.beginObject()
        .member("connections", clients.size())
        .member("flooded", flooded)
        .member("median_us", microsecondsAt(times, 0.5))
        .member("p99_us", microsecondsAt(times, 0.99))
        .member("slowest_us", microsecondsAt(times, 1))
        .endObject();
}

void measureAnswers(const std::string& socket, json::Writer& report)
{
    LocalClient flooding(socket);
    std::vector<LocalClient> clients;
    report.key("hello").beginArray();
    // With the flooding client the host has 2 and then 128 connections, the latter filling its
    // places. The client of the first round stays, so the second adds 126.
    for (const std::size_t connections : {std::size_t(1), places - 1}) { // and the flooding one
        while (clients.size() < connections)
            clients.emplace_back(socket);
        measureHello(clients, false, report);
        // The flood lasts until the end of this pass of the loop, so it is over, with its replies
        // drained, before the next quiet measurement.
        const Flood flood(flooding);
        measureHello(clients, true, report);
    }
    report.endArray();
}

void measureIdleness(const Daemon& daemon, json::Writer& report)
{
    std::this_thread::sleep_for(std::chrono::seconds(2)); // until all that follows a start is done
    // A thread gives up the processor voluntarily when it waits, so the rise of this counter
    // stands for wake-ups: 30 more in 10 seconds are reported as 3 a second.
    const std::int64_t before = daemon.sumOverThreads("voluntary_ctxt_switches:");
    std::this_thread::sleep_for(idleTime);
    const std::int64_t wakeUps = daemon.sumOverThreads("voluntary_ctxt_switches:") - before;
    report.member("idle_wake_ups_per_second", static_cast<double>(wakeUps) / static_cast<double>(idleTime.count()))
        .member("idle_resident_kb", daemon.residentKilobytes());
}

// Writes to the store directly, so measure calls it while no daemon runs. 1000 rows of 1000 bytes
// make a megabyte in one transaction: 100 megabytes are 100'000 rows, from load/0/0 to
// load/99/999.
Outcome fillStore(const std::string& state, unsigned megabytes)
{
    constexpr Sql insertRow = "INSERT INTO meta(key,value) VALUES(?,?)";
    constexpr int rowsPerMegabyte = 1000;
    const std::string value(1000, 'x');
    const host::StateFolder folder = TRY(host::StateFolder::open(state));
    const host::HostStore store = TRY(host::openHostStore(folder, {}));
    for (unsigned megabyte = 0; megabyte < megabytes; ++megabyte) {
        auto change = TRY(Transaction::begin(*store.connection));
        for (int row = 0; row < rowsPerMegabyte; ++row)
            TRY(store.connection->execute(insertRow, fmt::format("load/{}/{}", megabyte, row), value));
        TRY(change.commit());
    }
    return store.database->durability().flushNow();
}

Result<std::string> measure(unsigned storeMegabytes)
{
    // The folder is declared first and so outlives the daemons that use it. The starts build on
    // each other: a new folder, then a stop by SIGTERM, then SIGKILL, which gives the host no
    // chance to tidy up.
    const korvo::testing::TemporaryFolder place;
    const std::string state = place / "state";
    std::string text;
    json::Writer report(text);
    report.beginObject();
    {
        Daemon daemon(state);
        report.member("first_start_ms", daemon.startMilliseconds);
        measureAnswers(state + "/host.sock", report);
        daemon.end(SIGTERM);
    }
    if (storeMegabytes > 0) {
        TRY(fillStore(state, storeMegabytes));
        Daemon(state).end(SIGTERM); // It checks what it didn't write itself.
    }
    {
        Daemon daemon(state);
        report.member("store_mb", storeMegabytes).member("start_after_stop_ms", daemon.startMilliseconds);
        measureIdleness(daemon, report);
        daemon.end(SIGKILL);
    }
    Daemon daemon(state);
    report.member("start_after_kill_ms", daemon.startMilliseconds).endObject();
    daemon.end(SIGTERM);
    TRY(report.finish());
    return text;
}

// No arguments mean 0, which leaves the store unfilled; nullopt makes main print the usage. The
// number must be used up to its end, so 12x is refused, as are -1, an empty text and a value too
// large for unsigned.
std::optional<unsigned> readStoreSize(std::span<char*> arguments)
{
    unsigned megabytes = 0;
    if (arguments.empty())
        return megabytes;
    if (arguments.size() != 2 || arguments[0] != std::string_view("--store-mb"))
        return std::nullopt;
    const std::string_view number = arguments[1];
    const auto [end, error] = std::from_chars(number.begin(), number.end(), megabytes);
    return error == std::errc() && end == number.end() ? std::optional(megabytes) : std::nullopt;
}

} // namespace

// Exits with 2 for wrong arguments and with 1 for a failed measurement, whether that comes as an
// error in the result or as an exception.
int main(int count, char** values)
try {
    const auto storeMegabytes = readStoreSize(std::span(values, static_cast<std::size_t>(count)).subspan(1));
    if (!storeMegabytes) {
        fmt::print(stderr, "usage: korvo-daemon-load [--store-mb N]\n");
        return 2;
    }
    const auto report = measure(*storeMegabytes);
    if (!report) {
        fmt::print(stderr, "{}\n", errorName(report.error()));
        return 1;
    }
    fmt::print("{}\n", *report);
} catch (const std::exception& failure) {
    fmt::print(stderr, "{}\n", failure.what());
    return 1;
}
