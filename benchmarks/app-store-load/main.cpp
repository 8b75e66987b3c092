// How fast the app's database is when it is large:
//
//     korvo-app-store-load FILE [MEGABYTES]
//
// The file is filled the first time, with 5,000 sessions and one of 100,000 items; the next runs find it again. Each
// line is one figure.

#include "base/Clock.h"
#include "benchmarks/Times.h"
#include "client/store/SavedConversations.h"
#include "client/store/SavedOverview.h"
#include "client/store/history/HistoryBuild.h"
#include "client/store/history/HistoryMemory.h"
#include "client/store/history/HistorySearch.h"
#include "client/store/testing/AppStore.h"
#include "client/store/testing/SavedEvents.h"
#include "core/records/history/History.h"
#include "core/testing/RandomSession.h"

#include <filesystem>
#include <fmt/format.h>

using namespace korvo;
using core::RecordEvents;
using core::SessionTarget;
using core::targetOf;
using testing::AppStore;
using testing::pagesOf;

namespace {

// `fill` numbers its ordinary sessions from 2 to 4,999, which makes 4,998; `large` and `answered`
// complete the 5,000. `measureOverview` saves as many entries in pages of 100, so this must stay a
// multiple of 100.
constexpr std::uint32_t sessionCount = 5'000;
constexpr int itemCount = 100'000;
const SessionTarget large = targetOf(1, 1);
// The number lies far beyond `sessionCount`, so the loop in `fill` never writes to this session.
const SessionTarget answered = targetOf(1, 1'000'000);

double millisecondsOf(const auto& work)
{
    const std::int64_t begun = systemClock().monotonicNanoseconds();
    work();
    return static_cast<double>(systemClock().monotonicNanoseconds() - begun) / 1e6;
}

// Of an even number of runs it takes the upper of the two in the middle: with 50, index 25.
// `times` must be at least 1.
double median(int times, const auto& work)
{
    std::vector<double> all;
    for (int i = 0; i < times; ++i)
        all.push_back(millisecondsOf(work));
    std::ranges::sort(all);
    return all[all.size() / 2];
}

void tell(std::string_view what, double value, std::string_view unit)
{
    fmt::print("{:<60} {:>10.2f} {}\n", what, value, unit);
    // Shows each figure as soon as it is known, even when the output goes to a pipe or file.
    std::fflush(stdout);
}

// The same events in the name of another session.
std::vector<core::SessionEvent> eventsOf(const RecordEvents& events, const SessionTarget& target,
                                         std::uint64_t after = 0)
{
    // `after` moves the sequences on, so that the same events can follow themselves: copy number 3
    // of n events is saved with 3n added.
    std::vector<core::SessionEvent> all = events.all();
    for (core::SessionEvent& event : all)
        event.target = target, event.sequence += after;
    return all;
}

// Counts the events' data alone, without targets or sequences.
std::size_t bytesOf(std::span<const core::SessionEvent> events)
{
    std::size_t bytes = 0;
    for (const core::SessionEvent& event : events)
        bytes += event.data.size();
    return bytes;
}

// 100,000 messages with 400 bytes of filling each, so a little over 40 MB of text.
RecordEvents longSession()
{
    RecordEvents events(large);
    for (int item = 0; item < itemCount; ++item)
        events.message({core::messageLine(fmt::format("Step {}: {}", item, std::string(400, 'x')))});
    return events;
}

// An answer that came word by word.
RecordEvents longAnswer()
{
    RecordEvents events(answered);
    for (int piece = 0; piece < 10'000; ++piece)
        events.message({core::messageLine("ten bytes ", RecordMode::Delta)});
    return events;
}

// Holds the open store and takes the figures one after another. The measurements share the file
// and build on each other: `measurePages` needs the history of `large` that `measureHistory`
// builds.
class Load {
public:
    explicit Load(const std::string& path) : store_(path) { store_.opened().value(); }

    SavedConversations conversations() { return SavedConversations(*store_); }

    void save(const SessionTarget& target, std::span<const core::SessionEvent> events)
    {
        // Goes in parts of 5,000 events and waits for each before the next: 12,000 events become
        // 5,000, 5,000 and 2,000. No events, no save.
        for (const std::size_t part = 5'000; !events.empty(); events = events.subspan(std::min(part, events.size())))
            store_.wait(conversations().save(target, pagesOf(events.first(std::min(part, events.size()))))).value();
    }

    void newest(const SessionTarget& target)
    {
        store_.wait(conversations().events(target, {.limit = 512, .newest = true})).value();
    }

    double fileMegabytes()
    {
        // Free pages are left out, since SQLite keeps them in the file for reuse: 10,000 pages
        // with 2,000 free give 8,000 × 4096 bytes, or 32.77 MB. The factor holds for pages of 4096
        // bytes.
        const auto pages = store_.wait((*store_).read([](Store& store) -> Result<std::int64_t> {
            return TRY(store.queryInteger("PRAGMA page_count")) - TRY(store.queryInteger("PRAGMA freelist_count"));
        }));
        return static_cast<double>(pages.value()) * 4096 / 1e6;
    }

    void fill(std::size_t megabytes)
    {
        const RecordEvents some = core::RandomSession(1, 40).events(4'000);
        // How often the sample must be repeated in each session: 1,000 MB over 5,000 sessions is
        // 200,000 bytes each, divided by the sample's size. At least once, so a small request can
        // give a larger file, and the two special sessions come on top.
        const std::size_t times = std::max<std::size_t>(1, megabytes * 1'000'000 / sessionCount / bytesOf(some.all()));
        for (std::uint32_t session = 2; session < sessionCount; ++session) {
            for (std::size_t time = 0; time < times; ++time)
                save(targetOf(1, session), eventsOf(some, targetOf(1, session), time * some.all().size()));
        }
        const RecordEvents session = longSession(), answer = longAnswer();
        save(large, session.all());
        save(answered, answer.all());
    }

    void measureEvents()
    {
        const RecordEvents page = core::RandomSession(2, 1).events(4'000);
        // The counter is read before and after, as only the difference belongs to these saves.
        const auto flushes = [&] { return (*store_).file().durability().figures().flushes.count; };
        const std::uint64_t before = flushes();
        std::size_t pages = 0;
        for (std::uint64_t round = 0; round < 20; ++round) {
            std::vector<std::future<Result<std::uint64_t>>> answers;
            for (std::uint32_t session = 1; session <= 50; ++session) {
                // `now()` sets these sessions apart from those that an earlier run left in the
                // same file. It doesn't change during a run, so each round continues the sessions
                // of the round before.
                const SessionTarget target = targetOf(2, session, now());
                // All 50 saves are asked for before any is waited for, which gives the store the
                // chance to let them share a flush. 1,000 pages with 250 flushes would show as
                // 0.25.
                answers.push_back(store_.ask(conversations().save(
                    target, pagesOf(eventsOf(page, target, round * page.all().size())))));
            }
            pages += answers.size();
            for (auto& answer : answers)
                answer.get().value();
        }
        tell("event pages of 50 sessions, flushes a page", static_cast<double>(flushes() - before) / pages, "");
    }

    void measureHistory()
    {
        const double before = fileMegabytes();
        const RecordEvents session = longSession();
        const std::vector<core::SessionEvent>& events = session.all();
        const double size = static_cast<double>(bytesOf(events)) / 1e6;
        const double time = millisecondsOf(
            [&] { store_.wait(HistoryBuild(*store_).run(large, HistoryStart::startOver)).value(); });
        // Megabytes by milliseconds, hence the 1000: 40 MB in 2,000 ms are 20 MB/s.
        tell("building history", size / time * 1000, "MB/s");
        tell("building history in core alone", size / reduceAlone(events) * 1000, "MB/s");
        tell("history in the file for a MB of events", (fileMegabytes() - before) / size, "MB");
        const double middle = fileMegabytes();
        store_.wait(HistoryBuild(*store_).run(answered, HistoryStart::startOver)).value();
        // The answer's text is 10,000 pieces of 10 bytes, or 0.1 MB. Growth of 0.25 MB therefore
        // shows as 2.5 times.
        tell("history of an answer in 10,000 pieces, for its text", (fileMegabytes() - middle) / 0.1, "times");
    }

    void measurePages()
    {
        SavedHistory history(*store_);
        // One snapshot serves all the pages and searches below, so they look at the same state of
        // the history.
        const HistorySnapshot snapshot = store_.wait(history.snapshot(large)).value().value();
        const auto page = [&](std::string_view name, const HistoryRange& range) {
            tell(name, median(50, [&] { store_.wait(history.page(snapshot, range)).value(); }), "ms");
        };
        page("the newest 32 items", {});
        page("32 items in the middle", {.before = core::HistoryPosition{itemCount / 2, 0}});
        page("the oldest 32 items", {.after = core::HistoryPosition{0, 0}});
        for (const bool ignoresCase : {false, true}) {
            HistorySearch search{.snapshot = snapshot, .query = "not to be found", .ignoresCase = ignoresCase};
            // Each step goes on from the search that the last one returned, so the 50 runs cover
            // successive steps and not the same one. The query stands in no item of `large`, so no
            // match cuts a step short.
            tell(ignoresCase ? "a step of search, ignoring case" : "a step of search",
                 median(50, [&] { search = store_.wait(searchHistory(*store_, search)).value().search; }), "ms");
        }
    }

    void measureOverview()
    {
        SavedOverview overview(*store_);
        const HostId host = targetOf(3, 1).host;
        // Taken from the clock, so that a later run on the same file brings a higher revision.
        const std::uint64_t revision = static_cast<std::uint64_t>(now()) + 1;
        std::vector<OverviewEntry> hints;
        for (std::uint64_t after = 0; after < sessionCount; after += 100) {
            OverviewPage page{.revision = revision, .after = after, .next = after + 100, .entries = {}};
            for (std::uint64_t i = after; i < after + 100; ++i) {
                // Padded with zeros to 48 digits, so that the keys sort as text in the order of
                // their numbers; unpadded, "10" would come before "9".
                const std::string key = fmt::format("{:048}", i);
                const std::string record = fmt::format(R"({{"title":"{}","order":{}}})", std::string(600, 't'), i);
                page.entries.push_back({{key.begin(), key.end()}, {record.begin(), record.end()}});
            }
            // The last page, from 4,900 on, would name 5,000 as the next, where there is nothing;
            // it says 0 instead.
            if (page.next == sessionCount)
                page.next = 0;
            // Overwritten on each turn, so after the loop it holds the entries of the last page.
            hints = page.entries;
            store_.wait(overview.save(host, OverviewKind::sessions, page)).value();
        }
        tell("the first 256 of 5,000 sessions", median(20, [&] { store_.wait(overview.snapshot(host)).value(); }), "ms");
        const auto commits = (*store_).file().durability().current();
        // These entries were saved just before with the same content, so the difference in commits
        // is what unchanged hints cost.
        store_.wait(overview.saveHints(host, hints, {})).value();
        tell("commits of hints that change nothing",
             static_cast<double>((*store_).file().durability().current() - commits), "");
    }

    // Somebody types while a history is built and 20 sessions stream.
    void measureDrafts()
    {
        HistoryBuild history(*store_);
        // Only asked for here, so the build runs while the loop below measures.
        const auto build = store_.ask(history.run(large, HistoryStart::rebuild));
        const RecordEvents page = core::RandomSession(2, 1).events(4'000);
        Times drafts, turns;
        for (std::uint64_t round = 0; round < 400; ++round) {
            std::vector<std::future<Result<std::uint64_t>>> streams;
            // New events come in every fifth round only, which is 80 of the 400. `round / 5`
            // numbers those rounds without gaps, so round 10 saves copy 2, right after copy 1 of
            // round 5.
            for (std::uint32_t session = 1; session <= 20 && round % 5 == 0; ++session) {
                const SessionTarget target = targetOf(4, session, now());
                streams.push_back(store_.ask(conversations().save(
                    target, pagesOf(eventsOf(page, target, round / 5 * page.all().size())))));
            }
            const auto draft = [](Store& store) {
                return store.execute("INSERT OR REPLACE INTO logical_drafts VALUES(zeroblob(16),zeroblob(65536),X'01')");
            };
            // The work does nothing, so its time is the wait until the store gets to it.
            // Milliseconds become nanoseconds here, as `Times` holds them.
            turns.push_back(static_cast<std::int64_t>(
                millisecondsOf([&] { store_.wait((*store_).note([](Store&) { return Outcome(); })).value(); }) * 1e6));
            drafts.push_back(
                static_cast<std::int64_t>(millisecondsOf([&] { store_.wait((*store_).write(draft)).value(); }) * 1e6));
            // Waited for only after both timings, so that the streams compete with the draft while
            // it is measured.
            for (auto& stream : streams)
                stream.get().value();
        }
        std::ranges::sort(drafts);
        std::ranges::sort(turns);
        // `microsecondsAt` needs sorted times. With 400 drafts, 0.99 × 399 is cut to index 395;
        // the part 1 below gives index 399, the longest.
        tell("99 of 100 drafts saved under load within", static_cast<double>(microsecondsAt(drafts, 0.99)) / 1000, "ms");
        tell("the longest wait for the store's loop", static_cast<double>(microsecondsAt(turns, 1)) / 1000, "ms");
        // Keeps `history` alive until its build is through.
        build.wait();
    }

private:
    // Seconds, since the milliseconds don't fit into 32 bits.
    static std::uint32_t now() { return static_cast<std::uint32_t>(started / 1000); }

    // Milliseconds.
    static double reduceAlone(std::span<const core::SessionEvent> events)
    {
        // Finds nothing and keeps nothing, so that the time is that of the reduction without a
        // database.
        struct Nothing final : core::HistorySink {
            Result<std::optional<Stored>> findItem(const core::ItemId&, Arena&) override { return std::nullopt; }
            Result<std::optional<Stored>> findOpenRequest(std::string_view, Arena&) override { return std::nullopt; }
            Outcome store(const core::HistoryEntry&, const core::ItemValue&, core::TextChange, std::string_view,
                          Arena&) override
            {
                return {};
            }
        } nothing;
        HistoryMemory memory;
        core::History history(large, memory);
        core::History::Stop stop;
        return millisecondsOf([&] {
            // Goes in steps of 32 events, the last one shorter, and resolves each step before
            // preparing the next.
            for (std::span rest = events; !rest.empty(); rest = rest.subspan(std::min<std::size_t>(32, rest.size()))) {
                history.prepare(rest.first(std::min<std::size_t>(32, rest.size())), nothing, stop).value();
                history.resolve(true).value();
            }
        });
    }

    // Read once at the start of the program, so that every `now()` of a run agrees.
    static inline const std::int64_t started = systemClock().unixMilliseconds().value();
    AppStore store_;
};

} // namespace

int main(int count, char** arguments)
{
    if (count < 2 || count > 3) {
        fmt::print(stderr, "usage: korvo-app-store-load FILE [MEGABYTES]\n");
        return 2;
    }
    const std::string path = arguments[1];
    // The temporary `Load` is gone at the end of this statement, so the filled store is closed
    // before the timed opening below.
    if (!std::filesystem::exists(path))
        Load(path).fill(count == 3 ? std::stoul(arguments[2]) : 1'000);

    // Left empty, so that opening the store happens inside the timed work.
    std::optional<Load> load;
    const SessionTarget some = targetOf(1, 1'000);
    tell("from opening to a session's last 512 events", millisecondsOf([&] {
             load.emplace(path);
             load->newest(some);
         }),
         "ms");
    load->measureEvents();
    load->measureHistory();
    load->measurePages();
    load->measureOverview();
    load->measureDrafts();
}
