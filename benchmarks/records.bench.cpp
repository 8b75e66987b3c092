/*
 * Times the projection, the history and the fleet through their C functions, on events built in
 * memory. Screen owns one projection: feed puts events in, visit takes out what changed since the
 * last visit, and reset makes it ready for the next round. A step that fails or copies the wrong
 * amount aborts the program, because the time of refused work would mean nothing. What is built
 * before a benchmark's loop is not timed, so inputs are prepared there where their cost should
 * stay out of the result.
 */
#include "core/records/EventExport.h"
#include "core/testing/RecordEvents.h"

#include <benchmark/benchmark.h>

// Session records on the client's side. From 1 MB of events to a full screen should take 20 ms; a piece of an answer
// should cost the same at its beginning and after 500,000 bytes, and a look for work that isn't there next to nothing.
namespace korvo::core {
namespace {

using enum ProviderRecordKind;

// aligned_alloc wants a size that is a multiple of the alignment, so the size is rounded up: 100
// bytes at an alignment of 64 become 163 / 64 * 64 = 128. The alignment must not be zero.
void* allocate(void*, std::size_t size, std::size_t alignment)
{
    return std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
}
// Memory from aligned_alloc goes back with plain free, which needs neither the size nor the
// alignment.
void release(void*, void* memory, std::size_t, std::size_t)
{
    std::free(memory);
}

// The visitor gets the address of this object as its context, and the destructor ends the
// projection in the state it owns. The unique_ptr rules out copies, so no projection is ended
// twice.
struct Screen {
    Screen()
    {
        const korvo_projection_config config{nullptr, allocate, release, 67'108'864, 512};
        korvo_projection_init(state.get(), korvo_projection_size(), &config);
        reset();
    }
    ~Screen() { korvo_projection_deinit(state.get()); }

    // Both halves belong together: the projection starts again empty, and the remembered revision
    // goes back to zero so that the next visit doesn't ask for changes since a revision of the
    // round before. The sum in text runs on.
    void reset()
    {
        const korvo_target target = exportTarget(targetOf(1, 1));
        korvo_projection_reset(state.get(), &target, 0);
        changes = {};
    }

    void feed(const SessionEvent& event)
    {
        const korvo_event exported = exportEvent(event);
        if (korvo_projection_feed(state.get(), &exported) != KORVO_SUCCESS)
            std::abort();
    }

    void visit()
    {
        const korvo_projection_visitor visitor{
            .context = this,
            .turn = [](void*, const korvo_projection_turn*) {},
            .item = [](void*, const korvo_projection_item*) {},
            .text = [](void* screen, std::uint32_t, const std::uint8_t*, std::size_t length) {
                // Only the lengths are added up and no byte is read, so the time of a visit is
                // almost wholly the projection's own.
                static_cast<Screen*>(screen)->text += length;
            },
        };
        const auto reused = [](void*, std::uint32_t, std::uint64_t, std::uint32_t) {};
        // The old revision is passed by value before the call, and the same record then takes the
        // result. Each visit thus starts where the last one ended.
        korvo_projection_visit_changes(state.get(), changes.revision, &visitor, reused, &changes);
    }

    korvo_projection_info_record info()
    {
        korvo_projection_info_record info;
        korvo_projection_info(state.get(), &info);
        return info;
    }

