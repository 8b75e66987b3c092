/*
 * Runs the state through gaps, unreadable records, restores and long output, and looks at the
 * snapshots that come out. `RecordEvents` makes numbered events of record lines and keeps them, so
 * tests often give the whole list again and rely on `take` to pass over what is in. Restored
 * states are compared with the one they came from, down to the identity of their items.
 */
#include "client/conversation/ConversationState.h"

#include "client/store/SavedConversations.h"
#include "core/testing/RecordEvents.h"

#include <gmock/gmock.h>

namespace korvo {
namespace {

using namespace core;
using testing::Each;
using testing::ElementsAre;

const SessionTarget target = targetOf(1, 1);

std::string record(ProviderRecordKind kind, auto set)
{
    return recordLine(kind, [&](ProviderRecord& record) {
        record.turnId = "turn-1";
        set(record);
    });
}

std::string working()
{
    return record(ProviderRecordKind::Turn,
                  [](ProviderRecord& r) { r.name = turnStateName, r.phase = TurnPhase::Working; });
}

// The same id in both calls, so that the later status belongs to the same tool call.
std::string tool(ToolStatus status)
{
    return record(ProviderRecordKind::ToolCall, [&](ProviderRecord& r) { r.toolId = "t", r.toolStatus = status; });
}

std::vector<std::string> textsOf(const ConversationSnapshot& snapshot)
{
    std::vector<std::string> texts;
    for (const ConversationItemPointer& item : snapshot.items)
        if (item->kind == ConversationItem::Kind::Message)
            texts.push_back(item->text);
    return texts;
}

// The first of that kind. There must be one, as the end is not checked for.
const ConversationItem& find(const ConversationSnapshot& snapshot, ConversationItem::Kind kind)
{
    return **std::ranges::find(snapshot.items, kind, [](const auto& item) { return item->kind; });
}

TEST(ConversationState, GoesOnBehindAGap)
{
    ConversationState state(target);
    RecordEvents events(target);
    events.message({working(), messageLine("before"), tool(ToolStatus::Running),
                    record(ProviderRecordKind::Approval, [](ProviderRecord& r) { r.requestId = "r"; }),
                    messageLine("half", RecordMode::Delta)});
    state.take(events.all());
    const ConversationSnapshotPointer before = state.snapshot();
    EXPECT_EQ(before->pending().size(), 1u);
    EXPECT_FALSE(before->truncated);

    // The first 100 bytes of a message never come.
    const std::size_t missing = events.all().size();
    events.message({messageLine("lost"), messageLine("after"), tool(ToolStatus::Completed)}, 100);
    // `missing` is also the place of the first new event, so beginning one behind it leaves a gap
    // of one in the sequence.
    state.take(std::span(events.all()).subspan(missing + 1));
    const ConversationSnapshot& after = *state.snapshot();
    // "half" keeps what it had, though its end can't come any more. "lost" is not shown, since its
    // beginning was in the gap; the records behind it are read again as usual.
    EXPECT_THAT(textsOf(after), ElementsAre("before", "half", "after"));
    EXPECT_EQ(after.items[1], before->items[1]) << "nothing became of it";
    EXPECT_TRUE(after.truncated);
    // A request that was open at the gap doesn't go on waiting. It becomes `Closed`, not
    // `Decided`, as no decision was seen.
    EXPECT_TRUE(after.pending().empty());
    EXPECT_FALSE(after.turns.at(0).isActive);
    EXPECT_EQ(find(after, ConversationItem::Kind::ToolCall).toolStatus, ToolStatus::Completed);
    EXPECT_EQ(find(after, ConversationItem::Kind::Approval).requestState, RequestState::Closed);

    // What can't be read is such a gap too.
    events.message({"{}"}).message({messageLine("and on")});
    // The event that was left out is in this list too, but the cursor is already past it, so
    // "lost" stays lost.
    state.take(events.all());
    EXPECT_THAT(textsOf(*state.snapshot()), ElementsAre("before", "half", "after", "and on"));
    EXPECT_EQ(state.cursor(), events.all().back().sequence);

    ConversationState restored(target);
    ASSERT_TRUE(restored.restore(state.checkpoint().value(), state.cursor()));
    restored.continueFrom(state.snapshot());
    // Equal as pointers: `continueFrom` gave the restored state the shown snapshot to take its
    // items from.
    EXPECT_EQ(restored.snapshot()->items, state.snapshot()->items);
}

TEST(ConversationState, IsRestoredAsItWas)
{
    ConversationState state(target);
    RecordEvents events(target);
    events.message({working(), messageLine("Hello")}).add(1, "$ ls\r\n");
    events.message({messageLine("wor", RecordMode::Delta)});
    state.take(events.all());
    const ConversationSnapshotPointer shown = state.snapshot();
    const ThreadCheckpoint checkpoint = state.checkpoint().value();

    ConversationState restored(target);
    // The checkpoint reaches event 3: a message, terminal output and half a message. With events
    // saved up to 2 it is refused, and the same object can then be restored with 3.
    EXPECT_EQ(restored.restore(checkpoint, 2).error(), Error::CheckpointAhead);
    ASSERT_TRUE(restored.restore(checkpoint, 3));
    restored.continueFrom(shown);
    EXPECT_EQ(restored.snapshot()->items, shown->items) << "the same objects";
    EXPECT_EQ(*restored.snapshot()->terminal, "$ ls\r\n");
    // The checkpoint was taken in the middle of this message. The rest joins "wor" to "world", so
    // the open message was saved along with the finished one.
    events.message({messageLine("ld", RecordMode::Delta)});
    restored.take(events.all());
    EXPECT_THAT(textsOf(*restored.snapshot()), ElementsAre("Hello", "world"));
}

TEST(ConversationState, KeepsTheEndOfTheTerminal)
{
    ConversationState state(target);
    RecordEvents events(target);
    events.add(1, "\xC3");
    state.take(events.all());
    // Half of a two-byte character. Only the snapshot shows the replacement; the state keeps the
    // byte, and so the next one completes the character.
    EXPECT_EQ(*state.snapshot()->terminal, "\uFFFD");
    events.add(1, "\xA9");
    state.take(events.all());
    EXPECT_EQ(*state.snapshot()->terminal, "é");
    EXPECT_FALSE(state.snapshot()->terminalTruncated);

    // With the two bytes from before this makes 272,002, more than the limit of 262,144. One round
    // fewer would give 256,002 and cut nothing.
    for (int i = 0; i < 17; ++i)
        events.add(1, std::string(16'000, 'x'));
    state.take(events.all());
    EXPECT_EQ(state.snapshot()->terminal->size(), ConversationState::terminalLimit);
    EXPECT_TRUE(state.snapshot()->terminalTruncated);
}

// Their record is longer than an event.
TEST(ConversationState, FindsSlashCommandsInWholeRecords)
{
    std::string list = R"({"korvoCommands":{"source":"claude","commands":[)";
    // The descriptions alone are 25,600 bytes, so at 4096 bytes an event the record needs at least
    // seven.
    for (int i = 0; i < 128; ++i)
        list += fmt::format(R"({}{{"name":"c{}","description":"{}"}})", i == 0 ? "" : ",", i, std::string(200, 'd'));
    const std::string line =
        record(ProviderRecordKind::Session, [&](ProviderRecord& r) { r.data.text = list += "]}}"; });

    ConversationState state(target);
    RecordEvents events(target);
    events.message({line}, 4096);
    // Makes sure that the record is really split; in one event the test would show nothing about
    // records that arrive in parts.
    ASSERT_GT(events.all().size(), 5u);
    state.take(events.all());
    ASSERT_NE(state.snapshot()->slashCommands, nullptr);
    EXPECT_EQ(state.snapshot()->slashCommands->commands.size(), 128u);

    // The commands come back by searching the restored items, so the long record must have been
    // saved whole.
    ConversationState restored(target);
    ASSERT_TRUE(restored.restore(state.checkpoint().value(), state.cursor()));
    EXPECT_NE(restored.snapshot()->slashCommands, nullptr);
}

} // namespace
} // namespace korvo
