/*
 * Checks what `SavedConversations` promises by saving through it and reading back from the
 * database behind it. `numbered` makes events without gaps, `pagesOf` turns them into the batches
 * that `save` takes, and `sequences` shows which of them a range gives back. Two tests call
 * `restart` in between, to see that the answers still hold after it. The thread test saves events
 * first, since a checkpoint can't lie beyond the saved cursor.
 */
#include "client/store/SavedConversations.h"

#include "client/store/testing/AppStoreTest.h"
#include "client/store/testing/SavedEvents.h"

#include <gmock/gmock.h>

namespace korvo {
namespace {

using core::RecordEvents;
using core::SessionTarget;
using core::targetOf;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using testing::pagesOf;

class SavedConversationsTest : public testing::AppStoreTest {
protected:
    // Made anew from `store` for each call, so nothing is carried over a `restart` in the test
    // itself.
    SavedConversations saved() { return SavedConversations(**store); }

    // The numbers are copied out because the span from `events()` ends with the page.
    std::vector<std::uint64_t> sequences(const EventRange& range)
    {
        const EventPage page = store->wait(saved().events(target, range)).value();
        std::vector<std::uint64_t> all;
        for (const core::SessionEvent& event : page.events())
            all.push_back(event.sequence);
        return all;
    }

