#include "tests/testing/AgentScripts.h"
#include "tests/testing/HeldFlushes.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

// What a person says reaches the agent once or not at all, whatever happens to the daemon in between.
namespace korvo {
namespace {

using ::testing::AnyOf;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::greeter;
using testing::LocalClient;
using testing::RunningHost;
using testing::TemporaryFolder;

constexpr std::string_view message = R"("op":"session.message","data":"Hi")";

// Kills the daemon before each step that it takes between a request and the reply, and sends the same command to the next
// daemon. `begin` starts a session in which the request makes sense; `goOn` is called when it has arrived for certain.
void killAtEachStep(std::string_view request, const std::function<void(RunningHost&)>& begin,
                    const std::function<void(RunningHost&)>& goOn)
{
    const TemporaryFolder place;
    const std::string fatalStep = place / "step";
    const auto environment = testing::preloading("fatal-steps.so", "FATAL_STEP=" + fatalStep);
    RunningHost host;
    host.serve({}, environment);
    int step = 0;
    for (bool isAnswered = false; !isAnswered;) {
        begin(host);
        const std::string command = fmt::format("killed-{}", ++step);
        LocalClient person(host.socket());
        std::ofstream(fatalStep) << host.daemon().id() << ' ' << step;
        person.send(fmt::format(R"({{"id":"1",{},"command_id":"{}","target":{}}})", request, command, host.target));
        isAnswered = person.receive().has_value();
        std::filesystem::remove(fatalStep);

        host.crash();
        host.serve({}, environment);
        const std::string again = host.tellAs(command, request);
        EXPECT_THAT(again, AnyOf(HasSubstr(R"("dispatched")"), HasSubstr(R"("uncertain")"))) << step;
        if (again.contains("dispatched")) {
            goOn(host);
            continue;
        }
        EXPECT_THAT(host.tell(R"("op":"session.stop")"), HasSubstr(R"("ok":true)"));
        EXPECT_THAT(host.statusUntil(R"("session_state":"ended")"), HasSubstr(R"("ended_by":"stop_requested")")) << step;
        EXPECT_THAT(host.history(), Not(HasSubstr("Hello 2"))) << step;
    }
    EXPECT_GT(step, 4) << "it was killed before the command was stored, flushed, sent and settled";
}

TEST(Messages, ArriveOnceWhereverTheDaemonIsKilled)
{
    killAtEachStep(
        message,
        [](RunningHost& host) {
            ASSERT_THAT(host.startAcp(greeter()), HasSubstr(R"("ok":true)"));
            host.statusUntil(R"("idle")");
        },
        [](RunningHost& host) {
            host.activityUntil("Hello 1");
            host.statusUntil(R"("idle")");
            EXPECT_THAT(host.tell(message), HasSubstr(R"("dispatched")"));
            host.activityUntil("Hello 2");
        });
}

// The agent ends when it reads an answer that it doesn't wait for.
TEST(Messages, AnswerAnAgentOnceWhereverTheDaemonIsKilled)
{
    const std::string asker = std::string(RunningHost::acpOpening()) + R"(
        < "method":"session/prompt"
        take id id
        > {"jsonrpc":"2.0","id":7,"method":"session/request_permission","params":{"sessionId":"native","toolCall":{"toolCallId":"t1","title":"Look","kind":"execute","rawInput":{"command":"ls"}},"options":[{"optionId":"yes","name":"Yes","kind":"allow_once"},{"optionId":"no","name":"No","kind":"reject_once"}]}}
        < "optionId":"yes"
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        < "method":"session/prompt"
        > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"Hello 2"}}}})";
    killAtEachStep(
        R"("op":"session.approve","provider_request_id":"n:7")",
        [&](RunningHost& host) {
            ASSERT_THAT(host.startAcp(asker, R"(,"data":"Ask")"), HasSubstr(R"("ok":true)"));
            host.statusUntil(R"("n:7")");
        },
        [](RunningHost& host) {
            host.statusUntil(R"("idle")");
            EXPECT_THAT(host.tell(message), HasSubstr(R"("dispatched")"));
            host.activityUntil("Hello 2");
        });
}

TEST(Messages, StayHereUntilTheyAreOnDisk)
{
    testing::HeldFlushes flushes;
    RunningHost host;
    host.serve({}, flushes.environment());
    ASSERT_THAT(host.startAcp(greeter()), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("idle")");

    flushes.hold();
    LocalClient person(host.socket());
    person.send(fmt::format(R"({{"id":"1",{},"command_id":"held","target":{}}})", message, host.target));
    host.askUntil(R"("op":"stats")", R"("save_pending":true)");
    // Only what hasn't begun to leave can be taken back.
    LocalClient other(host.socket());
    other.send(fmt::format(R"({{"id":"1","op":"session.interrupt","command_id":"back","target":{}}})", host.target));
    for (int pass = 0; pass < 2; ++pass) // of the daemon's loop, which serves the others as well
        host.ask(R"("op":"stats")");
    flushes.release();
    EXPECT_THAT(person.receive()->payload, HasSubstr(R"("state":"failed")"));
    EXPECT_THAT(other.receive()->payload, HasSubstr(R"("state":"dispatched")"));

    EXPECT_THAT(host.tell(message), HasSubstr(R"("dispatched")"));
    host.activityUntil("Hello 1");
}

} // namespace
} // namespace korvo
