/*
 * Gives a session commands that its kind of agent or its present state doesn't allow, and checks
 * the error and the hint in the reply. The one test goes through a session's life in order: input
 * while idle, a second stop while stopping, then a kill.
 */
#include "tests/testing/RunningHost.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

// Commands that a session can't take, and what the person is told instead.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using testing::RunningHost;

TEST(Refusals, TellWhatHelpsInstead)
{
    RunningHost host;
    const std::string agent = host.project() + "/agent";
    const std::string deaf = host.project() + "/deaf"; // to a polite request to end
    testing::putStandInAgent(agent, RunningHost::acpOpening());
    // Ignored signals stay ignored across exec, so the agent inherits the trap. It outlives the
    // first stop, which keeps the session in its stopping state long enough for the second stop to
    // be refused.
    std::ofstream(deaf) << "#!/bin/sh\ntrap '' TERM HUP INT\nexec " << agent << "\n";
    std::filesystem::permissions(deaf, std::filesystem::perms::owner_all);
    host.serve();
    host.start(fmt::format(R"("provider":"acp","executable":"{}","project":"{}")", deaf, host.project()));
    host.statusUntil(R"("session_state":"idle")");

    EXPECT_THAT(host.tell(R"("op":"session.input","data":"ls\n")"),
                HasSubstr(R"("error":"TerminalProviderRequired","not_dispatched":true)"));
    EXPECT_THAT(host.tell(R"("op":"session.stop")"), HasSubstr(R"("ok":true)"));
    EXPECT_THAT(host.tell(R"("op":"session.stop")"),
                HasSubstr(R"("error":"SessionStopping","not_dispatched":true,"detail":{"method":"session.kill"})"));
    EXPECT_THAT(host.tell(R"("op":"session.kill")"), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"ended")");
}

} // namespace
} // namespace korvo
