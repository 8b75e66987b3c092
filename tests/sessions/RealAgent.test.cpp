/*
 * Runs the real agent program under the daemon and scripts only what the model answers, to check
 * that a session is shown in full, that permissions are passed on, and that broken streams,
 * crashes and limits are survived. A test lays answers into api_, sends a message through host_,
 * waits for a text in the activity and often compares the items that the app would show. Unless
 * tied to a prompt, answers are used up in order, one for each request of the agent, so a script
 * has to match the requests that its turns make.
 */
#include "core/testing/RecordEvents.h"
#include "core/testing/TestProjection.h"
#include "tests/testing/ProviderApi.h"
#include "tests/testing/RunningHost.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

// Claude Code itself in sessions of the real daemon. Only its provider is a stand-in, which it finds in the settings of
// a home made for the test. KORVO_AGENT_PROGRAMS names the folder that tools/agent-programs fills.
namespace korvo {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using testing::memberOf;
using testing::ProviderApi;
using testing::RunningHost;
using testing::TemporaryFolder;

// One word or two on what the app shows for an item, and nothing for those that tell how things stand.
std::string describe(const core::SeenItem& item)
{
    const std::string kind = item.field("kind");
    // An origin goes before the role, so the prompt given to a sub-agent reads "background: How
    // many plants?".
    if (kind == "message")
        return fmt::format("{}: {}", item.field(item.fields.contains("origin") ? "origin" : "role"), item.text);
    if (kind == "reasoning")
        return "thought: " + item.text;
    if (kind == "tool_call" || kind == "command")
        return fmt::format("{} {}", item.field("name"), item.field("tool status"));
    if (kind == "approval" || kind == "question")
        return fmt::format("{} {}", kind, item.field("outcome"));
    // For example "model_capacity" or "provider_error". When it is empty, shown() leaves the item
    // out.
    return item.field("notice");
}

// The parameter is the name of a release's folder below KORVO_AGENT_PROGRAMS. SetUp() writes the
// agent's settings, then starts the daemon and a session, so each test begins with an agent that
// has not been told anything yet.
class RealAgent : public ::testing::TestWithParam<std::string> {
protected:
    void SetUp() override
    {
        const char* const programs = std::getenv("KORVO_AGENT_PROGRAMS");
        if (!programs)
            GTEST_SKIP() << "no agent programs here";
        const auto program = std::filesystem::canonical(fmt::format("{}/{}/bin/claude", programs, GetParam()));
        std::filesystem::create_directory(home_ / ".claude");
        // The unnamed stream closes at the end of this statement, so the file is complete before
        // the agent starts. Doubled braces are how fmt writes a single one.
        std::ofstream(home_ / ".claude/settings.json")
            << fmt::format(R"({{"env":{{"ANTHROPIC_BASE_URL":"{}","{}":"made-up",)"
                           R"("CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC":"1","CLAUDE_CODE_TMPDIR":"{}"}}}})",
                           api_.address(), credential_, home_.path().string());
        serve();
        ASSERT_THAT(host_.start(fmt::format(R"("provider":"claude","executable":"{}","project":"{}")", program.string(),
                                            host_.project())),
                    HasSubstr(R"("ok":true)"));
    }

    // Also called after crash(). The same HOME is passed again, so settings are found where they
    // were.
    void serve() { host_.serve({}, {"HOME=" + home_.path().string()}); }

    // Waits for the idle state first, so the words open a turn of their own and do not queue
    // behind a running one. They go into the JSON unescaped and must hold no quotes or
    // backslashes.
    void say(std::string_view words)
    {
        host_.statusUntil(R"("session_state":"idle")");
        EXPECT_THAT(host_.tell(fmt::format(R"("op":"session.message","data":"{}")", words)),
                    HasSubstr(R"("state":"dispatched")"));
    }

    void interrupt() { EXPECT_THAT(host_.tell(R"("op":"session.interrupt")"), HasSubstr(R"("ok":true)")); }

