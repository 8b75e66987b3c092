/*
 * Tests what the store says about a session: its profile, its origin, whether it can go on, its
 * open questions and records that may be missing. The fixture adds one session. Most tests then
 * change rows by SQL and read again, so each step rests on the ones before it. The test of usage
 * days needs no store.
 */
#include "host/session/SessionLookups.h"

#include "base/Arena.h"
#include "host/session/BudgetHolds.h"
#include "host/session/Attention.h"
#include "host/session/SessionSlot.h"
#include "host/session/TokenUsageHistory.h"
#include "host/session/WorktreeHookApproval.h"
#include "host/session/testing/SessionTest.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

class SessionLookups : public testing::SessionTest {
protected:
    const core::SessionTarget session = addSession(1);
};

TEST_F(SessionLookups, AnAgentIsKnownByTheNameThatItsParentGave)
{
    const core::SessionTarget child = addChild(2, session, "helper");
    EXPECT_EQ(readAgentProfile(*store, child.host, child.session).value().name, "helper");
    EXPECT_EQ(readAgentProfile(*store, child.host, child.session).value().parent, session.session.text());
    // This session has no parent link, so its own id stands in for the name.
    EXPECT_EQ(readAgentProfile(*store, session.host, session.session).value().name, session.session.text());
    EXPECT_EQ(readAgentProfile(*store, session.host, target(9).session).error(), Error::AgentNotFound);
}

TEST_F(SessionLookups, SomeSessionsAreOverForGood)
{
    // Reads the store afresh at each call. The root ends in a slash on purpose, as
    // `isPracticeProject` has to cope with one.
    const auto overFor = [&] { return participantCannotResume(*store, session.session, "/state/").value(); };
    EXPECT_FALSE(overFor()) << "it runs";
    // Needs no WHERE, as the fixture's session is the only one.
    store->execute("UPDATE sessions SET state='ended'").value();
    EXPECT_TRUE(overFor()) << "it has no conversation";
    store
        ->execute("INSERT INTO provider_sessions(session,provider_id) VALUES(?,'conversation')", session.session.text())
        .value();
    EXPECT_FALSE(overFor());
    store->execute("UPDATE sessions SET project='/state/practice/123456'").value();
    EXPECT_TRUE(overFor());
    // Seven digits are one too many for a practice folder, and a conversation exists by now, so
    // the session can go on.
    store->execute("UPDATE sessions SET project='/state/practice/1234567'").value();
    EXPECT_FALSE(overFor());

    // Neither of the earlier reasons holds any more, so the discarded workspace alone decides the
    // next answer.
    ASSERT_TRUE(writeMetaText(*store, agentWorkspaceKey(false, session.session.text()),
                              R"({"mode":"worktree","source":"/a","path":"/b","branch":"c","fingerprint":"d",)"
                              R"("preparing":false,"state":"discarded"})"));
    EXPECT_TRUE(overFor());
}

TEST_F(SessionLookups, APersonIsToldOfTheSessionsThatAPersonBegan)
{
    const SessionId& id = session.session;
    // No origin is stored yet, so the `true` passed in counts and the session passes for an
    // agent's.
    EXPECT_FALSE(readSessionOrigin(*store, id, true).value().tellsPerson());
    store->execute("INSERT INTO session_origins(session,origin,root) VALUES(?1,'human',?1)", id.text()).value();
    // The stored "human" wins over the argument, which is still `true`.
    EXPECT_TRUE(readSessionOrigin(*store, id, true).value().tellsPerson());
    // An explicit `notify` goes before the origin: a person began the session and still isn't
    // told.
    store->execute("UPDATE session_origins SET notify=0").value();
    EXPECT_FALSE(readSessionOrigin(*store, id, true).value().tellsPerson());
}

