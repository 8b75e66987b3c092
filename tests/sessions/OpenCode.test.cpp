/*
 * Checks both directions between the daemon and the server of an agent: the HTTP requests that the
 * daemon makes for what a person does, and the items that it shows for the events that the server
 * tells. start begins a session, say opens a turn, and event with its helpers fills it. say awaits
 * the prompt before it tells the events that follow from it. A turn must be closed by endTurn
 * before shown is called, which waits for the session to be idle.
 */
#include "tests/testing/OpenCodeServer.h"
#include "tests/testing/RunningHost.h"
#include "tests/testing/ShownItems.h"

#include <gmock/gmock.h>

namespace korvo {
namespace {

using ::testing::AnyOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using testing::memberOf;

// Sessions of the real daemon with a stand-in of OpenCode, whose server says what the test says.
class OpenCode : public ::testing::Test {
protected:
    void start()
    {
        server_.putProgram(program());
        EXPECT_THAT(host_.start(fmt::format(R"("provider":"opencode","executable":"{}","project":"{}")", program(),
                                            host_.project())),
                    HasSubstr(R"("ok":true)"));
        // The blank after the path matters: it tells the creation of a session from requests below
        // it, such as /session/ses_1/abort.
        EXPECT_THAT(server_.request("POST /session "), HasSubstr(R"({"permission":[{"permission":"*")"));
    }

    std::string program() const { return host_.project() + "/opencode"; }

    // A message begins a turn, and a message of the assistant answers it.
    void say(std::string_view words, std::string_view answer)
    {
        EXPECT_THAT(host_.tell(fmt::format(R"("op":"session.message","data":"{}")", words)),
                    HasSubstr(R"("state":"dispatched")"));
        // Waits until the prompt is at the server, so that the events can't come before it. The
        // later parts must name `answer` as their message.
        EXPECT_THAT(server_.request("/prompt_async"), HasSubstr(fmt::format(R"("text":"{}")", words)));
        event("session.status", R"("status":{"type":"busy"})");
        event("message.updated",
              fmt::format(R"("info":{{"id":"{}","role":"assistant","sessionID":"ses_1"}})", answer));
    }

    void event(std::string_view type, std::string_view properties)
    {
        // Without properties, as in endTurn, the comma is left out too, or the JSON would end in
        // `,}`.
        server_.tell(fmt::format(R"("type":"{}","properties":{{"sessionID":"ses_1"{}{}}})", type,
                                 properties.empty() ? "" : ",", properties));
    }

    void part(std::string_view message, std::string_view id, std::string_view members)
    {
        event("message.part.updated", fmt::format(R"("part":{{"id":"{}","messageID":"{}","sessionID":"ses_1",{}}})", id,
                                                  message, members));
    }

    void text(std::string_view message, std::string_view words)
    {
        part(message, "text-of-" + std::string(message), fmt::format(R"("type":"text","text":"{}")", words));
    }

    // Of what the agent asks.
    void decide(std::string_view members)
    {
        // Waits for an open request and takes its id from the status, as JSON with its quotes, so
        // the tests needn't know how the host names it.
        const std::string status = host_.statusUntil(R"("waiting_input":{)");
        const std::string request = memberOf(memberOf(status, "waiting_input"), "id");
        EXPECT_THAT(host_.tell(fmt::format(R"({},"provider_request_id":{})", members, request)),
                    HasSubstr(R"("state":"dispatched")"));
    }

    void endTurn() { event("session.idle", ""); }

    std::vector<std::string> shown()
    {
        host_.statusUntil(R"("session_state":"idle")");
        return testing::shownItems(host_);
    }

