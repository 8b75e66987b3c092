/*
 * Feeds whole JSON lines to a translated session and checks how many sub-agents are shown, how
 * many can be followed, and when a resting one gives up its place. The fixture opens turn t1 on
 * the session's thread s1. Its helpers write the lines of sub-agent thread aN and return what the
 * session made of them as text. A test spawns a number before it uses the other helpers with it,
 * since the spawn call is what ties aN to the session.
 */
#include "host/provider/testing/TranslatedSession.h"

#include <gmock/gmock.h>

namespace korvo::host::codex {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;

// A session whose turn starts sub-agents, one call each.
class CodexThreads : public ::testing::Test {
protected:
    CodexThreads()
    {
        // The prompt has to come first: a turn/started with no pending prompt is refused with
        // `NoActiveTurn`.
        session_.prompt("c1");
        session_(R"({"method":"turn/started","params":{"threadId":"s1","turn":{"id":"t1","status":"inProgress"}}})");
    }

    std::string spawn(int number)
    {
        return session_(fmt::format(
            R"({{"method":"item/completed","params":{{"threadId":"s1","turnId":"t1","item":{{"id":"call{0}",)"
            R"("type":"collabAgentToolCall","tool":"spawnAgent","status":"completed","senderThreadId":"s1",)"
            R"("receiverThreadIds":["a{0}"],"agentsStates":{{}}}}}}}})",
            number));
    }

    std::string turn(int number, std::string_view method, std::string_view status)
    {
        return session_(fmt::format(
            R"({{"method":"{}","params":{{"threadId":"a{}","turn":{{"id":"u{}","status":"{}"}}}}}})", method, number,
            number, status));
    }

    std::string start(int number) { return turn(number, "turn/started", "inProgress"); }
    std::string end(int number) { return turn(number, "turn/completed", "completed"); }

    // Each sub-agent uses the message id "m", so only thread and turn tell their messages apart.
    std::string say(int number)
    {
        return session_(fmt::format(R"({{"method":"item/completed","params":{{"threadId":"a{0}","turnId":"u{0}",)"
                                    R"("item":{{"type":"agentMessage","id":"m","text":"I am {0}"}}}}}})",
                                    number));
    }

    std::string ask(int number)
    {
        return session_(fmt::format(R"({{"id":{0},"method":"item/commandExecution/requestApproval","params":)"
                                    R"({{"threadId":"a{0}","turnId":"u{0}","itemId":"i"}}}})",
                                    number));
    }

private:
    testing::TranslatedSession session_{State()};
};

TEST_F(CodexThreads, ShowThirtyTwoSubAgentsAndFollowFortyEight)
{
    for (int number = 1; number <= 48; ++number) {
        EXPECT_THAT(spawn(number), HasSubstr("subAgentThread")) << number;
        EXPECT_THAT(start(number), HasSubstr("subAgentTurn")) << number;
    }
    EXPECT_THAT(say(32), AllOf(HasSubstr("I am 32"), HasSubstr(R"("parent_tool_id":"call32")")));
    EXPECT_THAT(ask(32), HasSubstr(R"("kind":"approval")"));
    EXPECT_EQ(say(33), "");
    EXPECT_THAT(ask(33), HasSubstr(R"(-> {"id":33,"result":{"decision":"decline"}})"));
    // The 49th can't be followed, and the failed line comes back as the name of its error.
    EXPECT_EQ(spawn(49), "ProviderSubagentLimit");
}

TEST_F(CodexThreads, MakeRoomWhereOneHasRestedForLong)
{
    for (int number = 1; number <= 32; ++number) {
        spawn(number);
        start(number);
    }
    end(7);
    // No clock is involved: the rest of a7 is these ten lines of a8.
    for (int line = 0; line < 10; ++line)
        say(8);
    spawn(33);
    start(33);
    EXPECT_THAT(say(33), HasSubstr("I am 33"));
    // a8 still runs, so the place for a33 mustn't be taken from it.
    EXPECT_THAT(say(8), HasSubstr("I am 8"));
}

} // namespace
} // namespace korvo::host::codex
