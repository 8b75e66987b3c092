/*
 * Builds snapshots by hand, shows them to a Thread and checks the rows that come out. The fixture
 * keeps one snapshot and one thread for a whole test, so each call of show() tells the thread what
 * changed since the last one. Most checks compare a short text of the rows; others compare
 * pointers, to prove that a row was kept. The last test needs no thread and checks how days are
 * named.
 */
#include "app/thread/Days.h"
#include "app/thread/Thread.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace korvo {
namespace {

using Item = ConversationItem;

// Falls on a Tuesday in UTC, which is why 48 hours earlier is expected to be a Sunday below.
constexpr std::int64_t noon = 1'700'000'000'000;

// Rows in short: "you agent work(2) request+1".
std::string shapeOf(const Thread& thread)
{
    std::string shape;
    for (const ThreadRowPointer& row : thread.rows()) {
        shape += fmt::format("{}{}", shape.empty() ? "" : " ", nameOf(row->kind));
        // Work tells its count even when it is zero; the other kinds add "+1" only once they have
        // a step.
        if (row->kind == ThreadRow::Kind::Work)
            shape += fmt::format("({})", row->steps.size());
        else if (!row->steps.empty())
            shape += fmt::format("+{}", row->steps.size());
    }
    return shape;
}

class ThreadTest : public ::testing::Test {
protected:
    // Takes the id from the number of items, so ids stay unique only as long as a test appends.
    // Items lie one second apart.
    void add(Item item)
    {
        item.id = fmt::format("{}", snapshot.items.size());
        item.turnId = "turn";
        item.admittedAt = noon + static_cast<std::int64_t>(snapshot.items.size()) * 1000;
        // Shared as const: a test that changes an item has to put a changed copy in its place.
        snapshot.items.push_back(std::make_shared<const Item>(std::move(item)));
    }
    void say(MessageRole role, std::string text, bool isGrowing = false)
    {
        add({.kind = Item::Kind::Message, .role = role, .text = std::move(text), .isGrowing = isGrowing});
    }
    void call(std::string tool, std::string parent = "")
    {
        add({.kind = Item::Kind::ToolCall, .name = "Read", .stepState = core::StepState::Running, .toolId = tool, .parentToolId = parent});
    }
    void show() { thread.show(snapshot, noon); }

