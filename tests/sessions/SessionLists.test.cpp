#include "host/view/testing/AppReaders.h"
#include "tests/testing/RunningHost.h"

#include <gmock/gmock.h>

// What clients see of sessions while agents work in them, as the app reads it.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using host::testing::AskedPage;
using testing::memberOf;
using testing::RunningHost;

// Asks for permission, and is done when it has an answer.
std::string careful()
{
    return std::string(RunningHost::acpOpening()) + R"(
        < "method":"session/prompt"
        take id id
        > {"jsonrpc":"2.0","id":7,"method":"session/request_permission","params":{"sessionId":"native","toolCall":{"toolCallId":"tool","title":"Remove x","kind":"execute","rawInput":{"command":"rm -r x"}},"options":[{"optionId":"yes","name":"Yes","kind":"allow_once"},{"optionId":"no","name":"No","kind":"reject_once"}]}}
        < "id":7
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        < never)";
}

class SessionLists : public ::testing::Test {
protected:
    static core::SessionTarget targetIn(std::string_view json)
    {
        const auto id = [&](std::string_view name) {
            const std::string text = memberOf(json, name);
            return text.substr(1, text.size() - 2);
        };
        return {HostId::fromHex(id("host")).value(), SessionId::fromHex(id("session")).value(),
                core::IncarnationId::fromHex(id("incarnation")).value()};
    }

    // All that a client can ask about sessions, each reply read as the app reads it.
    void expectReadable(std::string_view when)
    {
        const core::SessionTarget session = targetIn(host.target);
        const AskedPage first{session.host};
        const std::string status = host.ask(fmt::format(R"("op":"session.status","target":{})", host.target));
        EXPECT_EQ(host::testing::faultOfStatus(status, session), "") << when;
        const std::string list = host.ask(R"("op":"session.list")");
        EXPECT_EQ(host::testing::faultOfSessionList(list, first), "") << when;
        const std::string overview = host.ask(R"("op":"session.list","after":0,"overview_revision":0)");
        EXPECT_EQ(host::testing::faultOfSessionOverview(overview, first), "") << when;
        const std::string attention = host.ask(R"("op":"attention.list","after":0,"overview_revision":0)");
        EXPECT_EQ(host::testing::faultOfAttentionOverview(attention, first), "") << when;
        const std::string activity = host.ask(fmt::format(R"("op":"session.activity","target":{})", host.target));
        EXPECT_EQ(host::testing::faultOfReply(activity), "") << when;
    }

    RunningHost host;
};

TEST_F(SessionLists, CanBeReadAtEveryTurn)
{
    host.serve();
    host.startAcp(careful(), R"(,"data":"Clean up")");
    const std::string asking = host.statusUntil(R"("session_state":"waiting_input")");
    EXPECT_THAT(asking, HasSubstr("rm -r x"));
    expectReadable("while it asks");
    EXPECT_THAT(host.ask(R"("op":"attention.list")"), HasSubstr(R"("kind":"approval")"));

    const std::string request = memberOf(memberOf(asking, "pending_requests"), "id");
    host.tell(fmt::format(R"("op":"session.deny","provider_request_id":{})", request));
    host.statusUntil(R"("session_state":"idle")");
    expectReadable("when the turn is over");
    host.tell(R"("op":"session.stop")");
    host.statusUntil(R"("state":"ended")");
    expectReadable("when the session has ended");
}

} // namespace
} // namespace korvo