TEST_F(SessionLookups, ABudgetQuestionIsFoundAgain)
{
    AttentionKey one;
    one.value.fill(1);
    AttentionKey other;
    other.value.fill(2);
    SessionSlot slot{.target = session, .agent = AgentState()};
    ASSERT_TRUE(reconcileBudgetHold(*store, slot, false, 5));
    EXPECT_FALSE(slot.budget.question);
    ASSERT_TRUE(insertAttention(*store, session, AttentionTopic::Question, one, 0, "budget"));
    // The second round comes at 6 but `since` stays 5, so a repeated call doesn't restart the
    // hold.
    for (const std::int64_t at : {5, 6}) {
        ASSERT_TRUE(reconcileBudgetHold(*store, slot, false, at));
        EXPECT_EQ(slot.budget.question, one);
        EXPECT_EQ(slot.budget.since, 5);
    }
    ASSERT_TRUE(insertAttention(*store, session, AttentionTopic::Question, other, 0, "budget"));
    // Two open questions that could both be the budget's can't be told apart, which counts as
    // corrupt.
    EXPECT_EQ(reconcileBudgetHold(*store, slot, false, 5).error(), Error::CorruptStorage);
    // Once the tracker lists the second question as the agent's own, a single candidate is left
    // and the same call succeeds.
    slot.agent->tracker.pending[3] = other;
    EXPECT_TRUE(reconcileBudgetHold(*store, slot, false, 5)) << "the agent's own question";

    store->execute("UPDATE attention SET handled=1").value();
    ASSERT_TRUE(reconcileBudgetHold(*store, slot, true, 7));
    EXPECT_FALSE(slot.budget.since) << "the hold is over";
}

TEST_F(SessionLookups, AnAttentionKeyStandsForOneRequest)
{
    AttentionKey key;
    EXPECT_TRUE(insertAttention(*store, session, AttentionTopic::Approval, key, 4, "one").value());
    // The same key with the same text is accepted again but reported as not new, although the
    // number went from 4 to 5. Another text under that key is a conflict.
    EXPECT_FALSE(insertAttention(*store, session, AttentionTopic::Approval, key, 5, "one").value());
    EXPECT_EQ(insertAttention(*store, session, AttentionTopic::Approval, key, 5, "two").error(),
              Error::ProviderRequestConflict);

    // A clearing that finds nothing to clear must not be taken for that of the next one.
    ASSERT_EQ(clearAttention(*store, {AttentionResolution::Denied}, AttentionKey{{1}}).value(), 0);
    store->execute("UPDATE attention SET handled=1").value();
    // The request was marked as handled without `clearAttention`, so it reads "withdrawn";
    // "denied" would mean that the resolution of the empty clearing had been left over.
    EXPECT_EQ(rows("SELECT resolution FROM attention_cleared"), "withdrawn");
}

TEST_F(SessionLookups, RecordsThatNobodyWroteReadAsEmpty)
{
    Arena arena;
    // A missing record is no error. Here and for the hook approval the value is there with its
    // field empty, while for the settings the optional itself is empty.
    EXPECT_FALSE(readTokenUsageHistory(*store, "account", "identity", arena).value().history);
    EXPECT_FALSE(readWorktreeHookApproval(*store, "/repository").value().setup);
    ASSERT_TRUE(writeMetaText(*store, worktreeHookApprovalKey("/repository"),
                              R"({"setup":"ab","teardown":null,"include":null})"));
    EXPECT_EQ(readWorktreeHookApproval(*store, "/repository").value().setup, "ab");
    EXPECT_FALSE(readSessionSettings(*store, session.session, arena).value());
}

TEST(UsageDays, AreThoseOfTheCalendar)
{
    // 2000 is a leap year because 400 divides it; 1900, in the list below, isn't one, as 100
    // divides it but 400 doesn't.
    for (const std::string_view day : {"2024-02-29", "2000-02-29", "2026-12-31"})
        EXPECT_EQ(checkUsageDay(day).value(), day);
    // Besides days that don't exist, this has texts of the wrong shape: a missing digit, other
    // separators, a sign in the place of a digit and a space at the end.
    for (const std::string_view day : {"2023-02-29", "1900-02-29", "2026-1-01", "2026/01/01", "2026-00-10",
                                       "2026-04-31", "2026-01-00", "-026-01-01", "2026-01-01 "})
        EXPECT_EQ(checkUsageDay(day).error(), Error::InvalidTokenUsage) << day;
}

} // namespace
} // namespace korvo::host