    // Of what the agent asks: R"("op":"session.approve")".
    void decide(std::string_view members)
    {
        const std::string status = host_.statusUntil(R"("waiting_input":{)");
        // memberOf() keeps the JSON form, with the quotes of a string, so the id goes into the
        // command as it is.
        const std::string request = memberOf(memberOf(status, "waiting_input"), "id");
        EXPECT_THAT(host_.tell(fmt::format(R"({},"provider_request_id":{})", members, request)),
                    HasSubstr(R"("state":"dispatched")"));
    }

    // All that the app shows, as its library makes it of the session's events.
    std::vector<std::string> shown()
    {
        host_.statusUntil(R"("session_state":"idle")");
        core::TestProjection app;
        std::string after = "0";
        // Starts as "true" so that at least one page is read. Each page then gives the cursor for
        // the next one and says whether there is more.
        for (std::string hasMore = "true"; hasMore == "true";) {
            const std::string page =
                host_.ask(fmt::format(R"("op":"session.sync","target":{},"after":{})", host_.target, after));
            const std::string batch = memberOf(page, "batch_base64");
            // Cuts off the quotes that memberOf() leaves around the text.
            const ByteVector bytes = readBase64(std::string_view(batch).substr(1, batch.size() - 2)).value();
            std::array<core::SessionEvent, core::maximumBatchEvents> room;
            const auto events = core::readEventBatch(bytes, room).value();
            // Only the first page is asked for with "0", so the projection is reset once and keeps
            // what the pages have fed it. That page must hold an event, since front() needs one.
            if (after == "0")
                app.reset(events.front().target);
            EXPECT_EQ(app.feedAll(events), KORVO_SUCCESS);
            after = memberOf(page, "cursor");
            hasMore = memberOf(page, "has_more");
        }
        std::vector<std::string> lines;
        for (const core::SeenItem& item : app.visit())
            if (std::string line = describe(item); !line.empty())
                lines.push_back(std::move(line));
        return lines;
    }

