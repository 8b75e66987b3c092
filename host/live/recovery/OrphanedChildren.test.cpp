/*
 * Checks which running agents end once a session above them has ended, and which go on. `run` puts
 * sessions into the live list, with one real `sleep` process as the guardian of them all; sessions
 * that are only stored count as out of reach. A kill shows both in `killRequested` and in how that
 * process ends.
 */
#include "host/live/recovery/OrphanedChildren.h"

#include "base/testing/Program.h"
#include "host/live/testing/LiveTest.h"

#include <csignal>

namespace korvo::host {
namespace {

class OrphanedChildren : public testing::LiveTest {
protected:
    void run(const core::SessionTarget& session)
    {
        auto live = std::make_unique<LiveSession>();
        live->errorPlace = *sessions.freePlace();
        live->slot = {.target = session, .provider = ProviderKind::Claude, .agent = AgentState(), .hasParent = true};
        live->guardian = agent.id();
        sessions.add(std::move(live));
    }
    bool isEnded(const core::SessionTarget& session) { return sessions.find(session)->slot.killRequested; }

    korvo::testing::Program agent{{"/bin/sleep", "1000"}};
};

TEST_F(OrphanedChildren, EndWithWhoeverIsAboveThem)
{
    // Sessions 1 and 5 aren't passed to `run`, so the parents of 2, 4 and 6 aren't live.
    const auto top = addSession(1), child = addChild(2, top, "child"), grandchild = addChild(3, child, "grandchild");
    const auto loner = addChild(4, top, "loner"), other = addSession(5), kept = addChild(6, other, "kept");
    store->execute("UPDATE session_parents SET outlive=1 WHERE child=?", loner.session.text()).value();
    for (const auto& session : {child, grandchild, loner, kept})
        run(session);
    stopOrphanedChildAgents(sessions).value();
    EXPECT_FALSE(isEnded(child)) << "its parent may be out of reach, but it runs";

    // Now the store answers for 1: session 2 falls directly, and 3 by climbing over 2, which is
    // still listed. `outlive` holds 4, and 6 goes on because 5 hasn't ended.
    store->execute("UPDATE sessions SET state='ended' WHERE id=?", top.session.text()).value();
    stopOrphanedChildAgents(sessions).value();
    EXPECT_TRUE(isEnded(child));
    EXPECT_TRUE(isEnded(grandchild));
    EXPECT_FALSE(isEnded(loner));
    EXPECT_FALSE(isEnded(kept));
    // Death by a signal is reported as 128 plus its number, here 128 + 15 = 143.
    EXPECT_EQ(agent.wait(), 128 + SIGTERM);
}

} // namespace
} // namespace korvo::host
