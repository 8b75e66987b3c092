/*
 * Checks what a snapshot shows of a projection, and what of the last snapshot goes on into the
 * next. Tests write provider records as lines; `feed` adds them to the event list, gives the list
 * to the projection and takes a new snapshot with the last one as its base. All three live in the
 * fixture, so the calls of one test build on each other. Splitting a diff into lines is tested
 * apart, without the fixture.
 */
#include "client/conversation/ConversationSnapshot.h"

#include "core/records/projection/Projection.h"
#include "core/testing/RecordEvents.h"

#include <gmock/gmock.h>

namespace korvo {
namespace {

using namespace core;
using testing::ElementsAre;

std::string line(ProviderRecordKind kind, std::string_view turn, auto set)
{
    return recordLine(kind, [&](ProviderRecord& record) {
        record.turnId = turn;
        set(record);
    });
}

std::string turnLine(std::string_view turn, TurnPhase phase, std::int64_t at)
{
    return line(ProviderRecordKind::Turn, turn, [&](ProviderRecord& record) {
        record.name = turnStateName, record.phase = phase, record.at = at;
    });
}

std::string delta(std::string_view text)
{
    return line(ProviderRecordKind::Message, "turn-1", [&](ProviderRecord& record) {
        record.text = text, record.mode = RecordMode::Delta, record.role = MessageRole::Assistant;
    });
}

struct ConversationSnapshotTest : testing::Test {
    ConversationSnapshotTest() { projection.reset(targetOf(1, 1), 0); }

    // The reference is to the fixture's own snapshot, which the next call replaces. A test that
    // compares two of them has to copy the first.
    const ConversationSnapshot& feed(std::initializer_list<std::string> lines)
    {
        events.message(lines);
        // The list still holds what earlier calls added, so the projection gets those events again
        // and must pass over them: otherwise "Hel" and then "lo" would come out as "HelHello".
        for (const SessionEvent& event : events.all())
            EXPECT_TRUE(projection.feed(event, 256));
        snapshot = takeSnapshot(projection, snapshot ? &*snapshot : nullptr, true);
        return *snapshot;
    }

    const ConversationItem* find(ConversationItem::Kind kind)
    {
        const auto found = std::ranges::find(snapshot->items, kind, [](const auto& item) { return item->kind; });
        return found == snapshot->items.end() ? nullptr : found->get();
    }

    Projection projection{*std::pmr::new_delete_resource()};
    RecordEvents events;
    std::optional<ConversationSnapshot> snapshot;
};

TEST_F(ConversationSnapshotTest, MakesOnlyNewItemsAnew)
{
    const auto first = feed({turnLine("turn-1", TurnPhase::Working, 1000), delta("Hel")});
    ASSERT_EQ(first.items.size(), 2u);
    EXPECT_TRUE(first.items[1]->isGrowing);
    EXPECT_EQ(first.turns.at(0).workingSince(), 1000);

    const auto second = feed({delta("lo")});
    // Items are compared as pointers: the turn's is still the same object, while the message that
    // grew got a new one. So the copy in `first` keeps its "Hel".
    EXPECT_EQ(second.items[0], first.items[0]);
    EXPECT_EQ(first.items[1]->text, "Hel");
    EXPECT_EQ(second.items[1]->text, "Hello");
    EXPECT_EQ(second.items[1]->id, first.items[1]->id);

    // A text that nobody ended stops growing with its turn.
    const auto third = feed({turnLine("turn-1", TurnPhase::Interrupted, 2000)});
    EXPECT_EQ(third.items[1]->text, "Hello");
    EXPECT_FALSE(third.items[1]->isGrowing);
    EXPECT_EQ(third.turns.at(0).workingSince(), std::nullopt);
    EXPECT_EQ(third.turns.at(0).endedAt, 2000);
    // These are places in `items`. The interruption changed the turn and added no place to it.
    EXPECT_THAT(third.turns.at(0).items, ElementsAre(0, 1));
    EXPECT_EQ(third.turnOf(*third.items[1]), &third.turns[0]);
}

TEST_F(ConversationSnapshotTest, GivesTextsOfAnyLengthWhole)
{
    std::string text;
    for (int length = 1; length < 70; ++length) {
        // Length 1 adds 'b', 25 adds 'z' and 26 adds 'a'; the delta has just that last letter. So
        // one message grows to 69 bytes and is checked at each length on the way.
        text += static_cast<char>('a' + length % 26);
        feed({delta(text.substr(text.size() - 1))});
        ASSERT_EQ(snapshot->items.at(0)->text, text);
    }
}

TEST_F(ConversationSnapshotTest, ShowsRequestsUntilTheyAreDecided)
{
    feed({line(ProviderRecordKind::Approval, "turn-1", [](ProviderRecord& record) {
        record.requestId = "r", record.name = "Bash", record.at = 5, record.canApprove = true;
        record.risk = CommandRisk::Destructive, record.riskReason = "Deletes files";
    })});
    ASSERT_EQ(snapshot->pending().size(), 1u);
    const ConversationItem& open = *snapshot->pending()[0];
    EXPECT_EQ(open.requestState, RequestState::Waiting);
    EXPECT_EQ(open.stepState, StepState::Waiting);
    EXPECT_EQ(open.risk, CommandRisk::Destructive);
    EXPECT_EQ(open.riskReason, "Deletes files");

    // The decision is a record of its own and finds its request by the id "r". The approval item
    // stays in the snapshot, but is pending no longer.
    feed({line(ProviderRecordKind::Control, "turn-1", [](ProviderRecord& record) {
        record.requestId = "r", record.controlStatus = ControlStatus::Success, record.outcome = RequestOutcome::Denied;
        record.decidedBy = "Ann", record.at = 9;
    })});
    EXPECT_TRUE(snapshot->pending().empty());
    const ConversationItem* const decided = find(ProviderRecordKind::Approval);
    ASSERT_NE(decided, nullptr);
    EXPECT_EQ(decided->requestState, RequestState::Decided);
    EXPECT_EQ(decided->stepState, StepState::Denied);
    EXPECT_EQ(decided->decidedBy, "Ann");
}

TEST(DiffLines, AreToldApartByTheirBeginnings)
{
    using enum DiffLine::Kind;
    // Long beginnings go before short ones: "--- a/x" names a file, but "--x" is a removed line
    // with the text "-x". The mark goes, and so does a carriage return at the end; a note stays
    // whole.
    EXPECT_THAT(diffLines("--- a/x\n+++ b/x\r\n@@ -1 +1 @@\n old\n--x\n+\n\\ No newline"),
                ElementsAre(DiffLine{File, "a/x"}, DiffLine{File, "b/x"}, DiffLine{Hunk, "@@ -1 +1 @@"},
                            DiffLine{Context, "old"}, DiffLine{Removed, "-x"}, DiffLine{Added, ""},
                            DiffLine{Note, "\\ No newline"}));
    // A line feed ends a line and begins none, so two of them give two lines, the second one
    // empty.
    EXPECT_THAT(diffLines("x\n\n"), ElementsAre(DiffLine{Note, "x"}, DiffLine{Note, ""}));
    EXPECT_THAT(diffLines(""), ElementsAre());
}

} // namespace
} // namespace korvo
