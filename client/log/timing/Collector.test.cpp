/*
 * Checks the numbers of the timing words, the samples and their collector, the trace, the work
 * counters and the store's accounting of waits. Times are passed in or come from a settable clock,
 * so each expected duration is exact. Several cases push a counter to its ceiling or break the
 * order of calls on purpose, to see that the result is flagged rather than wrong.
 */
#include "client/log/timing/Collector.h"

#include <gtest/gtest.h>

namespace korvo::timing {
namespace {

constexpr std::uint64_t ceiling = static_cast<std::uint64_t>(-1);

// A stage inserted or moved in the list shifts the numbers after it and fails here. 63 is the last
// that fits a `stageCount` of 64, and the body of a boundary is its admission plus one.
TEST(TimingNames, KeepTheirNumbers)
{
    EXPECT_EQ(nameOf(Stage::sqlClearBindings), "sqlClearBindings");
    EXPECT_EQ(static_cast<int>(Stage::sqlClearBindings), 63);
    EXPECT_EQ(static_cast<int>(body(Boundary::socket)), 16);
    EXPECT_EQ(resume(Boundary::persist), Stage::persistResume);
    EXPECT_EQ(resume(Boundary::cursor), Stage::cursorResume);
}

TEST(TimingSample, CountsWhatItCanMeasure)
{
    struct Case {
        std::uint64_t duration;
        std::size_t bin;
    };
    // Pairs on both sides of a bound: a duration equal to the bound belongs to its bin, one
    // nanosecond more to the next.
    constexpr Case cases[] = {{0, 0}, {100'000, 0}, {100'001, 1}, {250'000'000, 6}, {250'000'001, 7}};
    for (const Case& one : cases) {
        Sample sample;
        sample.record(5, 5 + one.duration);
        EXPECT_EQ(sample.histogram[one.bin], 1u) << one.duration;
        EXPECT_EQ(sample.unavailable, 0u);
    }

    Sample sample;
    // An end before its start and a missing end are both attempts that can't be measured.
    sample.record(5, 4);
    sample.record(5, std::nullopt);
    EXPECT_EQ(sample.attempts, 2u);
    EXPECT_EQ(sample.unavailable, 2u);
    // Reaching the ceiling exactly is no overflow. The next nanosecond is, and the sum stays where
    // it was.
    sample.record(0, ceiling);
    EXPECT_FALSE(sample.saturated);
    sample.record(0, 1);
    EXPECT_EQ(sample.sumNanoseconds, ceiling);
    EXPECT_TRUE(sample.saturated);
}

TEST(TimingCollector, KeepsDurationsAndATimeline)
{
    // Room for two records, so the third interval with a usable start pushes out the first.
    Collector collector(nullptr, std::make_unique<Trace>(2));
    EXPECT_TRUE(collector.snapshot().empty());
    const auto observe = [&](Outcome outcome, Instant start) {
        collector.observe({.operation = Operation::feed, .stage = Stage::feedApply, .outcome = outcome, .start = start,
                           .end = 5000});
    };
    observe(Outcome::failure, 1);
    observe(Outcome::success, 2);
    observe(Outcome::success, 3);
    // The sample still takes its 5000 nanoseconds, making three successes, while the trace counts
    // it as unavailable and keeps no record.
    observe(Outcome::success, 0); // a bare duration
    const auto metrics = collector.snapshot();
    ASSERT_EQ(metrics.size(), 2u);
    // Success comes first although the failure was observed before it: metrics follow the order of
    // the enumerations, not of time.
    EXPECT_EQ(metrics[0].outcome, Outcome::success);
    EXPECT_EQ(metrics[0].sample.attempts, 3u);

    const auto trace = collector.trace->snapshot();
    ASSERT_EQ(trace.records.size(), 2u);
    // Sequence numbers start at 0 and go on when records are overwritten, so the oldest one left
    // has number 1.
    EXPECT_EQ(trace.records[0].sequence, 1u);
    EXPECT_EQ(trace.records[1].interval.start, 3u);
    EXPECT_EQ(trace.overwritten, 1u);
    EXPECT_EQ(trace.unavailable, 1u);
}

TEST(TimingTrace, CountsBytesAndVersions)
{
    // The capacity asked for is brought into the range from 1 to 4096.
    EXPECT_EQ(Trace(0).snapshot().capacity, 1u);
    EXPECT_EQ(Trace(10'000).snapshot().capacity, 4096u);
    Trace trace;
    // A negative count, as a failed read returns, is ignored. 0 is an observation without bytes,
    // hence two observations and 7 bytes below.
    trace.count(Layer::handshakeRecord, Direction::received, -1);
    trace.count(Layer::handshakeRecord, Direction::received, 0);
    trace.count(Layer::handshakeRecord, Direction::received, 7);
    // Only 2 to 5 are kept, each once and in ascending order.
    for (const int version : {5, 0, 4, 5, 3, 2, 1})
        trace.observeSqlite(version);
    const auto snapshot = trace.snapshot();
    EXPECT_EQ(snapshot.bytes.size(), 12u);
    EXPECT_EQ(snapshot.bytes[9].count, 7u);
    EXPECT_EQ(snapshot.bytes[9].observations, 2u);
    EXPECT_EQ(snapshot.sqliteVersions, (std::vector{2, 3, 4, 5}));
}

TEST(WorkCounters, StopAtTheirLargestValue)
{
    WorkCounters counters;
    // Counting 0 makes the value 0 rather than none, as the last expectation shows.
    counters.count(WorkCounters::Kind::fleetPages, 0);
    counters.count(WorkCounters::Kind::replicaEvents, ceiling);
    EXPECT_FALSE(counters.snapshot().saturated);
    counters.count(WorkCounters::Kind::replicaEvents);
    const auto snapshot = counters.snapshot();
    EXPECT_TRUE(snapshot.saturated);
    EXPECT_EQ(snapshot.counts[0].value, std::nullopt);
    EXPECT_EQ(snapshot.counts[1].value, ceiling);
    EXPECT_EQ(snapshot.counts[7].value, 0u);
}

class StoreTimingTest : public ::testing::Test {
protected:
    using Kind = StoreTiming::Kind;

    // Static, so that the clock below can read it without a capture. The constructor sets it back
    // for each test.
    static inline std::uint64_t time = 0;
    StoreTimingTest() { time = 1000; }

    StoreTiming store{[]() -> Instant { return time; }};
    // Only its address matters: it tells the store which database is entered.
    int database = 0;
};

// The read is submitted at 1010 and let in at 1035, so it waits 25. The write holds the database
// until 1030, which explains 20 of them; nothing was active for the other 5.
TEST_F(StoreTimingTest, SaysWhatWorkWaitedFor)
{
    const auto write = store.submit(Kind::persist);
    const auto entered = store.enter(&database, write);
    time = 1010;
    store.submit(Kind::persist); // stays in the queue
    const auto read = store.submit(Kind::savedRead);
    time = 1030;
    store.leave(entered.serial);
    store.complete(write, entered);
    time = 1035;
    const auto admission = store.enter(&database, read).admission;
    EXPECT_EQ(admission.total, 25u);
    EXPECT_EQ(admission.persist, 20u);
    EXPECT_EQ(admission.read, 0u);
    EXPECT_EQ(admission.unattributed, 5u);

    const auto snapshot = store.snapshot();
    EXPECT_TRUE(snapshot.valid);
    EXPECT_EQ(snapshot.active, Kind::savedRead);
    // From 1000, when the first write entered, until it left at 1030.
    EXPECT_EQ(snapshot.completedPersistNanoseconds, 30u);
    // The second write and the read were both submitted while the first write was active.
    EXPECT_EQ(snapshot.activePersistenceAtSubmission, (StoreTiming::Counts{1, 1}));
    EXPECT_EQ(snapshot.queuedPersistenceAtSubmission[1][1], 1u);
    EXPECT_EQ(snapshot.queuedPersistence, 1u);
}

TEST_F(StoreTimingTest, SaysNothingOnceSomethingDoesNotAddUp)
{
    const auto abandoned = store.submit(Kind::persist);
    // Completed without ever having entered: it leaves the queue and counts as abandoned, but the
    // store stays valid.
    store.complete(abandoned, std::nullopt);
    EXPECT_EQ(store.snapshot().abandoned[0], 1u);
    EXPECT_EQ(store.snapshot().queuedPersistence, 0u);
    EXPECT_TRUE(store.snapshot().valid);

    // One nanosecond before the last reading. The clock going backwards spoils the store for good:
    // even at 2000 a new admission has no total.
    time = 999;
    EXPECT_FALSE(store.submit(Kind::savedRead).point);
    time = 2000;
    const auto later = store.submit(Kind::savedRead);
    EXPECT_FALSE(store.enter(&database, later).admission.total);
    EXPECT_EQ(store.snapshot().clockFailures, 1u);

    // A fresh store, as the first one is already spoiled by its clock.
    StoreTiming other([]() -> Instant { return time; });
    int second = 0;
    const auto first = other.enter(&database, other.submit(Kind::savedRead));
    other.leave(first.serial);
    // Another address than the first entry gave, so the two can't be the same database.
    other.enter(&second, other.submit(Kind::savedRead));
    EXPECT_TRUE(other.snapshot().identityMismatch);
    // Only two entries were made, and none of them is known by this serial.
    other.leave(7);
    EXPECT_TRUE(other.snapshot().invalidTransition);
}

} // namespace
} // namespace korvo::timing
