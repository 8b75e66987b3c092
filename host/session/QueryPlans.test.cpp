/*
 * Sets up a parent and child session and runs the session code's queries on them, then judges the
 * plans collected in `plans` instead of the rows. Steps that need an open write transaction share
 * one; the rest follow on the same store, each relying on what came before. The returned values
 * matter only in that each call must succeed.
 */
#include "base/Arena.h"
#include "core/protocol/ErrorDetail.h"
#include "host/session/QueuedTasks.h"
#include "host/session/Reservations.h"
#include "host/session/RuntimeSync.h"
#include "host/session/SendCheck.h"
#include "host/session/SessionEnd.h"
#include "host/session/SessionLookups.h"
#include "host/session/SessionSlot.h"
#include "host/session/SessionTransitions.h"
#include "host/session/StateLog.h"
#include "host/session/testing/QueryPlans.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

using QueryPlans = testing::SessionTest;

TEST_F(QueryPlans, FindEverythingByAnIndexHoweverLargeTheStore)
{
    const core::SessionTarget parent = addSession(1);
    const core::SessionTarget session = addChild(2, parent, "child");
    testing::QueryPlans plans(*store);
    // With an agent and a provider that takes queued input, `shouldHoldAgentDelivery` gets past
    // its early returns and reaches its query. Without the agent it would fail with
    // `QueuedDeliveryUnsupported`, and the whole transaction with it.
    SessionSlot slot{.target = session, .provider = ProviderKind::Claude, .agent = AgentState(), .hasParent = true};
    Reservations reservations(*store);
    Arena arena;
    ErrorDetail detail;
    const EvaluateGrants evaluate = [this](const SessionId& acting, const GrantRequest& request) {
        return evaluateWithoutGrants(*store, acting, request);
    };

    ASSERT_TRUE(inTransaction([&]() -> Outcome {
        for (const auto& member : {parent, session})
            TRY(applySessionEvent(*store, member, {SessionCause::IncarnationStarted}, now));
        TRY(enqueueTask(*store, command("a", session), "hello", false));
        // The text has to differ from the first one: a person's second "hello" would be refused as
        // a duplicate.
        TRY(enqueueTask(*store, command("b", session), "again", false));
        TRY(markTaskSending(*store, session, queuedTaskId("a")));
        TRY(shouldHoldAgentDelivery(*store, session, &slot));
        TRY(syncSessionRuntimeState(*store, slot, true, 1));
        auto reservation = TRY(reservations.begin(ReservationKind::QueuedTask, queuedTaskId("a"), session));
        TRY(reservation.add(ReservationStatement::ProviderRecord,
                            {session.session.text(), session.incarnation.text(), std::string("record")}));
        return reservations.witness(reservation);
    }));
    ASSERT_TRUE(decideSendGrant(*store, evaluate, {parent.session, "a", session.session}, detail));
    ASSERT_TRUE(readAgentProfile(*store, session.host, session.session));
    ASSERT_TRUE(readSessionOrigin(*store, session.session, false));
    ASSERT_TRUE(holdQueuedTasks(*store, session));
    // An empty command means every waiting task of the run. That is "b", just put on hold; "a" is
    // being sent and stays.
    ASSERT_TRUE(settleQueuedTask(*store, session, ""));
    ASSERT_TRUE(endSession(*store, slot, 0, now));
    ASSERT_TRUE(recordSessionExit(*store, sessionExit(slot, 0).value(), now));
    ASSERT_TRUE(participantCannotResume(*store, session.session, "/state"));
    ASSERT_TRUE(readStateLog(*store, session.session, arena));

    // A recursion's own rows, "up", and the notes, of which there are at most 64.
    EXPECT_GT(plans.expectIndexes({"SCAN up", "SCAN CONSTANT ROW", "SCAN agent_pending_notes "}), 30u);
}

} // namespace
} // namespace korvo::host
