#include "base/Arena.h"
#include "host/request/ErrorDetail.h"
#include "host/session/QueuedTasks.h"
#include "host/session/Reservations.h"
#include "host/session/RuntimeSync.h"
#include "host/session/SendCheck.h"
#include "host/session/SessionEnd.h"
#include "host/session/SessionLookups.h"
#include "host/session/SessionSlot.h"
#include "host/session/SessionTransitions.h"
#include "host/session/StateLog.h"
#include "host/session/testing/SessionTest.h"

#include <set>
#include <sqlite3.h>

namespace korvo::host {
namespace {

class QueryPlans : public testing::SessionTest {
protected:
    QueryPlans()
    {
        const auto note = [](unsigned, void* into, void* statement, void*) {
            static_cast<std::set<std::string>*>(into)->insert(sqlite3_sql(static_cast<sqlite3_stmt*>(statement)));
            return 0;
        };
        sqlite3_trace_v2(store->handle(), SQLITE_TRACE_STMT, note, &statements);
    }

    // The steps of its plan that go through a whole table which may be large. Those of a recursion's own rows, "up", and
    // of the 64 notes are short.
    std::set<std::string> scansOf(const std::string& statement)
    {
        sqlite3_stmt* plan = nullptr;
        EXPECT_EQ(sqlite3_prepare_v2(store->handle(), ("EXPLAIN QUERY PLAN " + statement).c_str(), -1, &plan, nullptr),
                  SQLITE_OK);
        std::set<std::string> scans;
        while (sqlite3_step(plan) == SQLITE_ROW) {
            const std::string step = reinterpret_cast<const char*>(sqlite3_column_text(plan, 3));
            if (step.starts_with("SCAN ") && step != "SCAN up" && step != "SCAN CONSTANT ROW" &&
                !step.starts_with("SCAN agent_pending_notes "))
                scans.insert(step);
        }
        sqlite3_finalize(plan);
        return scans;
    }

    std::set<std::string> statements;
};

TEST_F(QueryPlans, FindEverythingByAnIndexHoweverLargeTheStore)
{
    const core::SessionTarget parent = addSession(1);
    const core::SessionTarget session = addChild(2, parent, "child");
    statements.clear();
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
    ASSERT_TRUE(settleQueuedTask(*store, session, ""));
    ASSERT_TRUE(endSession(*store, slot, 0, now));
    ASSERT_TRUE(recordSessionExit(*store, sessionExit(slot, 0).value(), now));
    ASSERT_TRUE(participantCannotResume(*store, session.session, "/state"));
    ASSERT_TRUE(readStateLog(*store, session.session, arena));

    const std::set<std::string> all = std::exchange(statements, {});
    EXPECT_GT(all.size(), 30u);
    for (const std::string& statement : all)
        for (const std::string& scan : scansOf(statement))
            ADD_FAILURE() << scan << " in " << statement;
}

} // namespace
} // namespace korvo::host
