/*
 * Checks which calls of checkAgentControlGrant reach the grants, and what is noted down when a
 * grant refuses. The evaluator refuses whatever it's asked, so a call that succeeds can't have got
 * its answer from there.
 */
#include "host/live/input/AgentControl.h"

#include "host/request/testing/TestCall.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

using AgentControlTest = testing::SessionTest;

TEST_F(AgentControlTest, AnAgentSteersOthersAsItsGrantsSay)
{
    const core::SessionTarget own = addSession(1);
    const core::SessionTarget other = addSession(2);
    std::string verb;
    const EvaluateGrants refuse = [&](const SessionId& acting, const GrantRequest& request) {
        EXPECT_EQ(acting, own.session);
        verb = request.verb;
        return Result<GrantVerdict>(GrantVerdict{"g", "not that", GrantOutcome::Refused});
    };
    const auto check = [&](std::string_view op, const core::SessionTarget& target, bool byAgent = true) {
        Requester requester;
        if (byAgent)
            requester.agent = {own.session, own.incarnation};
        testing::TestCall call(fmt::format(R"({{"id":"1","op":"{}","command_id":"c"}})", op), requester);
        const Outcome outcome = checkAgentControlGrant(call, *store, refuse, target);
        return std::string(outcome ? "" : errorName(outcome.error()));
    };
    EXPECT_EQ(check("session.interrupt", own), "");
    EXPECT_EQ(check("session.interrupt", other, false), "");
    EXPECT_EQ(check("session.message", other), "") << "sending has a check of its own";
    // An agent's own session, a requester without an agent and an op outside the verb table: none
    // of the three has left a decision.
    EXPECT_EQ(rows("SELECT * FROM grant_decisions"), "");

    EXPECT_EQ(check("session.interrupt", other), "GrantRefused");
    EXPECT_EQ(verb, "interrupt");
    // The row names the acting session, not the one it wanted to steer, and has the command id c
    // as its request.
    EXPECT_EQ(rows("SELECT session,request,grant_id,rule,outcome FROM grant_decisions"),
              own.session.text() + "|c|g|not that|refused");
    // Session 3 was never added, so the project lookup finds no row and the evaluator isn't
    // reached.
    EXPECT_EQ(check("session.stop", target(3)), "WrongTarget");
}

} // namespace
} // namespace korvo::host
