/*
 * Holds a practice session in the middle of a turn and checks what becomes of messages sent to it
 * meanwhile: which are accepted, refused or taken back, and that the rest reach the agent in
 * order. The fixture returns only when a request is waiting, so each test begins with the turn
 * held open. Commands are raw JSON members, and replies are checked by looking for substrings.
 */
#include "tests/testing/RunningHost.h"

#include <gmock/gmock.h>
#include <regex>

// What a person says while an agent is at work waits for the end of its turn.
namespace korvo {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using testing::RunningHost;

class Practice : public ::testing::Test {
protected:
    Practice()
    {
        host.serve();
        EXPECT_THAT(host.start(R"("practice":true,"provider":"claude","data":"Hello")"), HasSubstr(R"("ok":true)"));
        host.statusUntil(R"("practice-request-3")");
    }

    std::string say(std::string_view command, std::string_view text)
    {
        return host.tellAs(command, fmt::format(R"("op":"session.message","data":"{}")", text));
    }

    void expectReceipt(std::string_view command, std::string_view state)
    {
        EXPECT_THAT(host.ask(fmt::format(R"("op":"command.receipt","command_id":"{}")", command)),
                    HasSubstr(fmt::format(R"("state":"{}")", state)));
    }

    // The commands under which what waits goes to the agent later.
    std::vector<std::string> waiting() { return find(R"re("command":"(queued-\w+)")re", host.statusUntil(R"("ok":true)")); }

    // Sees only texts of the form "The first thing", so the messages sent here keep to it. A text
    // delivered twice would be listed twice.
    std::vector<std::string> heard() { return find(R"((The \w+ thing))", host.history()); }

    // What stands in the brackets of each match.
    static std::vector<std::string> find(const char* pattern, const std::string& text)
    {
        const std::regex wanted(pattern);
        std::vector<std::string> found;
        for (std::sregex_iterator match(text.begin(), text.end(), wanted), end; match != end; ++match)
            found.push_back(match->str(1));
        return found;
    }

    RunningHost host;
};

TEST_F(Practice, HearsWhatWaitedOnceAndInOrder)
{
    for (const std::string_view word : {"first", "second", "third"})
        EXPECT_THAT(say(word, fmt::format("The {} thing", word)), HasSubstr(R"("state":"dispatched")"));
    // The command is new but its text is not, and the text makes it a duplicate. The refusal takes
    // up no place, as a fourth message still fits.
    EXPECT_THAT(say("again", "The first thing"), HasSubstr(R"("error":"QueuedTaskDuplicate","not_dispatched":true)"));
    EXPECT_THAT(say("fourth", "The fourth thing"), HasSubstr(R"("state":"dispatched")"));
    // Four messages wait by now, which is the limit. The refused command leaves no receipt.
    EXPECT_THAT(say("fifth", "The fifth thing"), HasSubstr(R"("error":"QueueFull","not_dispatched":true)"));
    expectReceipt("fifth", "not_found");

    const auto commands = waiting();
    // Stops here on another count, since commands[1] to commands[3] are read below.
    ASSERT_EQ(commands.size(), 4u);
    for (const std::string& command : commands)
        expectReceipt(command, "pending");
    constexpr std::string_view takeBack = R"("op":"session.unqueue","queued":"second")";
    EXPECT_THAT(host.tell(takeBack), HasSubstr(R"("state":"dispatched")"));
    EXPECT_THAT(host.tell(takeBack), HasSubstr(R"("error":"QueuedTaskNotFound","not_dispatched":true)"));
    // The list is in the order of sending, so index 1 belongs to what "second" said.
    expectReceipt(commands[1], "failed");

    EXPECT_THAT(host.tell(R"("op":"session.approve","provider_request_id":"practice-request-3")"),
                HasSubstr(R"("state":"dispatched")"));
    host.statusUntil(R"("practice-request-8")");
    EXPECT_THAT(heard(), IsEmpty()) << "its turn goes on";
    EXPECT_THAT(host.tell(R"("op":"session.answer","provider_request_id":"practice-request-8","data":"Voice")"),
                HasSubstr(R"("state":"dispatched")"));
    // The last message is awaited before the idle state, or the history could be read before all
    // are delivered.
    host.activityUntil("The fourth thing");
    host.statusUntil(R"("session_state":"idle")");
    EXPECT_THAT(heard(), ElementsAre("The first thing", "The third thing", "The fourth thing"));
    EXPECT_THAT(waiting(), IsEmpty());
    for (const std::size_t sent : {0, 2, 3})
        expectReceipt(commands[sent], "dispatched");
}

TEST_F(Practice, IsInterruptedWithoutFault)
{
    // The request that the fixture waited for is still open here, and the interrupt must clear it
    // from the attention list.
    EXPECT_THAT(host.tell(R"("op":"session.interrupt")"), HasSubstr(R"("state":"dispatched")"));
    host.statusUntil(R"("idle_outcome":"interrupted")");
    EXPECT_THAT(host.ask(R"("op":"attention.list")"), HasSubstr(R"("attention":[])"));
}

} // namespace
} // namespace korvo
