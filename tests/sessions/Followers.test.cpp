#include "core/testing/EventReader.h"
#include "tests/testing/RunningHost.h"

#include <gmock/gmock.h>

// Several clients follow the same agent of a real daemon.
namespace korvo {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::EventReader;
using testing::LocalClient;
using testing::RunningHost;

core::SessionTarget targetOf(const RunningHost& host)
{
    const auto id = [&](std::string_view name) {
        const std::string text = testing::memberOf(host.target, name);
        return text.substr(1, text.size() - 2);
    };
    return {HostId::fromHex(id("host")).value(), SessionId::fromHex(id("session")).value(),
            core::IncarnationId::fromHex(id("incarnation")).value()};
}

TEST(Followers, HearEverythingOnceFromAnAgentThatNeverPauses)
{
    RunningHost host;
    host.serve();
    const std::string script = std::string(RunningHost::acpOpening()) + R"(
        < "method":"session/prompt"
        take id id
        repeat 3000
        > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"${count} "}}}}
        end
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        < never)";
    ASSERT_THAT(host.startAcp(script, R"(,"data":"Go")"), HasSubstr(R"("ok":true)"));
    const core::SessionTarget session = targetOf(host);

    EventReader first(host.socket(), session);
    EXPECT_THAT(first.follow(), HasSubstr(R"("ok":true)"));
    EXPECT_EQ(first.readTo(100), "");
    EventReader joins(host.socket(), session, first.cursor());
    EXPECT_THAT(joins.follow(), HasSubstr(R"("ok":true)"));
    const std::string status = host.statusUntil(R"("session_state":"idle")");
    const std::uint64_t last = std::stoull(testing::memberOf(status, "cursor"));
    EventReader catchesUp(host.socket(), session);
    EXPECT_THAT(catchesUp.follow(), HasSubstr(R"("ok":true)"));
    for (EventReader* reader : {&first, &joins, &catchesUp})
        EXPECT_EQ(reader->readTo(last), "");
    EXPECT_THAT(host.history(), HasSubstr("3000 "));
}

TEST(Followers, HearOfAnApprovalAndOfWhatOneOfThemDecided)
{
    RunningHost host;
    host.serve();
    const std::string script = std::string(RunningHost::acpOpening()) + R"(
        < "method":"session/prompt"
        take id id
        > {"jsonrpc":"2.0","id":7,"method":"session/request_permission","params":{"sessionId":"native","toolCall":{"toolCallId":"tool","title":"Remove x","kind":"execute","rawInput":{"command":"rm x"}},"options":[{"optionId":"yes","name":"Yes","kind":"allow_once"},{"optionId":"no","name":"No","kind":"reject_once"}]}}
        < "id":7
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        < never)";
    LocalClient one(host.socket()), other(host.socket());
    const auto pageWith = [&](LocalClient& client, std::string_view part) {
        std::string page;
        while (!page.contains(part))
            page = client.receive().value().payload;
        return page;
    };
    EXPECT_THAT(one.call(R"({"id":"a","op":"attention.subscribe"})"), HasSubstr(R"("ok":true)"));
    EXPECT_THAT(other.call(R"({"id":"a","op":"attention.subscribe","overview_revision":0,"bootstrap":true})"),
                AllOf(HasSubstr(R"("bootstrap":{"can_control":true,"id":"a","ok":true,"host":")"),
                      HasSubstr(R"("sessions":[])")));
    ASSERT_THAT(host.startAcp(script, R"(,"data":"Go")"), HasSubstr(R"("ok":true)"));
    std::string request;
    for (LocalClient* client : {&one, &other})
        request = testing::memberOf(pageWith(*client, R"("kind":"approval")"), "provider_request_id");
    EXPECT_THAT(host.tell(fmt::format(R"("op":"session.approve","provider_request_id":{})", request)),
                HasSubstr(R"("ok":true)"));
    for (LocalClient* client : {&one, &other}) {
        const std::string page = pageWith(*client, R"("resolution":)");
        EXPECT_THAT(page, HasSubstr(R"("resolution":"approved")"));
        EXPECT_THAT(page, Not(HasSubstr(R"("kind":"approval")")));
        if (!page.contains(R"("kind":"finished")"))
            pageWith(*client, R"("kind":"finished")");
    }
}

} // namespace
} // namespace korvo
