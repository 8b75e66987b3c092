// Writes to a host's store as fast as it can, with every commit on disk before its key is printed:
//
//     korvo-store-load --state-dir DIR [--writers N] [--seconds S] [--store-key os|file]
//
// The store is opened as the daemon does it, and made if it is missing. Each line is the key of a row that will be
// there whatever happens next; the last line tells in JSON how fast it went.

#include "base/Clock.h"
#include "base/JsonWriter.h"
#include "benchmarks/Times.h"
#include "host/platform/StateEntries.h"
#include "host/process/StoreKeyRun.h"
#include "host/store/HostStore.h"
#include "host/store/StoreKeyHelper.h"

#include <fmt/format.h>
#include <unistd.h>

using namespace korvo;
using namespace korvo::host;

namespace {

constexpr Sql insertRow = "INSERT INTO meta(key,value) VALUES(?,?)";
constexpr std::int64_t nanosecondsPerSecond = 1'000'000'000;

// An empty stateDirectory means that none was given, which readSettings refuses. The other members
// hold what applies without their option.
struct Settings {
    std::string stateDirectory;
    unsigned writers = 1;
    unsigned seconds = 10;
    StoreKeyRequest storeKey = StoreKeyRequest::File;
};

// The whole text has to be the number: "10s" fails because reading stops before the s, and so do
// an empty text, a minus sign for an unsigned number and a value too large for the type.
template <class Number>
bool readNumber(std::string_view text, Number& into)
{
    const auto [end, error] = std::from_chars(text.begin(), text.end(), into);
    return error == std::errc() && end == text.end();
}

// Takes a name and its value at a time. An unknown name or a bad value leaves understood false and
// ends the reading, and a name without a value remains as a single argument, which is refused
// after the loop. If an option is repeated, the last one counts.
std::optional<Settings> readSettings(std::span<const std::string_view> arguments)
{
    Settings settings;
    for (; arguments.size() >= 2; arguments = arguments.subspan(2)) {
        const std::string_view value = arguments[1];
        bool understood = false;
        if (arguments[0] == "--state-dir") {
            settings.stateDirectory = value;
            understood = true;
        } else if (arguments[0] == "--writers") {
            understood = readNumber(value, settings.writers) && settings.writers > 0;
        } else if (arguments[0] == "--seconds") {
            understood = readNumber(value, settings.seconds);
        } else if (arguments[0] == "--store-key") {
            const auto request = valueNamed<StoreKeyRequest>(value);
            // The fallback never takes effect, since a name that isn't known is refused just
            // below.
            settings.storeKey = request.value_or(StoreKeyRequest::File);
            understood = request.has_value();
        }
        if (!understood)
            return std::nullopt;
    }
    if (!arguments.empty() || settings.stateDirectory.empty())
        return std::nullopt;
    return settings;
}

// In one call, so that lines of several writers don't mix.
Outcome printLine(std::string line)
{
    line += '\n';
    return writeAll(STDOUT_FILENO, asBytes(line));
}

// How long each commit took.
Result<Times> write(Database& database, const std::string& prefix, std::int64_t deadline)
{
    // Each writer opens a Store of its own on the one database that they share.
    const auto store = TRY(Store::open(database, Store::Access::readWrite));
    Times times;
    // The time is checked only before a commit, so the last one may end after the deadline. If the
    // deadline has already passed, as with --seconds 0, no row is written.
    for (std::int64_t now = systemClock().monotonicNanoseconds(); now < deadline;) {
        // The number of commits so far serves as the row's number, and the prefix differs for each
        // writer, so no two rows get the same key.
        const std::string key = fmt::format("{}/{}", prefix, times.size());
        // Must come before the key is printed: a failure returns from here, so a key on the output
        // means that its insert had succeeded.
        TRY(store->execute(insertRow, key, "a row of the load program"));
        // Taken before the printing, and the clock is read again after it, so a slow reader of the
        // output doesn't make commits look slow.
        const std::int64_t end = systemClock().monotonicNanoseconds();
        times.push_back(end - now);
        TRY(printLine(key));
        now = systemClock().monotonicNanoseconds();
    }
    return times;
}

// Takes its own copy of the times because it sorts them. Without any commits the flushes are
// divided by 1 instead of 0, and the rate likewise takes zero seconds as one.
Result<std::string> report(Times times, const Settings& settings, std::uint64_t flushes, std::uint64_t largestLog)
{
    std::ranges::sort(times);
    const double commits = static_cast<double>(std::max<std::size_t>(times.size(), 1));
    std::string text;
    json::Writer writer(text);
    writer.beginObject()
        .member("writers", settings.writers)
        .member("commits", times.size())
        .member("commits_per_second", static_cast<double>(times.size()) / std::max(settings.seconds, 1u))
        .member("median_us", microsecondsAt(times, 0.5))
        .member("p99_us", microsecondsAt(times, 0.99))
        .member("slowest_us", microsecondsAt(times, 1))
        .member("flushes_per_commit", static_cast<double>(flushes) / commits)
        .member("largest_log_bytes", largestLog)
        .endObject();
    TRY(writer.finish());
    return text;
}

Outcome load(const Settings& settings)
{
    const StateFolder state = TRY(StateFolder::open(settings.stateDirectory));
    // Held until the function returns. It is declared before the store and so is destroyed after
    // it, which keeps another host out until the store is closed.
    const auto lock = korvo_host_lock(state.folder());
    if (!lock)
        return lock.error() == Error::Busy ? Error::HostAlreadyRunning : lock.error();
    // Only after the lock: without it, these could be files that a running host is still writing.
    TRY(sweepStaleTemporaryFiles(state.folder(), unfinishedRecordPrefix));
    // Goes to stderr, because stdout carries nothing but keys and the final report.
    const auto announce = [](std::string_view text) { fmt::print(stderr, "{}", text); };
    const HostStore host = TRY(openHostStore(
        state, {.storeKey = settings.storeKey, .runHelper = runStoreKeyProgram, .announce = announce}));

    // Read after the store was opened, so that the flushes of opening it don't count towards the
    // commits.
    const std::uint64_t flushesBefore = host.database->durability().figures().flushes.count;
    // Eight random bytes as text, so that a further run on the same folder doesn't meet the keys
    // of an earlier one.
    const std::string run = hexText(TRY(systemRandom().draw<8>()));
    // One deadline for all writers. The constant has 64 bits, so the product does too; ten seconds
    // are already 10,000,000,000 nanoseconds, more than 32 bits can hold.
    const std::int64_t deadline = systemClock().monotonicNanoseconds() + settings.seconds * nanosecondsPerSecond;
    // Has its full size before a thread starts. Each writer fills only its own place and nothing
    // moves, so no lock is needed.
    std::vector<Result<Times>> results(settings.writers);
    {
        // The end of this block joins the threads, as the destructor of a jthread does. Only then
        // may the results be read, and only then is the report sure to be the last line.
        std::vector<std::jthread> writers;
        for (unsigned writer = 0; writer < settings.writers; ++writer) {
            // The number is captured by value, since the loop changes its variable while the
            // threads run; all else outlives them and is captured by reference.
            writers.emplace_back([&, writer] {
                results[writer] = write(*host.database, fmt::format("load/{}/{}", run, writer), deadline);
            });
        }
    }
    Times all;
    // The first writer that failed decides the outcome: its error is returned and no report is
    // printed, though the keys already printed stay valid.
    for (auto& result : results)
        std::ranges::copy(TRY(std::move(result)), std::back_inserter(all));
    const Durability::Figures figures = host.database->durability().figures();
    const std::uint64_t flushes = figures.flushes.count - flushesBefore;
    return printLine(TRY(report(std::move(all), settings, flushes, figures.largestLogBytes)));
}

} // namespace

int main(int count, char** values)
{
    const std::vector<std::string_view> arguments(values + 1, values + count);
    // Asked before the options are read, since a call as the helper has arguments of its own and
    // must not open a store.
    if (!arguments.empty() && arguments[0] == "store-key-helper")
        return runStoreKeyHelper(std::span(arguments).subspan(1));

    const auto settings = readSettings(arguments);
    if (!settings) {
        fmt::print(stderr,
                   "usage: korvo-store-load --state-dir DIR [--writers N] [--seconds S] [--store-key os|file]\n");
        return 2;
    }
    // The exit status is 1 if the load failed, 2 for arguments that weren't understood, and 0 when
    // main runs to its end.
    if (const Outcome loaded = load(*settings); !loaded) {
        fmt::print(stderr, "{}\n", errorName(loaded.error()));
        return 1;
    }
}