    // Declared first and so destroyed last: the server is there until the host is gone.
    testing::OpenCodeServer server_;
    testing::RunningHost host_;
};

TEST_F(OpenCode, TalksAndAsksBeforeItActs)
{
    host_.serve();
    start();
    say("Make a file", "m1");
    part("m1", "p1", R"("type":"text","text":"")");
    for (const std::string_view delta : {"I make", " it."})
        event("message.part.delta",
              fmt::format(R"("messageID":"m1","partID":"p1","field":"text","delta":"{}")", delta));
    part("m1", "p1", R"("type":"text","text":"I make it.")");
    part("m1", "p2", R"("type":"tool","tool":"bash","callID":"c1","state":{"status":"running","input":{}})");
    event("permission.asked", R"("id":"per_1","permission":"bash","patterns":["touch made"],"metadata":{},"always":[],)"
                              R"("tool":{"messageID":"m1","callID":"c1"})");
    decide(R"("op":"session.approve")");
    EXPECT_THAT(server_.request("POST /permission/per_1/reply"), HasSubstr(R"({"reply":"once"})"));
    event("permission.replied", R"("requestID":"per_1","reply":"once")");
    part("m1", "p2", R"("type":"tool","tool":"bash","callID":"c1","state":{"status":"completed","input":{}})");
    endTurn();
    host_.statusUntil(R"("session_state":"idle")");

    EXPECT_THAT(host_.tell(R"("op":"session.permission","mode":"plan")"), HasSubstr(R"("state":"dispatched")"));
    EXPECT_THAT(server_.request("PATCH /session/ses_1"), HasSubstr(R"(".opencode/plans/*.md")"));

    say("Tell me everything", "m2");
    text("m2", "On and on");
    host_.activityUntil("On and on");
    EXPECT_THAT(host_.tell(R"("op":"session.interrupt")"), HasSubstr(R"("ok":true)"));
    server_.request("POST /session/ses_1/abort");
    // What the server tells of the abort isn't shown as an item of its own.
    event("session.error", R"("error":{"name":"MessageAbortedError","data":{}})");
    endTurn();

    // Items keep the place where they began: bash was running before the permission was asked, so
    // its completion stands ahead of the approval.
    EXPECT_THAT(shown(), ElementsAre("user: Make a file", "assistant: I make it.", "bash completed", "approval approved",
                                     "user: Tell me everything", "assistant: On and on"));
}

TEST_F(OpenCode, AsksQuestionsAndHasSubAgents)
{
    host_.serve();
    start();
    say("Paint it", "m1");
    event("question.asked", R"("id":"que_1","questions":[{"question":"Which colour?","header":"Colour","options":)"
                            R"([{"label":"red","description":""},{"label":"blue","description":""}]}])");
    decide(R"("op":"session.answer","data":"blue")");
    EXPECT_THAT(server_.request("POST /question/que_1/reply"), HasSubstr(R"({"answers":[["blue"]]})"));
    event("question.replied", R"("requestID":"que_1","answers":[["blue"]])");

    // The metadata ties ses_2 to this task, so that what happens there is shown indented below it.
    part("m1", "p1", R"("type":"tool","tool":"task","callID":"c1","state":{"status":"running","input":{},)"
                     R"("metadata":{"sessionId":"ses_2"}})");
    // Unlike event it puts the comma in any case, so session.idle below needs some property, here
    // `x`.
    const auto ofHelper = [&](std::string_view type, std::string_view more) {
        server_.tell(fmt::format(R"("type":"{}","properties":{{"sessionID":"ses_2",{}}})", type, more));
    };
    ofHelper("message.updated", R"("info":{"id":"n1","role":"assistant","sessionID":"ses_2"})");
    ofHelper("message.part.updated",
             R"("part":{"id":"q1","messageID":"n1","sessionID":"ses_2","type":"text","text":"I paint."})");
    ofHelper("permission.asked", R"("id":"per_1","permission":"edit","patterns":["wall"],"metadata":{},"always":[])");
    // Goes to the session of the person, though it's the helper's ses_2 that asked.
    decide(R"("op":"session.deny")");
    EXPECT_THAT(server_.request("POST /permission/per_1/reply"), HasSubstr(R"({"reply":"reject")"));
    ofHelper("permission.replied", R"("requestID":"per_1","reply":"reject")");
    ofHelper("session.idle", R"("x":0)");
    part("m1", "p1", R"("type":"tool","tool":"task","callID":"c1","state":{"status":"completed","input":{}})");
    endTurn();
    EXPECT_THAT(shown(), ElementsAre("user: Paint it", "question answered", "task completed", "  assistant: I paint.",
                                     "  approval denied"));
}

TEST_F(OpenCode, MayTellOfALargePicture)
{
    host_.serve();
    start();
    say("Look at it", "m1");
    // Two million characters in a single event. They aren't shown, but the events after them must
    // still be read.
    part("m1", "p1",
         fmt::format(R"("type":"tool","tool":"read","callID":"c1","state":{{"status":"completed","input":{{}},)"
                     R"("attachments":[{{"url":"{}"}}]}})",
                     std::string(2'000'000, 'x')));
    text("m1", "A cat.");
    endTurn();
    EXPECT_THAT(shown(), ElementsAre("user: Look at it", "read completed", "assistant: A cat."));
}

TEST_F(OpenCode, GoesOnWhileNoDaemonRuns)
{
    host_.serve();
    start();
    say("Think", "m1");
    // The events below are told while no daemon runs, and the next one has to catch up with them.
    host_.crash();
    text("m1", "Thought while nobody listened.");
    endTurn();
    host_.serve();
    EXPECT_THAT(shown(), ElementsAre("user: Think", "assistant: Thought while nobody listened."));

    host_.tell(R"("op":"session.stop")");
    host_.statusUntil(R"("session_state":"ended")");
    // The target is read anew from the reply, but the session goes on with the server's ses_1,
    // changed by PATCH instead of made again.
    host_.target = memberOf(host_.tell(R"("op":"session.resume")"), "target");
    server_.request("PATCH /session/ses_1");
    say("Go on", "m2");
    text("m2", "I go on.");
    endTurn();
    host_.activityUntil("I go on.");
}

TEST_F(OpenCode, EndsOnlyItsOwnSessionWhenItsServerFails)
{
    host_.serve();
    // A lost connection, an event with broken JSON, and one that is JSON but has a number for its
    // type.
    const std::vector<std::function<void()>> failures{
        [&] { server_.hangUp(); },
        [&] { server_.tellRaw("data: {\n\n"); },
        [&] { server_.tell(R"("type":7)"); },
    };
    // Each round starts in the same daemon, so a failure that took more than its session along
    // would show in the next.
    for (const auto& fail : failures) {
        start();
        host_.statusUntil(R"("session_state":"idle")");
        fail();
        EXPECT_THAT(host_.statusUntil(R"("session_state":"ended")"),
                    AnyOf(HasSubstr(R"("ended_by":"provider_)"), HasSubstr(R"("ended_by":"exit_error")")));
    }
    start();
    // Set before the message, so that its request gets this answer. A refused request fails the
    // turn and shows the server's words, but the session stays running, unlike with the failures
    // above.
    server_.answerNext("HTTP/1.1 500 Oops\r\nContent-Length: 4\r\n\r\nOops");
    host_.statusUntil(R"("session_state":"idle")");
    host_.tell(R"("op":"session.message","data":"Hi")");
    host_.activityUntil(R"("text":"Oops")");
    EXPECT_THAT(host_.statusUntil(R"("idle_outcome":"failed")"), HasSubstr(R"("state":"running")"));
}

} // namespace
} // namespace korvo
