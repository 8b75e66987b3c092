/*
 * Checks how a turn tracker changes as provider records are applied to it, and how it holds the
 * agent's requests. Each case starts a fresh tracker with beginTurn, passes constant records to
 * followRecord in order, and compares the end state as a short text made by told. The order of
 * records matters, since the same one can wake, fail or leave a turn alone depending on what came
 * before it. The second test fills the request slots, frees them again and then ends the turn and
 * the agent.
 */
#include "host/ingest/TurnMoves.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

using enum ProviderRecordKind;

constexpr ProviderRecord words{.kind = Message, .role = MessageRole::Assistant, .text = "Hello"};
constexpr ProviderRecord wait{
    .kind = Status, .phase = TurnPhase::Waiting, .notice = ProviderNotice{.reason = ProviderLimitReason::RateLimit}};
constexpr ProviderRecord interrupt{.kind = Status, .name = interruptRecordName};
constexpr ProviderRecord gap{.kind = Status, .name = outputLostRecordName};
constexpr ProviderRecord exit{.kind = Status, .exitStatus = 0};
constexpr ProviderRecord taskNotification{
    .kind = Status, .origin = RecordOrigin::Background, .name = "task-notification"};
constexpr ProviderRecord backgroundTask{
    .kind = ToolCall, .origin = RecordOrigin::Background, .toolId = "task:1", .toolStatus = ToolStatus::Running};

constexpr ProviderRecord ending(TurnPhase phase)
{
    return {.kind = Turn, .phase = phase};
}

// A flag that isn't set adds nothing, so comparing the whole text also proves that no other flag
// is on: a finished turn that is still awake reads "finished awake" and not "finished".
std::string told(const TurnTracker& turn)
{
    return fmt::format("{}{}{}{}", nameOf(turn.phase), turn.providerWaiting ? " for its provider" : "",
                       turn.wake ? " awake" : "", turn.exited ? " gone" : "");
}

TEST(TurnMoves, FollowWhatIsSaidOfATurn)
{
    struct Case {
        std::vector<ProviderRecord> records;
        std::string_view turn;
        bool wasStopped = false;
    };
    // Only the last case sets wasStopped: the exit record that makes a waiting turn "failed gone"
    // makes it "interrupted gone" there.
    for (const Case& each : {
             Case{{words}, "working"},
             {{wait}, "waiting for its provider"},
             {{wait, words}, "working"},
             {{interrupt, words}, "stopping"},
             {{interrupt, ending(TurnPhase::Interrupted)}, "interrupted"},
             {{gap, words}, "uncertain"},
             {{gap, ending(TurnPhase::Finished)}, "finished"},
             {{ending(TurnPhase::Finished), ending(TurnPhase::Failed), interrupt, gap, wait}, "finished"},
             {{ending(TurnPhase::Finished), backgroundTask}, "finished"},
             {{ending(TurnPhase::Finished), words}, "finished awake"},
             {{ending(TurnPhase::Finished), words, taskNotification}, "finished"},
             {{ending(TurnPhase::Finished), words, ending(TurnPhase::Finished)}, "finished"},
             {{ending(TurnPhase::Finished), words, exit}, "finished gone"},
             {{wait, exit}, "failed gone"},
             {{exit}, "interrupted gone", true},
         }) {
        TurnTracker turn;
        beginTurn(turn, "command");
        for (const ProviderRecord& record : each.records)
            followRecord(turn, record, each.wasStopped);
        EXPECT_EQ(told(turn), each.turn);
    }
    // Without beginTurn the tracker is already finished, yet words don't wake it, unlike after a
    // turn that was begun and ended.
    TurnTracker none;
    followRecord(none, words, false);
    EXPECT_EQ(told(none), "finished") << "an agent that was never asked anything";
}

TEST(TurnMoves, RequestsHoldTheirSlots)
{
    // The whole key is filled with one number, so equal numbers make equal keys and different
    // numbers never collide.
    const auto request = [](Byte number) {
        AttentionKey key;
        key.value.fill(number);
        return key;
    };
    TurnTracker turn;
    beginTurn(turn, "command");
    EXPECT_TRUE(takeRequestSlot(turn, request(1), false, false));
    EXPECT_EQ(told(turn), "working") << "the agent goes on without an answer";
    // With request 1 these make 16, which takes every slot. Of them only request 16 outlives its
    // turn.
    for (Byte number = 2; number <= 16; ++number)
        EXPECT_TRUE(takeRequestSlot(turn, request(number), true, number == 16));
    EXPECT_EQ(told(turn), "waiting");
    EXPECT_TRUE(takeRequestSlot(turn, request(2), true, false)) << "the same again";
    // The seventeenth distinct request finds no slot, whereas request 2 was accepted just before
    // because it already held one.
    EXPECT_FALSE(takeRequestSlot(turn, request(17), true, false));
    settleRequest(turn, request(2));
    EXPECT_TRUE(hasBeenSettled(turn, request(2)));
    EXPECT_TRUE(takeRequestSlot(turn, request(17), true, false));
    // Request 1 is never settled, but it doesn't block, so the turn works again once 3 to 17 are
    // gone.
    for (Byte number = 3; number <= 17; ++number)
        settleRequest(turn, request(number));
    EXPECT_EQ(told(turn), "working");

    // Request 18 blocks and ends with its turn; request 19 doesn't block and stays until the agent
    // exits.
    takeRequestSlot(turn, request(18), true, false);
    takeRequestSlot(turn, request(19), false, true);
    followRecord(turn, ending(TurnPhase::Finished), false);
    EXPECT_FALSE(turn.tracks(request(18)));
    EXPECT_TRUE(turn.tracks(request(19))) << "it outlives its turn";
    followRecord(turn, exit, false);
    EXPECT_FALSE(turn.tracks(request(19))) << "but not its agent";
}

} // namespace
} // namespace korvo::host
