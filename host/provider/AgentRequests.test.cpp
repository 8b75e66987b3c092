/*
 * Checks the keys, flags, phases and outcomes that the host derives from requests. The records are
 * built by hand and given straight to the functions, without an agent or a store. Where a rule has
 * an exception, a test changes one thing at a time, so that a failure points to the condition that
 * broke.
 */
#include "host/provider/AgentRequests.h"

#include "core/records/provider/RecordReader.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

ProviderRecord codexQuestion(std::string_view data)
{
    // Codex is the provider because the flags are read for no other; tests that need another
    // change it afterwards.
    return {.provider = AgentKind::Codex, .kind = ProviderRecordKind::Question, .requestId = "n:1", .data = {data}};
}

TEST(AgentRequests, HaveNamesThatOutliveARestartOnlyWhenTheyAreOurs)
{
    const StoredDigest one{{1}};
    const StoredDigest other{{2}};
    const std::string ours = asyncQuestionId(one);
    EXPECT_EQ(requestDigest(one, "s", ours), requestDigest(other, "s", ours));
    EXPECT_NE(requestDigest(one, "s", "n:1"), requestDigest(other, "s", "n:1"));
    EXPECT_NE(requestDigest(one, "s", "n:1"), requestDigest(one, "t", "n:1"));
    // 65 characters: the prefix is right but a digit is missing, so the turn counts again and the
    // keys differ.
    const std::string almost = ours.substr(0, 65);
    EXPECT_NE(requestDigest(one, "s", almost), requestDigest(other, "s", almost));
}

TEST(AgentRequests, BlockUnlessTheAgentSaysOtherwise)
{
    EXPECT_FALSE(isBlockingQuestion(codexQuestion(R"({"isBlocking":false})")));
    // A string isn't a boolean, so the default, blocking, holds.
    EXPECT_TRUE(isBlockingQuestion(codexQuestion(R"({"isBlocking":"false"})")));
    EXPECT_TRUE(isBlockingQuestion(codexQuestion("{}")));
    // Still a Codex record here. Only the provider changes below, and with the same data both
    // answers turn round.
    ProviderRecord claude = codexQuestion(R"({"isBlocking":false,"korvoQuestionMode":"followup"})");
    EXPECT_TRUE(isFollowupQuestion(claude));
    claude.provider = AgentKind::Claude;
    EXPECT_TRUE(isBlockingQuestion(claude));
    EXPECT_FALSE(isFollowupQuestion(claude));
}

TEST(AgentRequests, KeepTheirTurnWaiting)
{
    TurnTracker tracker;
    // Even a default key occupies the slot; what counts is that one is there.
    tracker.pending[3] = AttentionKey();
    refreshTurnActivity(tracker);
    EXPECT_EQ(tracker.phase, TurnPhase::Finished); // a turn that is over stays so
    tracker.phase = TurnPhase::Working;
    refreshTurnActivity(tracker);
    EXPECT_EQ(tracker.phase, TurnPhase::Waiting);
    tracker.nonblocking[3] = true;
    refreshTurnActivity(tracker);
    EXPECT_EQ(tracker.phase, TurnPhase::Working);
    // This alone makes the turn wait, though the one pending request is nonblocking.
    tracker.providerWaiting = true;
    refreshTurnActivity(tracker);
    EXPECT_EQ(tracker.phase, TurnPhase::Waiting);
}

// One record that clients can't read would end the session's history for them.
TEST(AgentRequests, AreReadableAfterTheLongestAnswer)
{
    // Each "€" takes three bytes in UTF-8, and 4096 isn't a multiple of three. The cut therefore
    // falls at 1365 × 3 = 4095, which shows that no character is split.
    std::string answer;
    while (answer.size() < 16'384)
        answer += "€";
    const std::string device(300, 'd');
    ProviderRecord record = codexQuestion("{}");
    fillApprovalOutcome(record, {.outcome = RequestOutcome::Answered, .device = device, .answer = answer});
    Arena arena;
    // Written as JSON and read back, so the limits here are held against the reader's own.
    EXPECT_TRUE(core::readProviderRecord(json::toText(record).value(), arena));
    EXPECT_EQ(record.answer->size(), 4095u);
    EXPECT_EQ(record.decidedBy->size(), 256u);
}

TEST(AgentRequests, TellWhoDecided)
{
    ProviderRecord byPolicy = codexQuestion("{}");
    fillApprovalOutcome(byPolicy, {.outcome = RequestOutcome::Denied, .policy = "policy rules", .reason = "No."});
    EXPECT_EQ(byPolicy.decidedBy, "policy rules");
    EXPECT_EQ(byPolicy.decidedLocally, false);
    EXPECT_EQ(byPolicy.text, "No.");
    ProviderRecord here = codexQuestion("{}");
    fillApprovalOutcome(here, {.outcome = RequestOutcome::Approved, .local = true});
    EXPECT_EQ(here.decidedBy, std::nullopt);
    ProviderRecord elsewhere = codexQuestion("{}");
    fillApprovalOutcome(elsewhere, {.outcome = RequestOutcome::Approved});
    EXPECT_EQ(elsewhere.decidedBy, "another device");
}

} // namespace
} // namespace korvo::host