    // Members are destroyed from last to first, so the daemon goes before the provider its agent
    // talks to and the home it lives in.
    const TemporaryFolder home_;
    // Names the setting that carries the made-up key. SetUp() reads it, so the constructor of a
    // derived fixture can still change it.
    std::string credential_ = "ANTHROPIC_API_KEY";
    ProviderApi api_;
    RunningHost host_;
};

TEST_P(RealAgent, IsHeardWhateverHappens)
{
    std::ofstream(host_.project() + "/notes.txt") << "Water the plants\n";
    // An answer with a tool call needs another after it: the agent runs Read, sends back the
    // result and gets the next answer.
    api_.answer({ProviderApi::thinks("Where are the notes?"), ProviderApi::says("I read them."),
                 ProviderApi::uses("Read", fmt::format(R"({{"file_path":"{}/notes.txt"}})", host_.project()))});
    api_.answer({ProviderApi::says("Plants are thirsty.")});
    say("What is to do?");
    host_.activityUntil("Plants are thirsty.");

    // The sub-agent runs in the foreground, so it asks the provider before its parent asks again,
    // and three answers in this order suit the three requests.
    api_.answer({ProviderApi::uses("Task", R"({"description":"Count them","prompt":"How many plants?",)"
                                           R"("subagent_type":"general-purpose","run_in_background":false})")});
    api_.answer({ProviderApi::says("Seven plants.")}); // of the sub-agent
    api_.answer({ProviderApi::says("There are seven.")});
    say("How many?");
    host_.activityUntil("There are seven.");

    // After the overload, as after the broken stream further down, the agent asks again by itself.
    // No new message is sent, and the next answer lands in the same turn.
    api_.overload();
    api_.answer({ProviderApi::says("There was a crowd.")});
    say("Is anybody there?");
    host_.activityUntil("There was a crowd.");

    api_.beginAnswer("Half an answer");
    say("Tell me more");
    host_.activityUntil("Half an answer");
    api_.breakOff();
    api_.answer({ProviderApi::says("A whole answer.")});
    host_.activityUntil("A whole answer.");

    api_.beginAnswer("On and on");
    say("Tell me everything");
    host_.activityUntil("On and on");
    interrupt();
    host_.activityUntil("[Request interrupted by user]");
    EXPECT_THAT(shown(),
                ElementsAre("user: What is to do?", "thought: Where are the notes?", "assistant: I read them.",
                            "Read completed", "assistant: Plants are thirsty.", //
                            "user: How many?", "Task completed", "task_notification completed",
                            "background: How many plants?", "assistant: There are seven.", //
                            "user: Is anybody there?", "model_capacity", "assistant: There was a crowd.",
                            "user: Tell me more", "assistant: Half an answer", "provider_error",
                            "assistant: A whole answer.", //
                            "user: Tell me everything", "assistant: On and on",
                            "background: [Request interrupted by user]"));
    // Checks both ways: the newer release must bring this notice, and the other one must not.
    EXPECT_EQ(host_.history().contains("It runs unqualified."), GetParam() == "newer");
}

TEST_P(RealAgent, AsksBeforeItActs)
{
    api_.answer({ProviderApi::uses("AskUserQuestion", R"({"questions":[{"question":"Which colour?","header":"Colour",)"
                                                      R"("multiSelect":false,"options":[{"label":"Red",)"
                                                      R"("description":"Like fire"},{"label":"Blue",)"
                                                      R"("description":"Like the sea"}]}]})")});
    api_.answer({ProviderApi::says("Blue it is.")});
    say("Paint it");
    decide(R"("op":"session.answer","data":"Blue")");
    host_.activityUntil("Blue it is.");
    // The agent's request is JSON, so the quotes around the answer arrive escaped.
    EXPECT_THAT(api_.lastQuestion(), HasSubstr(R"(=\"Blue\")"));

    const std::string made = host_.project() + "/made";
    const std::string input = fmt::format(R"({{"command":"touch {}","description":"Make it"}})", made);
    api_.answer({ProviderApi::uses("Bash", input)});
    api_.answer({ProviderApi::says("I made it.")});
    say("Make it");
    // The file is looked for while the approval is still open, which shows that the command did
    // not run ahead of the decision.
    host_.statusUntil(R"("waiting_input")");
    EXPECT_FALSE(std::filesystem::exists(made));
    decide(R"("op":"session.approve")");
    host_.activityUntil("I made it.");
    EXPECT_TRUE(std::filesystem::exists(made));

    // The same command asks again, so one approval does not cover the next call. Interrupted while
    // it asks, it ends as "Bash failed" and "approval withdrawn".
    api_.answer({ProviderApi::uses("Bash", input)});
    say("Once more");
    host_.statusUntil(R"("waiting_input")");
    interrupt();
    EXPECT_THAT(shown(),
                ElementsAre("user: Paint it", "AskUserQuestion completed", "question answered",
                            "assistant: Blue it is.", //
                            "user: Make it", "Bash completed", "approval approved", "assistant: I made it.",
                            "user: Once more", "Bash failed", "approval withdrawn",
                            "background: [Request interrupted by user for tool use]"));
}

TEST_P(RealAgent, SurvivesWhateverItsStreamLacksOrBrings)
{
    // The tool's input breaks off inside a key, so it is not complete JSON. This call is ended by
    // an interrupt, and the one after it by a broken stream.
    api_.beginAnswer({ProviderApi::says("I look."), ProviderApi::uses("Bash", R"({"comm)")});
    say("Look");
    host_.activityUntil(R"("Bash")");
    interrupt();

    api_.beginAnswer({ProviderApi::says("I write."), ProviderApi::uses("Write", R"({"file)")});
    say("Write it down");
    host_.activityUntil(R"("Write")");
    api_.breakOff();
    api_.answer({ProviderApi::says("Another model:"),
                 ProviderApi::has(R"({"type":"fallback","from":{"model":"a"},"to":{"model":"b"}})"),
                 ProviderApi::says("I take over.")});
    host_.activityUntil("I take over.");

    // The escape is half of a surrogate pair, which UTF-8 cannot express. The file's name gets the
    // replacement character U+FFFD in its place, as checked below.
    const std::string half = fmt::format(R"({{"command":"touch {}/half\ud83d"}})", host_.project());
    api_.answer({ProviderApi::uses("Bash", half)});
    api_.answer({ProviderApi::says("Half an emoji.")});
    say("Smile");
    decide(R"("op":"session.approve")");
    host_.activityUntil("Half an emoji.");
    EXPECT_TRUE(std::filesystem::exists(host_.project() + "/half\ufffd"));

    const std::string notes = host_.project() + "/notes.txt";
    std::ofstream(notes) << "Water the plants\n";
    const std::string plain = fmt::format(R"({{"file_path":"{}"}})", notes);
    // With 28 arrays inside the object, the input is 29 levels deep. It goes last, after 40 plain
    // calls in the same answer.
    const std::string deep = fmt::format(R"({{"file_path":"{}","deep":{}{}}})", notes, std::string(28, '['),
                                         std::string(28, ']'));
    std::vector<ProviderApi::Block> many(40, ProviderApi::uses("Read", plain));
    many.push_back(ProviderApi::uses("Read", deep));
    api_.answer(many);
    api_.answer({ProviderApi::says("Read them all.")});
    say("Read");
    host_.activityUntil("Read them all.");
    host_.askUntil(R"("op":"session.list")", R"("outcome":"Read them all.")");
}

TEST_P(RealAgent, AsksAlsoWhenItsTurnHasEnded)
{
    const auto touch = [this](std::string_view file) {
        return fmt::format(R"({{"command":"touch {}/{}","description":"Make it"}})", host_.project(), file);
    };
    const std::string first = touch("first"), second = touch("second");
    // Parent and helper may ask the provider at the same time, so each answer is tied to the
    // prompt of the one that asks and not to an order.
    api_.answerTo("Main job", {ProviderApi::uses("Task", R"({"description":"Help","prompt":"Side job",)"
                                                         R"("subagent_type":"general-purpose","run_in_background":true})")});
    api_.answerTo("Main job", {ProviderApi::says("It helps me.")});
    say("Main job");
    host_.activityUntil("It helps me.");
    host_.statusUntil(R"("session_state":"waiting_subagents")");
    // Given only now, so the helper cannot ask for its permission before the parent's turn has
    // ended.
    api_.answerTo("Side job", {ProviderApi::uses("Bash", first)});
    api_.answerTo("Side job", {ProviderApi::says("I helped.")});
    decide(R"("op":"session.approve")");

    api_.answerTo("Main job", {ProviderApi::says("It has helped."), ProviderApi::uses("Bash", second)}); // is woken
    api_.answerTo("Main job", {ProviderApi::says("All is done.")});
    host_.activityUntil("It has helped.");
    EXPECT_TRUE(std::filesystem::exists(host_.project() + "/first"));
    decide(R"("op":"session.approve")");
    host_.activityUntil("All is done.");
    EXPECT_TRUE(std::filesystem::exists(host_.project() + "/second"));
    host_.statusUntil(R"("session_state":"idle")");
}

TEST_P(RealAgent, HearsWhatWaitedWhileACommandRunsOn)
{
    api_.answer({ProviderApi::uses("Bash", R"({"command":"tail -f /dev/null","description":"Wait",)"
                                           R"("run_in_background":true})")});
    api_.answer({ProviderApi::says("It runs.")});
    say("Run it");
    host_.statusUntil(R"("waiting_input":{)");
    // Sent without say(), which would wait for an idle state that does not come while the approval
    // is open.
    EXPECT_THAT(host_.tell(R"("op":"session.message","data":"And now?")"), HasSubstr(R"("ok":true)"));
    decide(R"("op":"session.approve")");
    api_.answer({ProviderApi::says("Now I am here.")});
    host_.activityUntil("Now I am here.");
    EXPECT_THAT(api_.lastQuestion(), HasSubstr("And now?"));
    // The command never ends by itself, so the session does not become idle, and yet the message
    // has got through.
    host_.statusUntil(R"("session_state":"waiting_subagents")");
}

// With the account of a subscription.
class SubscribedAgent : public RealAgent {
protected:
    SubscribedAgent() { credential_ = "CLAUDE_CODE_OAUTH_TOKEN"; }
};

TEST_P(SubscribedAgent, TellsWhichLimitItHasReachedAndUntilWhen)
{
    const std::string until = "4102444800";
    // The x-should-retry header tells the agent not to try again, so one refusal is enough to end
    // the turn. Every header ends in CRLF, the last one too.
    const std::string headers =
        fmt::format("x-should-retry: false\r\nanthropic-ratelimit-unified-status: rejected\r\n"
                    "anthropic-ratelimit-unified-reset: {0}\r\n"
                    "anthropic-ratelimit-unified-representative-claim: five_hour\r\n"
                    "anthropic-ratelimit-unified-5h-status: rejected\r\nanthropic-ratelimit-unified-5h-reset: {0}\r\n"
                    "anthropic-ratelimit-unified-5h-utilization: 1.0\r\n",
                    until);
    api_.refuse(429, "rate_limit_error", "Too much", headers);
    say("Work");
    EXPECT_THAT(host_.statusUntil(R"("last_failure")"),
                HasSubstr(fmt::format(R"("last_failure":{{"reason":"usage_limit","resets_at":{}}})", until)));

    api_.refuse(400, "invalid_request_error", "Your credit balance is too low to access the API.");
    say("Work on");
    host_.statusUntil(R"("reason":"billing")");
}

// SubscribedAgent inherits the fixture but not the TEST_P cases of RealAgent, so this runs only
// its own test, once for each release.
INSTANTIATE_TEST_SUITE_P(Claude, SubscribedAgent, ::testing::Values("reviewed", "newer"),
                         [](const auto& release) { return release.param; });

TEST_P(RealAgent, GoesOnWithItsConversation)
{
    api_.beginAnswer("Hello");
    say("My name is Ada");
    host_.activityUntil("Hello");
    // The daemon is back before the stream breaks, so it can follow how the agent recovers. No
    // message is sent again: the agent has outlived the daemon and repeats its request itself.
    host_.crash();
    serve();
    api_.breakOff();
    api_.answer({ProviderApi::says("Hello Ada.")});
    host_.activityUntil("Hello Ada.");
    host_.statusUntil(R"("session_state":"idle")");
    EXPECT_THAT(host_.tell(R"("op":"session.message","data":"/clear")"), HasSubstr("InvalidPrompt"));
    EXPECT_THAT(shown(), ElementsAre("user: My name is Ada", "assistant: Hello", "provider_error",
                                     "assistant: Hello Ada."));

    EXPECT_THAT(host_.tell(R"("op":"session.stop")"), HasSubstr(R"("ok":true)"));
    host_.statusUntil(R"("state":"ended")");
    // Resuming gives a new target, and without it later commands would go to the ended session.
    // From here shown() lists only what is said after the resume, although the agent still knows
    // the earlier words.
    host_.target = memberOf(host_.tell(R"("op":"session.resume")"), "target");
    api_.answer({ProviderApi::says("You are Ada.")});
    say("Who am I?");
    EXPECT_THAT(shown(), ElementsAre("user: Who am I?", "assistant: You are Ada."));
    EXPECT_THAT(api_.lastQuestion(), HasSubstr("My name is Ada"));
}

// A further value needs a folder of that name, and may hold only letters, digits and underscores
// because it becomes part of the test's name.
INSTANTIATE_TEST_SUITE_P(Claude, RealAgent, ::testing::Values("reviewed", "newer"),
                         [](const auto& release) { return release.param; });

} // namespace
} // namespace korvo
