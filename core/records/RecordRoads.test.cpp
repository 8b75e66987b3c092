/*
 * Runs random sessions through a TestProjection and, in the first and last test, through a
 * TestHistory too, and compares the items both end up with. Every session comes from a fixed seed,
 * so a failing round can be repeated. Checkpoints serve as the measure of unchanged state: they
 * are compared as bytes after a restart and after a failed allocation.
 */
#include "core/testing/BothRoads.h"
#include "core/testing/RandomSession.h"

namespace korvo::core {
namespace {

// Where a change came from is another event when the session is cut in another way.
ItemsById withoutPlaces(ItemsById items)
{
    // `items` is a copy, so the caller's map keeps its sequences for the comparison with the
    // history.
    for (auto& [id, item] : items)
        item.sequence = 0;
    return items;
}

TEST(RecordRoads, LeadToTheSameItemsHoweverTheEventsAreCut)
{
    for (std::uint32_t seed = 1; seed <= 12; ++seed) {
        const RandomSession session(seed);
        ItemsById expected;
        for (const std::size_t piece : {16300, 700, 37}) {
            const RecordEvents events = session.events(piece);
            TestProjection projection;
            projection.reset();
            ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS) << seed;
            const ItemsById shown = shownItems(projection);

            TestHistory history;
            // For pieces of 16300, 700 and 37 bytes the second argument comes to 26, 19 and 7, so
            // the history is driven differently in each round.
            ASSERT_EQ(history.reduce(events.all(), piece % 31 + 1, piece == 700), KORVO_SUCCESS)
                << seed << history.reason();
            SCOPED_TRACE(fmt::format("seed {}, events of {} bytes", seed, piece));
            expectSame(storedItems(history), shown);

            // The first cut sets what the later two are compared with.
            if (expected.empty())
                expected = withoutPlaces(shown);
            expectSame(withoutPlaces(shown), expected);
            // A fatal assertion inside a helper leaves just that helper, so the loops have to be
            // ended here.
            if (HasFatalFailure())
                return;
        }
    }
}

TEST(RecordRoads, GoOnFromACheckpointAfterEveryEvent)
{
    const RecordEvents events = RandomSession(3).events(150);
    TestProjection straight;
    straight.reset();
    auto restarted = std::make_unique<TestProjection>();
    restarted->reset();
    for (const SessionEvent& event : events.all()) {
        ASSERT_EQ(straight.feed(event), KORVO_SUCCESS);
        ASSERT_EQ(restarted->feed(event), KORVO_SUCCESS);
        const ByteVector saved = restarted->checkpoint();
        ASSERT_EQ(saved, straight.checkpoint());
        // The new projection gets no reset, so all it knows comes from the saved bytes.
        restarted = std::make_unique<TestProjection>();
        ASSERT_EQ(restarted->restore(saved, event.sequence), KORVO_SUCCESS);
    }
    EXPECT_EQ(restarted->visit(), straight.visit());
}

// Lets each allocation fail in turn. `act` has to leave everything as `state` shows it, until it meets no failure.
template <class Act, class State>
void failEachAllocation(TestLender& lender, Act act, State state)
{
    const auto before = state();
    // An act with two allocations runs three times: the first fails, then the second, and the
    // third run meets no failure and has to succeed.
    for (std::size_t allocation = 1;; ++allocation) {
        lender.failAt = allocation;
        lender.failed = false;
        const korvo_status status = act();
        // Switched off before `state` runs, since taking a checkpoint may need memory too.
        lender.failAt = 0;
        if (!lender.failed) {
            ASSERT_EQ(status, KORVO_SUCCESS);
            return;
        }
        ASSERT_EQ(status, KORVO_TOO_LARGE) << "allocation " << allocation;
        ASSERT_EQ(state(), before) << "allocation " << allocation;
    }
}

TEST(RecordRoads, LoseNothingWhenMemoryRunsOut)
{
    const RecordEvents events = RandomSession(5, 2).events(200);
    TestProjection projection;
    projection.reset();
    for (const SessionEvent& event : events.all())
        failEachAllocation(
            projection.lender, [&] { return projection.feed(event); }, [&] { return projection.checkpoint(); });
    TestProjection restored;
    // A checkpoint is taken before the first restore, so there has to be a state already.
    restored.reset();
    const ByteVector checkpoint = projection.checkpoint();
    failEachAllocation(restored.lender, [&] { return restored.restore(checkpoint, events.all().size()); },
                       [&] { return restored.checkpoint(); });
    EXPECT_EQ(restored.visit(), projection.visit());

    TestHistory history;
    for (const SessionEvent& event : events.all()) {
        failEachAllocation(
            history.lender,
            [&] {
                return history.prepare({&event, 1});
            },
            [&] { return history.checkpoint(0); });
        // The prepare that succeeded is still open and has to be committed before the next event.
        ASSERT_EQ(history.resolve(KORVO_STORAGE_COMMITTED), KORVO_SUCCESS);
    }
    TestHistory undisturbed;
    ASSERT_EQ(undisturbed.reduce(events.all()), KORVO_SUCCESS);
    expectSame(storedItems(history), storedItems(undisturbed));
}

} // namespace
} // namespace korvo::core
