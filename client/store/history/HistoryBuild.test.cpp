/*
 * Checks that a history built in steps holds the same items as one reduced in a single pass,
 * through restarts, rebuilds, gaps and records that are refused. Events go in through
 * SavedConversations, HistoryBuild turns them into items, and SavedHistory reads them back from a
 * snapshot. Both sides are brought into the same map of texts, so that whole histories can be
 * compared.
 */
#include "client/store/history/HistoryBuild.h"

#include "base/testing/SettableClock.h"
#include "client/store/SavedConversations.h"
#include "client/store/history/HistorySnapshot.h"
#include "client/store/testing/AppStoreTest.h"
#include "client/store/testing/SavedEvents.h"
#include "core/testing/RandomSession.h"
#include "core/testing/TestHistory.h"

#include <gmock/gmock.h>

namespace korvo {
namespace {

using core::messageLine;
using core::RandomSession;
using core::RecordEvents;
using ::testing::ElementsAre;
using testing::pagesOf;

class HistoryTest : public testing::AppStoreTest {
protected:
    HistoryBuild build() { return HistoryBuild(**store); }
    SavedHistory history() { return SavedHistory(**store); }

    void save(const RecordEvents& events)
    {
        ASSERT_TRUE(store->wait(SavedConversations(**store).save(target, pagesOf(events.all()))));
    }
    // Changes the database directly, to bring about states that the store's own classes wouldn't
    // leave.
    void change(const char* script)
    {
        ASSERT_TRUE(store->wait((**store).note([=](Store& store) { return store.runScript(script); })));
    }

    // The first value() is for an error, the second for a session that has no published generation
    // yet; a test that calls this must have finished a build.
    HistorySnapshot snapshot() { return store->wait(history().snapshot(target)).value().value(); }

    std::string textOf(const HistorySnapshot& from, const core::ItemId& id)
    {
        std::string text;
        // Text comes in windows: each names the offset of the next, and the last names none.
        for (std::optional<std::uint64_t> next = 0; next;) {
            const HistoryText window = store->wait(history().content(from, id, HistoryField::text, *next)).value();
            text += window.text;
            next = window.next;
        }
        return text;
    }

    // Each item as "record|text", by its id.
    std::map<std::string, std::string> itemsOf(const HistorySnapshot& from, std::size_t pageSize = 5)
    {
        // Pages are small by default so that reading has to cross many of their borders. An id
        // that turns up on two pages fails the test.
        std::map<std::string, std::string> items;
        HistoryRange range{.limit = pageSize, .withRecords = true};
        do {
            const HistoryPage page = store->wait(history().page(from, range)).value();
            for (const HistoryItem& item : page.items) {
                const std::string all = hexText(item.record) + "|" + textOf(from, item.entry.id);
                EXPECT_TRUE(items.emplace(item.entry.id.text(), all).second);
            }
            range.before = page.nextBefore;
        } while (range.before);
        return items;
    }

