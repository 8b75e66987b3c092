/*
 * Keeps groups under one computer start and then recalls them into a fresh `SessionProcesses`, as
 * a later daemon would. The answers come back as a string with one sign per group, so one
 * comparison covers both known and unknown groups.
 */
#include "host/session/AgentGroups.h"

#include "host/session/SessionProcesses.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

class AgentGroups : public testing::SessionTest {
protected:
    // Which of these groups a daemon knows that begins now.
    std::string recalled(std::string_view start)
    {
        SessionProcesses processes;
        recallAgentGroups(*store, start, processes).value();
        std::string known;
        for (const char* const group : {"", "/user.slice/session-3.scope", "/system.slice/korvo.service", "/user.slice"})
            known += processes.haveRunIn(group) ? '+' : '-';
        return known;
    }
};

TEST_F(AgentGroups, AreKnownToLaterDaemonsUntilTheComputerStartsAgain)
{
    for (const char* const group : {"/user.slice/session-3.scope", "", "/system.slice/korvo.service"})
        keepAgentGroup(*store, "first", group).value();
    EXPECT_EQ(recalled("first"), "-++-");
    keepAgentGroup(*store, "second", "/system.slice/korvo.service").value();
    // Keeping the service's group again moved its row to "second". The row of session 3 still says
    // "first" and is dropped.
    EXPECT_EQ(recalled("second"), "--+-") << "session 3 is another login now";
    // Shows that the old row was deleted, not merely passed over.
    EXPECT_EQ(rows("SELECT COUNT(*) FROM meta WHERE key GLOB 'agent-group/*'"), "1");
}

} // namespace
} // namespace korvo::host
