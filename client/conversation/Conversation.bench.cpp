/*
 * Times the two ways in which a conversation reaches the window. `takePageAndShow` feeds events
 * straight into a `ConversationState` and makes a snapshot after each page. The other two go
 * through `Saved`, which writes a session to a database on disk, opens a `Conversation` on it and
 * runs the loop by hand until the snapshots have come. They report their own times, as building
 * and closing are not to be counted.
 */
#include "client/conversation/Conversation.h"

#include "base/testing/TemporaryFolder.h"
#include "client/observe/WorkLoop.h"
#include "client/store/SavedConversations.h"
#include "client/store/testing/SavedEvents.h"

#include <benchmark/benchmark.h>

// What a person waits for: the agent's next words, and a conversation that is opened.
namespace korvo {
namespace {

using namespace core;

const SessionTarget target = targetOf(1, 1);

void addTurns(RecordEvents& events, int count, std::size_t answer)
{
    for (int i = 0; i < count; ++i) {
        // The number of events so far serves as the name: it has grown by the next turn, so names
        // don't repeat even over several calls.
        const std::string turn = "turn-" + std::to_string(events.all().size());
        events.message({recordLine(ProviderRecordKind::Turn, [&](ProviderRecord& record) {
            record.turnId = turn, record.name = turnStateName, record.phase = TurnPhase::Working;
        })});
        events.message({messageLine(std::string(answer, 'a'), RecordMode::Complete, turn)}, 4096);
    }
}

// A page of words at the end of a reply that is already this long, in a full conversation.
void takePageAndShow(benchmark::State& state)
{
    ConversationState conversation(target);
    RecordEvents events(target);
    // 127 turns with a state and an answer each are 254 items. The last turn adds its state and
    // its growing reply, which makes 256, the number of items that a snapshot of a longer
    // conversation holds.
    addTurns(events, 127, 2000);
    const std::string turn = "turn-last";
    events.message({recordLine(ProviderRecordKind::Turn, [&](ProviderRecord& record) {
        record.turnId = turn, record.name = turnStateName, record.phase = TurnPhase::Working;
    })});
    // Pieces of 4000 characters: an argument of 1000 still gives one piece, 500,000 gives 125.
    for (std::int64_t length = 0; length < state.range(0); length += 4000)
        events.message({messageLine(std::string(4000, 'a'), RecordMode::Delta, turn)});
    conversation.take(events.all());
    // The first snapshot has to make all items. It is taken here so that the loop measures only
    // what a further page costs.
    benchmark::DoNotOptimize(conversation.snapshot());
    const std::size_t shown = events.all().size();
    // 32,000 words, of which 900 iterations of 32 use 28,800. More iterations than 1000 would run
    // out of words.
    for (int i = 0; i < 32 * 1000; ++i)
        events.message({messageLine("word ", RecordMode::Delta, turn)});

    // Made after the last event was added, since adding more could move those that it points to.
    std::span<const SessionEvent> rest = std::span(events.all()).subspan(shown);
    for (auto _ : state) {
        if (rest.size() < 32)
            return state.SkipWithError("no more words");
        conversation.take(rest.first(32));
        benchmark::DoNotOptimize(conversation.snapshot());
        rest = rest.subspan(32);
    }
}
BENCHMARK(takePageAndShow)->Arg(1000)->Arg(500'000)->Iterations(900)->Unit(benchmark::kMicrosecond);

// A saved session of so many megabytes.
class Saved {
public:
    explicit Saved(std::int64_t megabytes)
    {
        RecordEvents events(target);
        // 50 turns of 20,000 characters are 1 MB, so 100 MB are 5000 turns.
        addTurns(events, static_cast<int>(megabytes * 50), 20'000);
        for (auto all = testing::pagesOf(events.all()); !all.empty();) {
            const auto count = std::min<std::ptrdiff_t>(std::ssize(all), 1000);
            const std::vector<ByteVector> some(all.begin(), all.begin() + count);
            all.erase(all.begin(), all.begin() + count);
            wait([&] { return saved.save(target, some); });
        }
    }

    // How long it took until the first and the last snapshot were there.
    std::pair<double, double> open(bool savesCheckpoint)
    {
        const auto start = std::chrono::steady_clock::now();
        const auto elapsed = [&] {
            return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        };
        std::optional<double> first;
        Conversation conversation(target, saved, loop, [&](const ConversationSnapshotPointer&) {
            // Runs for each snapshot, but once `first` has a value it keeps it.
            first = first.value_or(elapsed());
        });
        wait([&] { return conversation.open(); });
        // `open()` ends before its last snapshot was handed over. This lets the loop deliver it; a
        // short session, which has no preview, gets its first time only here.
        loop.runReady();
        const std::pair times(first.value(), elapsed());
        if (savesCheckpoint)
            wait([&] { return conversation.saveCheckpoint(); });
        return times;
    }

private:
    // Runs the loop on this thread until the task that `make` returns has given a value. `tell`
    // drops the value and sets the flag, so that tasks of different types can be waited for alike.
    template <class Make>
    void wait(Make make)
    {
        bool isDone = false;
        Tasks tasks;
        tasks.start(tell(make(), isDone));
        while (!isDone)
            loop.runReady();
    }

    template <class T>
    static Task<> tell(Task<T> task, bool& isDone)
    {
        const auto result = co_await outcome(std::move(task));
        isDone = result.has_value();
    }

    // The order matters: `saved` refers to the database, and the database lies in the folder. They
    // are destroyed from the last to the first.
    WorkLoop loop;
    testing::TemporaryFolder folder;
    std::unique_ptr<AppDatabase> database = AppDatabase::open(folder / "client/sessions.sqlite").value();
    SavedConversations saved{*database};
};

void openWithoutCheckpoint(benchmark::State& state)
{
    Saved session(state.range(0));
    for (auto _ : state) {
        const auto [preview, whole] = session.open(false);
        state.SetIterationTime(whole);
        state.counters["preview_ms"] = preview * 1000;
    }
}
BENCHMARK(openWithoutCheckpoint)->Arg(1)->Arg(100)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

void openFromCheckpoint(benchmark::State& state)
{
    Saved session(5);
    // This opening reads all events and leaves a checkpoint. Those that are timed start from it.
    session.open(true);
    for (auto _ : state)
        state.SetIterationTime(session.open(false).second);
}
BENCHMARK(openFromCheckpoint)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace
} // namespace korvo