    const core::SessionTarget target = core::targetOf(1, 1);
};

// What the reducer of `core` makes of all events in one pass, in the same "record|text" form as
// itemsOf().
std::map<std::string, std::string> expectedItems(const RecordEvents& events)
{
    core::TestHistory history;
    EXPECT_EQ(history.reduce(events.all()), KORVO_SUCCESS);
    std::map<std::string, std::string> items;
    for (const auto& [id, stored] : history.items)
        items[id] = hexText(stored.metadata) + "|" + stored.item.text;
    return items;
}

// `core` holds its history against the thread; this one has to hold the same.
TEST_F(HistoryTest, HoldsWhatTheThreadHolds)
{
    for (std::uint32_t seed = 1; seed <= 6; ++seed) {
        const RecordEvents events = RandomSession(seed, 8).events(seed % 3 == 0 ? 300 : 5000);
        // Each seed starts with an empty database.
        std::filesystem::remove_all(folder / "client");
        restart();
        save(events);
        HistoryProgress progress = store->wait(build().begin(target)).value();
        while (!progress.isComplete()) {
            EXPECT_FALSE(store->wait(history().snapshot(target)).value()) << "nobody sees half of it";
            progress = store->wait(build().step(progress)).value();
            // A restart after each step proves that the stored checkpoint is enough to go on from.
            restart();
        }
        EXPECT_EQ(itemsOf(snapshot()), expectedItems(events)) << seed;
        // The sequences start at 1 and have no gaps, so the last one equals the number of events.
        EXPECT_EQ(snapshot().upperCursor, events.all().size());
    }
}

TEST_F(HistoryTest, ShowsTheSameWhileItGrowsAndIsBuiltAnew)
{
    const RecordEvents events = RandomSession(7, 20).events(400);
    const std::span all(events.all());
    SavedConversations conversations(**store);
    std::map<std::uint64_t, std::pair<HistorySnapshot, std::map<std::string, std::string>>> seen;
    for (std::size_t size = 20; size < all.size(); size += all.size() / 6) {
        ASSERT_TRUE(store->wait(conversations.save(target, pagesOf(all.first(size)))));
        // Takes turns: a rebuild makes a new generation, goOn extends the current one, so the
        // snapshots cover both kinds of change.
        const HistoryStart start = seen.size() % 2 == 0 ? HistoryStart::rebuild : HistoryStart::goOn;
        ASSERT_TRUE(store->wait(build().run(target, start)));
        seen[size] = {snapshot(), itemsOf(snapshot())};
    }
    // Each snapshot still has to show what it showed when it was taken, whatever was built since.
    for (const auto& [size, then] : seen)
        EXPECT_EQ(itemsOf(then.first), then.second) << size;

    ASSERT_TRUE(store->wait(build().removeRetired()));
    EXPECT_EQ(itemsOf(seen.rbegin()->second.first), seen.rbegin()->second.second);
    // The oldest snapshot belongs to a generation that a later rebuild retired, so it can't be
    // read any more, while the newest still can.
    EXPECT_EQ(store->wait(history().page(seen.begin()->second.first, {})).error(), Error::HistoryPruned);
    const auto count = [&](Sql sql) {
        return store->wait((**store).read([=](Store& store) { return store.queryInteger(sql); }));
    };
    EXPECT_EQ(count("SELECT COUNT(DISTINCT generation) FROM history_revisions"), 1);
    EXPECT_EQ(count("SELECT COUNT(*) FROM history_generations"), 1);
}

TEST_F(HistoryTest, TellsWhyEventsAreMissing)
{
    SavedConversations conversations(**store);
    // `later` goes on after event 20. With ten events in `first`, skipping to 20 leaves out 11 to
    // 20.
    RecordEvents first, later(target, 20);
    for (int i = 0; i < 10; ++i) {
        first.message({messageLine("first")});
        later.message({messageLine("later")});
    }
    save(first);
    ASSERT_TRUE(store->wait(conversations.skipTo(target, 20)));
    save(later);
    change("DELETE FROM events WHERE sequence IN(4,5)");
    ASSERT_TRUE(store->wait(build().run(target)));
    // A gap is given by the event before it and its last one, so the deleted events 4 and 5 appear
    // as 3 to 5. Only the range that was skipped counts as gone from the host.
    EXPECT_THAT(store->wait(history().gaps(snapshot(), 0, 32)).value(),
                ElementsAre(HistoryGap{3, 5, HistoryGapReason::missingHere},
                            HistoryGap{10, 20, HistoryGapReason::goneFromHost}));
    // Asked from 5 on, the gap that ends at 5 is no longer listed.
    EXPECT_THAT(store->wait(history().gaps(snapshot(), 5, 32)).value().size(), 1);
}

// The cursor was lost, or set back by an older copy of the file.
TEST_F(HistoryTest, NeverHasAGoalBehindItself)
{
    save(RandomSession(1).events(5000));
    ASSERT_TRUE(store->wait(build().run(target)));
    const std::uint64_t reached = snapshot().upperCursor;
    // The next goal would be 3, far behind what is built; the generation has to keep its cursor
    // and count as complete.
    change("UPDATE cursors SET sequence=3");
    const HistoryProgress progress = store->wait(build().run(target)).value();
    EXPECT_EQ(progress.cursor, reached);
    EXPECT_TRUE(progress.isComplete());
}

TEST_F(HistoryTest, GoesAsFarAsItsRecordsAreSound)
{
    RecordEvents events;
    for (int i = 0; i < 40; ++i)
        events.message({messageLine("sound")});
    // Record 41 is refused, and its whole batch with it, so the sound records from 33 on aren't
    // taken either.
    events.message({"{}"});
    save(events);
    HistoryProgress progress = store->wait(build().begin(target)).value();
    progress = store->wait(build().step(progress)).value();
    EXPECT_EQ(progress.cursor, 32) << "the batch before the one that fails";
    // Now the bad batch is the first of its step, so the error comes out.
    EXPECT_FALSE(store->wait(build().step(progress)));
    // The failed step loses nothing: begin() finds the same unfinished generation at the same
    // cursor.
    EXPECT_EQ(store->wait(build().begin(target)).value().cursor, progress.cursor);

    HistoryProgress old = progress;
    // A wrong cursor in a known generation is stale; with a changed id there is no such generation
    // at all.
    old.cursor = 0;
    EXPECT_EQ(store->wait(build().step(old)).error(), Error::StalePlan);
    old.generation.value[0] ^= 1;
    EXPECT_EQ(store->wait(build().step(old)).error(), Error::HistoryPruned);
}

// An answer that grows word by word, over many steps, through a gap, and past the size of a piece.
TEST_F(HistoryTest, KeepsGrowingTextsInWholePieces)
{
    const std::string words(3'000, 'w');
    SavedConversations conversations(**store);
    std::string said;
    for (int step = 0; step < 30; ++step) {
        // The second argument is the last sequence before these events. Steps 0 to 15 save 48
        // events, then 49 to 148 are skipped, so step 16 goes on after 48 + 100 = 148.
        RecordEvents more(target, said.size() / words.size() + (step > 15 ? 100 : 0));
        for (int i = 0; i < 3; ++i, said += words)
            more.message({messageLine(words, RecordMode::Delta)});
        save(more);
        ASSERT_TRUE(store->wait(build().run(target)));
        if (step == 15)
            ASSERT_TRUE(store->wait(conversations.skipTo(target, 148)));
    }
    const HistoryPage page = store->wait(history().page(snapshot(), {})).value();
    ASSERT_EQ(page.items.size(), 1);
    EXPECT_EQ(textOf(snapshot(), page.items[0].entry.id), said);
    EXPECT_TRUE(page.items[0].entry.incomplete);
    const auto pieces =
        store->wait((**store).read([](Store& s) { return s.queryInteger("SELECT COUNT(*) FROM history_text"); }));
    // 90 messages of 3,000 bytes make 270,000 bytes, which is 5 pieces of at most 65,536. More
    // rows would mean that growing had left partly filled pieces behind.
    EXPECT_EQ(pieces, (said.size() + 65'535) / 65'536);
    const HistoryText third =
        store->wait(history().content(snapshot(), page.items[0].entry.id, HistoryField::text, 65'536 * 2)).value();
    // The gap lies after 48 messages, at byte 144,000, which is within the third piece (131,072 to
    // 196,608).
    EXPECT_THAT(third.gaps, ElementsAre(48 * words.size()));
}

} // namespace
} // namespace korvo