    const SessionTarget target = targetOf(1, 1);
};

// Sequences run from `after` + 1 to `after` + `count`, and each text is its own sequence:
// numbered(5, 50) has 51 to 55.
RecordEvents numbered(int count, std::uint64_t after = 0)
{
    RecordEvents events(targetOf(1, 1), after);
    for (int i = 1; i <= count; ++i)
        events.message({core::messageLine(std::to_string(after + i))});
    return events;
}

TEST_F(SavedConversationsTest, HaveEachEventOnce)
{
    const RecordEvents events = numbered(600);
    const std::span all(events.all());
    EXPECT_EQ(store->wait(saved().save(target, pagesOf(all.first(100)))), 100);
    // Index 101 is sequence 102, so 101 is missing behind the cursor at 100.
    EXPECT_EQ(store->wait(saved().save(target, pagesOf(all.subspan(101)))).error(), Error::SequenceGap);
    // These are 51 to 150, of which only 101 to 150 are new.
    EXPECT_EQ(store->wait(saved().save(target, pagesOf(all.subspan(50, 100)))), 150) << "some of them come again";
    restart();
    EXPECT_EQ(store->wait(saved().save(target, pagesOf(all))), 600);
    // Old pages don't move the cursor back.
    EXPECT_EQ(store->wait(saved().save(target, pagesOf(all.first(10)))), 600);

    const EventPage newest = store->wait(saved().events(target, {.limit = 512, .newest = true})).value();
    ASSERT_EQ(newest.events().size(), 512);
    for (std::size_t i = 0; i < 512; ++i) {
        const core::SessionEvent& event = newest.events()[i];
        // 600 less 512 is 88, so the newest page begins at index 88, which is sequence 89, and
        // rises from there.
        const core::SessionEvent& sent = all[88 + i];
        EXPECT_EQ(event.sequence, sent.sequence);
        EXPECT_EQ(event.message, sent.message);
        EXPECT_EQ(asText(event.data), asText(sent.data));
    }
    EXPECT_EQ(newest.boundary, 600);
    EXPECT_THAT(sequences({.limit = 3, .after = 10}), ElementsAre(11, 12, 13));
    EXPECT_THAT(sequences({.limit = 3, .after = 598}), ElementsAre(599, 600));
    // `through` belongs to the range, while `after` is left out of it.
    EXPECT_THAT(sequences({.limit = 3, .through = 9, .newest = true}), ElementsAre(7, 8, 9));
    EXPECT_THAT(sequences({.limit = 3, .after = 600}), IsEmpty());
}

TEST_F(SavedConversationsTest, TakeNoPageThatIsDamagedOrAnothers)
{
    const RecordEvents events = numbered(20);
    std::vector<ByteVector> pages = pagesOf(events.all());
    // One byte short, the last batch can't be read, and the call fails.
    pages.back().pop_back();
    EXPECT_FALSE(store->wait(saved().save(target, pages)));
    EXPECT_EQ(store->wait(saved().save(targetOf(1, 1, 2), pagesOf(events.all()))).error(), Error::WrongIncarnation);
    EXPECT_EQ(store->wait(saved().save(targetOf(2, 1), pagesOf(events.all()))).error(), Error::WrongHost);
    // None of the three refused calls moved the cursor.
    EXPECT_EQ(store->wait(saved().cursor(target)), 0);
}

TEST_F(SavedConversationsTest, GoOnBehindWhatTheHostDropped)
{
    ASSERT_TRUE(store->wait(saved().save(target, pagesOf(numbered(10).all()))));
    EXPECT_EQ(store->wait(saved().skipTo(target, 9)).error(), Error::InvalidArgument);
    ASSERT_TRUE(store->wait(saved().skipTo(target, 50)));
    EXPECT_EQ(store->wait(saved().save(target, pagesOf(numbered(5, 50).all()))), 55);
    EXPECT_THAT(sequences({.limit = 4, .newest = true}), ElementsAre(52, 53, 54, 55));
    // The dropped sequences 11 to 50 don't count towards the limit.
    EXPECT_THAT(sequences({.limit = 3, .after = 8}), ElementsAre(9, 10, 51));
}

TEST_F(SavedConversationsTest, KeepTheLatestThreadThatIsSaved)
{
    ASSERT_TRUE(store->wait(saved().save(target, pagesOf(numbered(12).all()))));
    const auto at = [](std::uint64_t cursor) {
        return ThreadCheckpoint{
            .cursor = cursor, .projection = {1, 2, 3}, .omittedHistory = true, .terminal = {4}};
    };
    EXPECT_EQ(store->wait(saved().saveThread(target, at(13))).error(), Error::CheckpointAhead);
    // Cursor 1 is saved, but a checkpoint with neither projection nor terminal gets the same error
    // as one that is too large.
    EXPECT_EQ(store->wait(saved().saveThread(target, {.cursor = 1})).error(), Error::CheckpointLimit);
    EXPECT_EQ(store->wait(saved().saveThread(target, at(12))), true);
    // An earlier checkpoint is no error: the answer is false, and the one at 12 is still there
    // after the restart.
    EXPECT_EQ(store->wait(saved().saveThread(target, at(10))), false);
    restart();
    const SavedThread thread = store->wait(saved().thread(target)).value();
    EXPECT_EQ(thread.checkpoint, at(12));
    EXPECT_EQ(thread.cursor, 12);
    ASSERT_TRUE(store->wait(saved().forgetThread(target)));
    EXPECT_FALSE(store->wait(saved().thread(target)).value().checkpoint);
}

TEST_F(SavedConversationsTest, ListTheRecordsOfAHost)
{
    std::vector<SavedConversations::SessionRecord> records;
    // Even sessions belong to host 1 and odd ones to host 2, 50 each.
    for (std::uint32_t session = 1; session <= 100; ++session)
        records.push_back({targetOf(1 + session % 2, session), {static_cast<Byte>(session)}});
    ASSERT_TRUE(store->wait(saved().saveRecords(records)));
    // Session 2 changes and session 200 is new, which makes 51 records for host 1 and 101 in all.
    ASSERT_TRUE(store->wait(saved().saveRecords({{targetOf(1, 2), {200}}, {targetOf(1, 200), {201}}})));
    const auto newest = store->wait(saved().newestRecords(targetOf(1, 1).host)).value();
    ASSERT_EQ(newest.size(), 51);
    EXPECT_THAT(newest.front(), ElementsAre(201));
    EXPECT_THAT(newest.back(), ElementsAre(200)) << "a record that changed keeps its place";
    EXPECT_EQ(store->wait(saved().allRecords()).value().size(), 101);
    EXPECT_THAT(*store->wait(saved().record(targetOf(1, 2))).value(), ElementsAre(200));
    EXPECT_FALSE(store->wait(saved().record(targetOf(1, 1))).value());
    // One more than a call may bring.
    records.resize(129);
    EXPECT_EQ(store->wait(saved().saveRecords(records)).error(), Error::InvalidArgument);
}

} // namespace
} // namespace korvo
