/*
 * Puts a run into the store as an earlier daemon would have left it and checks what
 * `adoptProviderRuntime` makes of it. The fixture writes one consistent run, with a row for each
 * table that the adopting query joins to `sessions`; the tests then change columns or add commands
 * and adopt it.
 */
#include "host/live/recovery/AdoptedRuntime.h"

#include "host/ingest/CheckpointTracker.h"
#include "host/ingest/TurnMoves.h"
#include "host/ingest/state/TranslationStates.h"
#include "host/live/testing/LiveTest.h"
#include "host/session/RuntimeRecords.h"

namespace korvo::host {
namespace {

class AdoptedRuntime : public testing::LiveTest {
protected:
    // In the middle of the turn "t1".
    AdoptedRuntime()
    {
        const std::string id = session.session.text(), run = session.incarnation.text();
        store->execute("INSERT INTO session_runs(session,ordinal,incarnation,host) VALUES(?,1,?,?)", id, run, host.text())
            .value();
        store->execute("INSERT INTO provider_sessions(session,provider_id,phase,turn_id) VALUES(?,'native','working','t1')",
                       id)
            .value();
        store->execute("INSERT INTO runtime_checkpoints(session,incarnation,ready,position) VALUES(?,?,1,1)", id, run)
            .value();
        TurnTracker tracker;
        beginTurn(tracker, "t1");
        store->begin().value();
        writeCheckpointTracker(*store, keys, session, tracker, random).value();
        store->commit().value();
    }

    // Seals the value for this session and purpose, since the reader opens it with the same two.
    // The statement takes the sealed bytes as its single parameter.
    void put(Sql update, RuntimePurpose purpose, Bytes value)
    {
        store->execute(update, sealCheckpointValue(keys, session, purpose, value, random).value()).value();
    }

    std::string outcome()
    {
        const auto adopted = adoptProviderRuntime(services, session);
        return std::string(adopted ? "" : errorName(adopted.error()));
    }

    // Set before the constructor's body runs, which needs its ids.
    const core::SessionTarget session = addSession(1);
};

TEST_F(AdoptedRuntime, GoesOnWhereTheLastDaemonLeftIt)
{
    store->execute("UPDATE session_runs SET qualification='unqualified',provider_version='9',reviewed_version='2'").value();
    put("UPDATE runtime_checkpoints SET partial=?", RuntimePurpose::Partial, asBytes("{\"half"));
    const StoredRuntime adopted = adoptProviderRuntime(services, session).value();
    const LiveSession& live = *adopted.session;
    EXPECT_EQ(live.runtime.conversation, "native");
    EXPECT_EQ(live.runtime.turn, "t1");
    EXPECT_EQ(live.slot.agent->tracker.phase, TurnPhase::Working);
    EXPECT_TRUE(live.slot.agent->unqualified);
    EXPECT_EQ(live.runtime.version, "9");
    EXPECT_FALSE(live.runtime.hasUncertainInput);
    EXPECT_EQ(adopted.position, 1);
    EXPECT_EQ(adopted.begun, "{\"half");
}

TEST_F(AdoptedRuntime, TakesNoInputWhileNobodyKnowsWhetherTheLastArrived)
{
    const auto say = [&](std::string_view command, Method op) {
        inTransaction([&] {
            return insertCommand(*store, {.id = command, .op = op, .digest = {}, .session = session});
        }).value();
    };
    const auto isDoubted = [&](std::string_view uncertain) {
        // One command is in doubt at a time: the named one becomes uncertain and the others
        // dispatched, so an earlier call leaves nothing behind for the next.
        store->execute("UPDATE commands SET state=iif(id=?,'uncertain','dispatched')", uncertain).value();
        return adoptProviderRuntime(services, session).value().session->runtime.hasUncertainInput;
    };
    // The order of insertion gives the rowids, and the query looks at answers and approvals from
    // that of `t1` on. `later` comes after it and is counted; `earlier` comes before it, and is an
    // interrupt, which isn't among the operations counted.
    say("earlier", Method::SessionInterrupt);
    say("t1", Method::SessionMessage);
    say("later", Method::SessionApprove);
    EXPECT_FALSE(isDoubted("earlier")) << "its turn has ended";
    EXPECT_TRUE(isDoubted("t1"));
    EXPECT_TRUE(isDoubted("later"));
}

TEST_F(AdoptedRuntime, IsRefusedWhenWhatIsStoredDoesNotFitTogether)
{
    struct Case {
        Sql change;
        std::string_view error;
    };
    // The fixture's tracker is working and has started, so the phase 'waiting' contradicts it, and
    // so does an empty turn.
    const Case cases[] = {
        {"UPDATE runtime_checkpoints SET ready=0", "UnsafeAdoption"},
        {"UPDATE sessions SET state='starting'", "UnsafeAdoption"},
        {"UPDATE sessions SET provider='terminal'", "CorruptStorage"},
        {"UPDATE provider_sessions SET phase='waiting'", "CorruptStorage"},
        {"UPDATE provider_sessions SET turn_id=''", "CorruptStorage"},
        {"UPDATE runtime_checkpoints SET tracker=NULL", "CorruptStorage"},
        {"UPDATE runtime_checkpoints SET codec=x'00'", "CorruptStorage"},
        {"UPDATE runtime_checkpoints SET codec=tracker", "StoreSealInvalid"}, // sealed for something else
    };
    for (const Case& example : cases) {
        // Rolled back after each case, so that every change meets the intact run and its error has
        // a single cause.
        store->begin().value();
        store->execute(example.change).value();
        EXPECT_EQ(outcome(), example.error) << example.change.text();
        store->rollback().value();
    }
    // Sealed for the right purpose and well formed, so it opens and decodes; what fails is the
    // comparison of its kind with that of this session's agent.
    put("UPDATE runtime_checkpoints SET codec=?", RuntimePurpose::Parser, encodeTranslationState(AcpState()));
    EXPECT_EQ(outcome(), "CorruptStorage") << "another agent's";
}

} // namespace
} // namespace korvo::host