    // Made of 64-bit words so that the memory is aligned for them. The division rounds down, so
    // the size has to be a multiple of 8. The destructor's body runs before members are destroyed,
    // so the projection is ended while its memory still exists.
    std::unique_ptr<std::uint64_t[]> state = std::make_unique<std::uint64_t[]>(korvo_projection_size() / 8);
    korvo_projection_changes changes{};
    std::size_t text = 0;
};

// Only a ToolResult is marked as completed; any other kind counts as a tool still running. A call
// and its result belong together by the same id.
std::string toolLine(ProviderRecordKind kind, const std::string& id, std::string_view data)
{
    return recordLine(kind, [&](ProviderRecord& record) {
        record.turnId = "turn-1", record.toolId = id, record.name = "Edit", record.at = 1'700'000'000'000;
        record.toolStatus = kind == ToolResult ? ToolStatus::Completed : ToolStatus::Running;
        record.data.text = data;
    });
}

// 1 MB as agents make it: answers in small pieces, edits, and what tools say.
const RecordEvents& aMegabyte()
{
    // Built once, at the first call, and then shared by both benchmarks that use a megabyte, so
    // they work on the same events.
    static const RecordEvents events = [] {
        RecordEvents made;
        std::string edit = R"({"old_string":")", output = R"({"exitCode":0,"stdout":")";
        // The doubled backslash leaves a backslash and an n in the text. That is an escape inside
        // the JSON string, where a bare line break would not be allowed.
        for (int line = 0; line < 60; ++line)
            edit += fmt::format("line {} of a file\\n", line), output += fmt::format("ok {} passed\\n", line);
        edit += R"(","new_string":"something else"})", output += "\"}";
        std::size_t bytes = 0;
        // The size is counted anew over all events after each whole turn, so the loop ends with
        // the first turn that reaches 1,000,000 bytes, and goes beyond by less than one turn.
        for (int turn = 0; bytes < 1'000'000; ++turn) {
            for (int piece = 0; piece < 20; ++piece)
                made.message({messageLine("some words of an answer", RecordMode::Delta)});
            // The edit and its output share this id, such as "0-tool" in the first turn, and no
            // other turn has it.
            const std::string id = fmt::format("{}-tool", turn);
            made.message({toolLine(FileEdit, id, edit)}).message({toolLine(ToolResult, id, output)});
            bytes = 0;
            for (const SessionEvent& event : made.all())
                bytes += event.data.size();
        }
        return made;
    }();
    return events;
}

// Since reset forgets the revision, the one visit at the end of an iteration has to bring
// everything and not just a change. The export of each event is in the time too, because feed does
// it.
void projectAMegabyte(benchmark::State& state)
{
    Screen screen;
    for (auto _ : state) {
        screen.reset();
        for (const SessionEvent& event : aMegabyte().all())
            screen.feed(event);
        screen.visit();
    }
    // The reset stands at the start of an iteration and not at its end, so the projection is still
    // full here and the counters describe the last round.
    state.counters["events"] = static_cast<double>(aMegabyte().all().size());
    state.counters["bytes an item"] = static_cast<double>(screen.info().memory_used / screen.info().items);
    state.counters["peak"] = static_cast<double>(screen.info().memory_peak);
}
BENCHMARK(projectAMegabyte)->Unit(benchmark::kMillisecond);

void reduceAMegabyte(benchmark::State& state)
{
    std::vector<korvo_event> events;
    // Exported ahead of the loop, so that only the history's own work is timed.
    std::ranges::transform(aMegabyte().all(), std::back_inserter(events), exportEvent);
    // This sink keeps nothing and gives the same answer whatever it is asked, so no time of a real
    // store gets into the result.
    const korvo_history_sink sink{
        .context = nullptr,
        .lookup = [](void*, const korvo_target*, std::uint32_t, const std::uint8_t*, std::size_t, korvo_history_entry*,
                     std::uint8_t*, std::size_t, std::uint64_t*) -> std::uint32_t { return 1; },
        .store = [](void*, const korvo_history_entry*, const korvo_projection_item*, const std::uint8_t*, std::size_t,
                    std::int32_t, const std::uint8_t*, std::size_t) -> std::uint32_t { return 0; },
    };
    const korvo_history_config config{1, 0, nullptr, allocate, release, 33'554'432};
    const korvo_target target = exportTarget(targetOf(1, 1));
    const auto history = std::make_unique<std::uint64_t[]>(korvo_history_size() / 8);
    korvo_history_progress progress{};
    for (auto _ : state) {
        // A fresh history for each iteration, as the same events are fed every time. Starting and
        // ending it is part of the measured time.
        korvo_history_init(history.get(), korvo_history_size(), &config, &target, nullptr, 0);
        // Batches of 32, the last one shorter: 100 events go in as 32, 32, 32 and 4. Each batch is
        // resolved as committed before the next is prepared.
        for (std::size_t at = 0; at < events.size(); at += 32) {
            if (korvo_history_prepare_reporting(history.get(), &events[at],
                                                std::min<std::size_t>(32, events.size() - at), &sink,
                                                nullptr) != KORVO_SUCCESS)
                std::abort();
            korvo_history_resolve(history.get(), KORVO_STORAGE_COMMITTED);
        }
        // Has to come before the history is ended. The figures of the last iteration outlive the
        // loop for the counter below.
        korvo_history_info(history.get(), &progress);
        korvo_history_deinit(history.get());
    }
    state.counters["peak"] = static_cast<double>(progress.memory_peak);
}
BENCHMARK(reduceAMegabyte)->Unit(benchmark::kMillisecond);

// Runs once with nothing before the pieces and once with 500,000 bytes, which are 50 messages of
// 10,000. If the cost of a piece doesn't depend on what came before, both report about the same
// time.
void addOnePieceAfter(benchmark::State& state)
{
    const std::string said(10'000, 'x');
    RecordEvents events;
    for (std::int64_t bytes = 0; bytes < state.range(0); bytes += 10'000)
        events.message({messageLine(said, RecordMode::Delta)});
    // The number of events and not of bytes: it divides the list into what is fed untimed and what
    // is timed. With an argument of 0 the first part is empty.
    const std::size_t begun = events.all().size();
    for (int piece = 0; piece < 1000; ++piece)
        events.message({messageLine("a few words", RecordMode::Delta)});
    Screen screen;
    for (auto _ : state) {
        // Each iteration needs the same beginning again, and feeding that would outweigh the small
        // pieces, so the clock stands still meanwhile.
        state.PauseTiming();
        screen.reset();
        for (const SessionEvent& event : std::span(events.all()).first(begun))
            screen.feed(event);
        state.ResumeTiming();
        for (const SessionEvent& event : std::span(events.all()).subspan(begun))
            screen.feed(event);
    }
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(addOnePieceAfter)->Arg(0)->Arg(500'000)->Unit(benchmark::kMicrosecond);

// Times the feeding of one message of 2,096,000 characters, with no visit. The last round stays in
// the projection for the peak.
void assembleALargeRecord(benchmark::State& state)
{
    const std::string text(2'096'000, 'x');
    RecordEvents events;
    events.message({messageLine(text)}, 4096);
    Screen screen;
    for (auto _ : state) {
        screen.reset();
        for (const SessionEvent& event : events.all())
            screen.feed(event);
    }
    state.counters["peak"] = static_cast<double>(screen.info().memory_peak);
}
BENCHMARK(assembleALargeRecord)->Unit(benchmark::kMillisecond);

void visitOneChangeOf512(benchmark::State& state)
{
    RecordEvents events;
    // With eight messages to a turn, items 0 to 510 fill turn-0 to turn-63. The piece after the
    // loop is the 512th message.
    for (int item = 0; item < 511; ++item)
        events.message({messageLine(std::string(500, 'x'), RecordMode::Complete, fmt::format("turn-{}", item / 8))});
    events.message({messageLine("a piece", RecordMode::Delta)});
    Screen screen;
    for (const SessionEvent& event : events.all())
        screen.feed(event);
    // This first visit takes everything, so that those in the loop find only what was fed since.
    screen.visit();
    std::uint64_t sequence = events.all().size();
    SessionEvent piece = events.all().back();
    for (auto _ : state) {
        // The same event is fed again and again, so each copy gets the next sequence number and a
        // message id made from it. Without them it would repeat one that was already fed.
        piece.sequence = ++sequence;
        piece.message = idOf<MessageId>(static_cast<std::uint32_t>(sequence));
        screen.feed(piece);
        screen.visit();
        // If more than the one changed item were copied, the benchmark would time something else
        // than its name says.
        if (screen.changes.copied != 1)
            std::abort();
    }
}
// Each iteration adds a piece to what the projection has been fed. A fixed count makes every run
// end with the same amount.
BENCHMARK(visitOneChangeOf512)->Iterations(10'000)->Unit(benchmark::kMicrosecond);

void lookForWorkInVain(benchmark::State& state)
{
    const auto fleet = std::make_unique<std::uint64_t[]>(korvo_fleet_size() / 8);
    korvo_fleet_init(fleet.get(), korvo_fleet_size(), 1);
    for (std::uint32_t session = 0; session < 4096; ++session) {
        // The remainder spreads 4096 sessions over 128 hosts, 32 for each: session 130 goes to
        // host 2.
        const korvo_target target = exportTarget(targetOf(session % 128, session));
        korvo_fleet_offer(fleet.get(), &target, 0, 5);
    }
    korvo_fleet_work work;
    std::uint32_t found = 0;
    for (int host = 0; host < 128; ++host) { // each fails, and pauses its computer
        korvo_fleet_next(fleet.get(), &work, &found);
        korvo_fleet_complete(fleet.get(), 1, work.ticket.serial, 0, KORVO_FLEET_FAILED);
    }
    for (auto _ : state) {
        korvo_fleet_next(fleet.get(), &work, &found);
        benchmark::DoNotOptimize(found);
    }
}
BENCHMARK(lookForWorkInVain);

} // namespace
} // namespace korvo::core
