/*
 * Drives a `Conversation` against a real store with a loop whose time the tests move on
 * themselves. `RecordEvents` produces the host's events, `save` puts them on disk, and `open`
 * collects in `shown` what the window would get. The expected numbers follow from `addTurns`: a
 * turn is 4 events and 2 items.
 */
#include "client/conversation/Conversation.h"

#include "client/conversation/testing/ConversationTest.h"

namespace korvo {
namespace {

using namespace core;
using namespace std::chrono_literals;
using testing::pagesOf;

class ConversationTest : public testing::ConversationTest {
protected:
    std::unique_ptr<Conversation> open()
    {
        // Each opening counts its snapshots from zero.
        shown.clear();
        auto conversation = std::make_unique<Conversation>(
            target, saved, loop, [this](ConversationSnapshotPointer next) { shown.push_back(std::move(next)); });
        EXPECT_TRUE(wait(conversation->open()));
        // The last snapshot is still waiting in the loop when `open()` ends.
        loop.runReady();
        return conversation;
    }

    // Turns with an answer each that comes in three pieces.
    void addTurns(int count)
    {
        for (int i = 0; i < count; ++i) {
            const std::string turn = "turn-" + std::to_string(++turns);
            events.message({recordLine(ProviderRecordKind::Turn, [&](ProviderRecord& record) {
                record.turnId = turn, record.name = turnStateName, record.phase = TurnPhase::Working;
            })});
            // The three pieces grow one item, whose text becomes "one, two, three".
            for (const char* const piece : {"one, ", "two, ", "three"})
                events.message({messageLine(piece, RecordMode::Delta, turn)});
        }
    }

    void save() { ASSERT_TRUE(wait(saved.save(target, pagesOf(events.all())))); }

    RecordEvents events{target};
    int turns = 0;
    std::vector<ConversationSnapshotPointer> shown;
};

TEST_F(ConversationTest, ShowsALongOneAtOnceAndThenWhole)
{
    // 600 events, more than the 512 that are read without a preview.
    addTurns(150);
    save();
    open();
    ASSERT_EQ(shown.size(), 2u);
    EXPECT_TRUE(shown[0]->truncated);
    // 128 events are 32 turns of 4. The first of them can't be told from one that began earlier,
    // so 31 turns with 2 items each remain.
    EXPECT_EQ(shown[0]->items.size(), 62u) << "the turns that surely begin in the last 128 events";
    // 150 turns would be 300 items; the conversation keeps the last 256.
    ASSERT_EQ(shown[1]->items.size(), 256u);
    const std::span end = std::span(shown[1]->items).last(shown[0]->items.size());
    EXPECT_TRUE(std::ranges::equal(end, shown[0]->items)) << "the same objects";
}

TEST_F(ConversationTest, HandsOverOneSnapshotAtATime)
{
    const auto conversation = open();
    // Even an empty session is shown once.
    ASSERT_EQ(shown.size(), 1u);
    loop.passTime(16ms);
    for (int i = 0; i < 20; ++i) {
        addTurns(1);
        // Gives all events again each time; those already taken are passed over.
        conversation->take(events.all());
        loop.passTime(4ms);
    }
    // The 20 rounds last 80 ms. Snapshots at 0, 16, 32, 48, 64 and 80 ms are 6, and the one from
    // the opening makes 7.
    EXPECT_LE(shown.size(), 7u);
    loop.passTime(16ms);
    EXPECT_EQ(shown.back()->cursor, events.all().size());
    EXPECT_EQ(shown.back()->items.back()->text, "one, two, three");
}

TEST_F(ConversationTest, GoesOnFromItsCheckpoint)
{
    addTurns(150);
    save();
    {
        const auto conversation = open();
        EXPECT_EQ(wait(saved.thread(target))->checkpoint, std::nullopt);
        // Longer than the 2 s of quiet, after which the checkpoint is saved by itself.
        loop.passTime(3s);
        passTimeUntil([&] { return wait(saved.thread(target))->checkpoint.has_value(); });

        // What isn't on disk yet doesn't come into one.
        addTurns(1);
        conversation->take(events.all());
        ASSERT_TRUE(wait(conversation->saveCheckpoint()));
        EXPECT_EQ(wait(saved.thread(target))->checkpoint->cursor, 600u);
    }
    save();
    open();
    // From the checkpoint at 600 only 4 events are missing, so there is no preview.
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_EQ(shown[0]->cursor, 604u);
    EXPECT_EQ(shown[0]->items.size(), 256u);

    // A damaged one is dropped, and nothing is missing.
    ASSERT_TRUE(wait(saved.saveThread(target, {.cursor = 604, .projection = ByteVector(100), .terminal = {}})));
    open();
    EXPECT_EQ(shown.back()->items.size(), 256u);
    EXPECT_EQ(wait(saved.thread(target))->checkpoint, std::nullopt);
}

} // namespace
} // namespace korvo