    // Every item that add() makes belongs to this turn, so the ids have to match.
    ConversationSnapshot snapshot{.turns = {{.id = "turn", .startedAt = noon, .isActive = true}}};
    Thread thread;
};

TEST_F(ThreadTest, FoldsStepsAndKeepsWhatDidNotChange)
{
    say(MessageRole::User, "Go");
    show();
    EXPECT_TRUE(thread.isThinking());
    EXPECT_FALSE(thread.rows()[0]->day.empty());
    call("a");
    call("b");
    show();
    EXPECT_EQ(shapeOf(thread), "you work(2)");
    EXPECT_TRUE(thread.rows()[1]->isLive);
    EXPECT_FALSE(thread.isThinking());

    // These copies keep the old objects alive, so an equal pointer later means the same row and
    // not a new one at the same address.
    const auto first = thread.rows()[0];
    const auto step = thread.rows()[1]->steps[0];
    say(MessageRole::Assistant, "So", true);
    show();
    EXPECT_EQ(shapeOf(thread), "you work(2) agent");
    EXPECT_EQ(thread.rows()[0], first);
    EXPECT_EQ(thread.rows()[1]->steps[0], step);
    // A reply after the steps ends the work, although both calls are still marked as running.
    EXPECT_FALSE(thread.rows()[1]->isLive);
    EXPECT_TRUE(thread.rows()[2]->isLive);
    EXPECT_TRUE(thread.rows()[2]->endsRun);

    call("c");
    show();
    EXPECT_FALSE(thread.rows()[2]->isLive) << "the agent has gone on";
}

TEST_F(ThreadTest, KeepsTheBlocksOfAReplyThatGrowsAndEnds)
{
    const auto blocks = [&] { return thread.rows()[0]->reply.blocks(); };
    say(MessageRole::Assistant, "One.\n\nTwo", true);
    show();
    const auto first = blocks()[0];
    // The first pass grows the text and the second also ends the reply; the finished first
    // paragraph has to survive both.
    for (const bool isGrowing : {true, false}) {
        Item longer = *snapshot.items[0];
        longer.text += " **more";
        longer.isGrowing = isGrowing;
        snapshot.items[0] = std::make_shared<const Item>(longer);
        show();
        EXPECT_EQ(blocks()[0], first);
    }
    // The asterisks stay in the text: the second pair follows a space, so in Markdown it can't
    // close the first.
    EXPECT_EQ(blocks()[1]->text, "Two **more **more");
}

TEST_F(ThreadTest, GivesAskedStepsToTheirRequest)
{
    say(MessageRole::User, "Go");
    call("a");
    call("b");
    show();
    // The approval names call "b", so that step moves from the work, which drops from 2 to 1, into
    // the request.
    add({.kind = Item::Kind::Approval, .toolId = "b", .requestId = "r", .isPending = true});
    show();
    EXPECT_EQ(shapeOf(thread), "you work(1) request+1");
    // The result finds its call by the same tool id and joins the step there, instead of making a
    // row.
    add({.kind = Item::Kind::ToolResult, .text = "done", .toolId = "b"});
    show();
    EXPECT_EQ(shapeOf(thread), "you work(1) request+1");
    EXPECT_TRUE(thread.rows()[2]->steps[0]->result);
}

TEST_F(ThreadTest, LeavesOutWhatAgentsSayToEachOther)
{
    say(MessageRole::User, "Go");
    call("task");
    add({.kind = Item::Kind::Message, .role = MessageRole::User, .text = "Look around", .parentToolId = "task"});
    call("inner", "task");
    add({.kind = Item::Kind::Message, .role = MessageRole::Assistant, .text = "Found it", .parentToolId = "task"});
    add({.kind = Item::Kind::Message, .role = MessageRole::User, .origin = RecordOrigin::Background, .text = "[note]"});
    show();
    // The two steps are "task" and "inner"; the messages below "task" and the background note make
    // no rows.
    EXPECT_EQ(shapeOf(thread), "you work(2)");
}

TEST_F(ThreadTest, TellsOfAFailureBehindTheTurnAndOnce)
{
    add({.kind = Item::Kind::Turn, .phase = TurnPhase::Working});
    say(MessageRole::User, "Go");
    show();
    EXPECT_EQ(shapeOf(thread), "you");
    // The turn's item stays first in the snapshot, yet its failure is expected behind whatever the
    // turn has said.
    Item failed = *snapshot.items[0];
    failed.phase = TurnPhase::Failed;
    snapshot.items[0] = std::make_shared<const Item>(failed);
    show();
    EXPECT_EQ(shapeOf(thread), "you status");
    say(MessageRole::Assistant, "Sorry");
    show();
    EXPECT_EQ(shapeOf(thread), "you agent status");
    // A failed status in the same turn doesn't add a second row, but its text is the one that
    // shows.
    add({.kind = Item::Kind::Status, .text = "Not signed in", .stepState = core::StepState::Failed});
    show();
    EXPECT_EQ(shapeOf(thread), "you agent status");
    EXPECT_EQ(thread.rows()[2]->text(), "Not signed in");
}

TEST_F(ThreadTest, KeepsWhatLeavesTheLiveWindowAndTakesEarlierMessages)
{
    for (const char* text : {"one", "two", "three"})
        say(MessageRole::User, text);
    const auto all = snapshot.items;
    snapshot.items = {all[1]};
    snapshot.truncated = true;
    show();
    // "two" is no longer in the snapshot here, and the thread has to remember it.
    snapshot.items = {all[2]};
    show();
    EXPECT_TRUE(thread.hasEarlier());
    // Overlaps on purpose: "two" is already known and must not appear twice.
    thread.addEarlier({all[0], all[1]}, false, noon);
    std::string texts;
    for (const auto& row : thread.rows())
        texts += row->text() + " ";
    EXPECT_EQ(texts, "one two three ");
    EXPECT_FALSE(thread.hasEarlier());
}

TEST(Days, AreNamedFromToday)
{
    constexpr std::int64_t hour = 3'600'000;
    EXPECT_EQ(days::divider({}, noon, noon), "Today");
    // One millisecond after the item before, nothing is worth saying; an hour after it, the time
    // is.
    EXPECT_EQ(days::divider(noon - 1, noon, noon), "");
    // The expected time is formatted by the same function, so this line doesn't spell out a time
    // of day.
    EXPECT_EQ(days::divider(noon - hour, noon, noon), "Today · " + days::time(noon));
    EXPECT_EQ(days::name(noon - 24 * hour, noon), "Yesterday");
    EXPECT_EQ(days::name(noon - 48 * hour, noon), "Sunday");
    EXPECT_EQ(days::name(noon - 24 * 10 * hour, noon), "Sat, Nov 4");
}

} // namespace
} // namespace korvo
