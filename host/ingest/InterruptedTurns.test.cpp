/*
 * Stages a daemon's start by marking the session as ended directly in the store, then closes
 * interrupted turns and reads back events, requests and phases.
 */
#include "host/ingest/InterruptedTurns.h"

#include "host/ingest/testing/IngestionTest.h"
#include "host/request/HostEvent.h"

namespace korvo::host {
namespace {

using InterruptedTurns = testing::IngestionTest;

TEST_F(InterruptedTurns, GetTheirNoticeOnce)
{
    start();
    prompt("first");
    ASSERT_EQ(ask("r1"), "");
    const std::int64_t before = slot.lastSequence;
    // Can be run repeatedly: before the session has ended, after it, and once more.
    const auto recover = [&] { closeInterruptedTurns(ingestion, {.milliseconds = now}).value(); };
    recover();
    EXPECT_EQ(phase(), "waiting") << "it still runs";

    store->execute("UPDATE sessions SET state='ended'").value();
    recover();
    EXPECT_EQ(phase(), "interrupted");
    // No exit status was stored, so the notice is named host_stopped. The open request is
    // cancelled before it, and the turn's state follows.
    EXPECT_EQ(events(before), "approval_cancelled r1\n"
                              "status host_stopped The host restarted before this turn finished. Resume explicitly; "
                              "saved commands were not sent again.\n"
                              "turn korvo-turn-state interrupted");
    EXPECT_EQ(rows("SELECT state FROM provider_requests"), "cancelled");
    EXPECT_EQ(rows("SELECT handled FROM attention"), "1");
    const std::string stored = everything();
    recover();
    EXPECT_EQ(everything(), stored);
}

// A session without a prompt ends quietly: its phase is settled, and no event appears.
TEST_F(InterruptedTurns, AreThoseThatBegan)
{
    start();
    store->execute("UPDATE sessions SET state='ended',exit_status=0").value();
    closeInterruptedTurns(ingestion, {.milliseconds = now}).value();
    EXPECT_EQ(phase(), "finished");
    EXPECT_EQ(events(), "");
}

TEST_F(InterruptedTurns, AreLoggedWhenTheyCannotBeRead)
{
    start();
    prompt("first");
    store->execute("UPDATE sessions SET state='ended',provider='unheard of'").value();
    // Puts another kind last, so that a failure logged by an earlier test can't satisfy the check.
    noteHostEventKind(HostEventKind::exit);
    closeInterruptedTurns(ingestion, {.milliseconds = now}).value();
    EXPECT_EQ(latestHostEventKinds().back(), HostEventKind::providerFailure);
}

} // namespace
} // namespace korvo::host
