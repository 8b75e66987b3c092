/*
 * Takes sessions through LiveSessions with a scripted agent: the script becomes an executable, its
 * rows are committed, a guardian starts it, and the event loop is passed by hand until the awaited
 * state shows. Processes and sockets are real, but time is a settable clock, so deadlines are
 * reached by moving it instead of waiting. What is checked is mostly what ended up in the store:
 * states, receipts, history and the record of the end. The last test needs no process and writes
 * into a socket pair.
 */
#include "host/live/LiveSessions.h"

#include "base/testing/SettableClock.h"
#include "base/testing/StandInAgent.h"
#include "host/live/InputDelivery.h"
#include "host/live/OwnLines.h"
#include "host/live/SessionControl.h"
#include "host/live/output/ProtocolFailure.h"
#include "host/live/testing/LiveTest.h"
#include "host/process/testing/Agent.h"
#include "host/process/testing/GuardedHost.h"
#include "host/provider/RequestIds.h"
#include "host/provider/programs/Greetings.h"
#include "host/request/CommandDetails.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/session/SessionTransitions.h"
#include "host/store/Meta.h"
#include "host/store/Schema.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/socket.h>

// Real agent programs under real guardians, from their start to the end of their session.
namespace korvo::host {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

// Guardians are this test program, run again.
__attribute__((constructor)) void actAsTold(int count, char** values, char**)
{
    // This runs before main, so a copy started as a guardian takes up its part before any test
    // begins. glibc hands the program's arguments to constructors, which is where count and values
    // come from.
    korvo::testing::actAsToldBy(count, values);
}

// Here "<" stands before what the agent waits to read and ">" before what it says. The request_id
// must be that of the initialize request which start() queues, or the handshake has no answer.
constexpr std::string_view claudeGreeting = R"(< "subtype":"initialize"
> {"type":"control_response","response":{"subtype":"success","request_id":"korvo-initialize-v1","response":{}}}
)";

// There before all that reads it.
struct TestTime {
    // A base class and not a member of the fixture: bases are constructed in the order in which
    // they are listed, so the clock exists when LiveTest's constructor is given it.
    korvo::testing::SettableClock clock;
};

// The store, the loop, the services and the sessions come from LiveTest. Sessions advance while
// the loop is passed, so between two passes a test can change a session without a step coming in
// between.
class LiveSessionsTest : protected TestTime, public testing::LiveTest {
protected:
    LiveSessionsTest() : LiveTest(clock)
    {
        createSearchTable(*store);
        // Without this countSessions() returns at once and the figures stay at zero.
        services.figures = &figures;
    }
    // Sessions must be gone before the members are destroyed, since freeing one still counts into
    // figures. A failed test can leave agents running, so they are killed here and the loop is
    // passed until their places are free.
    ~LiveSessionsTest() override
    {
        for (LiveSession* const session : sessions.all())
            (void)controlSessionProcess(*session, ProcessControl::Kill).has_value(); // it may be ending
        until([&] { return sessions.all().empty(); });
    }

    // Does what the host does for a new session, in the same order: commit the rows, spawn the
    // process, fill the LiveSession, add it. It returns before the session's first step, and the
    // process may still be starting.
    core::SessionTarget start(std::string_view script, AgentKind kind = AgentKind::Claude, Opening opening = {},
                              std::string_view prompt = "")
    {
        // Numbers begin with 1 in each test, as gtest makes a new fixture for each. The first
        // session is thus target(1), its program "agent1" and its command "start1", names that
        // tests spell out themselves.
        const core::SessionTarget session = target(++started);
        const std::string id = session.session.text();
        const std::string program = folder / ("agent" + std::to_string(started)).c_str();
        if (script.starts_with("#!"))
            writeProgram(program, script);
        else
            korvo::testing::putStandInAgent(program, script);

        const std::string command = fmt::format("start{}", started);
        // One transaction for all rows, committed before the process exists: the steps that follow
        // find the session, its checkpoint and its command together.
        inTransaction([&]() -> Outcome {
            TRY(store->execute("INSERT INTO sessions(id,incarnation,provider,project,executable,state) "
                               "VALUES(?,?,?,'/home/me/project',?,'starting')",
                               id, session.incarnation.text(), nameOf(kind), program));
            // This row says finished although no turn has run. That is why finishedTurns() also
            // asks for a turn_id.
            TRY(store->execute("INSERT INTO provider_sessions(session,phase) VALUES(?,'finished')", id));
            TRY(store->execute("INSERT INTO runtime_checkpoints(session,incarnation) VALUES(?,?)", id,
                               session.incarnation.text()));
            TRY(insertCommand(*store, this->command(command, session)));
            return applySessionEvent(*store, session, {.cause = SessionCause::IncarnationStarted}, now);
        }).value();

        auto live = std::make_unique<LiveSession>();
        // The place has to be chosen before the spawn, which is given the same number, and it
        // stays free until add() takes it.
        live->errorPlace = *sessions.freePlace();
        Spawned spawned =
            guarded.start(session.incarnation, Connection::stream, {program}, -1, live->errorPlace).value();
        live->slot = {.target = session, .provider = *valueNamed<ProviderKind>(nameOf(kind)), .agent = AgentState()};
        live->runtime = {.kind = kind, .project = "/home/me/project"};
        if (kind == AgentKind::Acp)
            live->runtime.translation = AcpState();
        // Stands for the conversation to be resumed; the script of an agent that loads it looks
        // for this very id.
        if (opening.resumes)
            live->runtime.conversation = "native";
        live->opening = std::move(opening);
        live->startCommand = command;
        live->firstPrompt = prompt;
        // The session takes over both descriptors. The status is what watchStart() waits on when
        // the spawn has no gate.
        live->guardian = spawned.process;
        live->connection = std::move(spawned.connection);
        live->startStatus = std::move(spawned.status);
        // The greeting is queued before add(), so the first step finds it. It carries the store's
        // current durability mark, that of the rows just committed.
        addOwnLine(*live, kind == AgentKind::Acp ? std::string(acpInitializeRequest())
                                                 : claudeInitializeRequest(initializeId).value(),
                   database.durability().current());
        sessions.add(std::move(live));
        return session;
    }

    // The stream is a temporary and closes at the end of its statement. Linux refuses to execute a
    // file that is still open for writing, so it must be closed before the spawn.
    static void writeProgram(const std::string& path, std::string_view text)
    {
        std::ofstream(path) << text;
        std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    }

    // Two times run here: the limit is 20 real seconds, while the sessions' clock moves one
    // millisecond a pass, so a retry after 250 ms takes about 250 passes. isDone is called before
    // each pass and again at the end, which matters when it has side effects. A failed ASSERT
    // leaves this function, not the test that called it.
    void until(const std::function<bool()>& isDone)
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!isDone() && std::chrono::steady_clock::now() < end) {
            loop->pass(milliseconds(5)).value();
            clock.advance(1);
        }
        ASSERT_TRUE(isDone()) << rows("SELECT id,state FROM sessions") << "\n" << rows("SELECT id,state FROM commands");
    }
    void untilEnded(const core::SessionTarget& session)
    {
        // find() gives nullptr once free() has taken the run out of the map; the row then has to
        // agree.
        until([&] { return !sessions.find(session); });
        EXPECT_EQ(rows("SELECT state FROM sessions WHERE id=?", session.session.text()), "ended");
    }

    // A process id can be given to another process after the first has gone. So a living process
    // under the same number is fine as long as its identity differs.
    static void expectGone(const std::vector<ProcessSnapshot>& processes)
    {
        for (const ProcessSnapshot& process : processes) {
            const auto left = korvo_host_process_snapshot(process.identity.id);
            EXPECT_TRUE(!left || left->hasEnded() || left->identity != process.identity);
        }
    }

    // What clients read of the session.
    std::string history(const core::SessionTarget& session)
    {
        return rows("SELECT data FROM provider_records WHERE session=? ORDER BY rowid", session.session.text());
    }
    int finishedTurns()
    {
        // Counts over all sessions, so tests with several agents compare it with the number of
        // those that should finish.
        return std::stoi(rows("SELECT COUNT(*) FROM provider_sessions WHERE turn_id<>'' AND phase='finished'"));
    }

    // How many "word N." follow each other in it; −1 when one is missing, double or out of order.
    static int wordsIn(std::string_view history)
    {
        // The full stop keeps "word 1." apart from "word 10.". With words 1, 2 and 4, the third
        // match is compared with "word 3." and gives -1. Missing words at the end merely make the
        // count smaller, so callers compare it with the number they expect.
        int words = 0;
        for (std::size_t at = history.find("\"word "); at != history.npos; at = history.find("\"word ", at + 1), ++words)
            if (!history.substr(at).starts_with(fmt::format("\"word {}.", words + 1)))
                return -1;
        return words;
    }
    std::string receipt(std::string_view command)
    {
        // State and reason are joined by a blank that stays when no reason is stored: a good start
        // reads "dispatched ", with the blank at its end.
        return rows("SELECT state FROM commands WHERE id=?", command) + " " +
               readMetaText(*store, launchFailureKey(command)).value().value_or("");
    }
    std::string end(const core::SessionTarget& session)
    {
        // What stands before the first semicolon is cut off. Without a record the default ";none"
        // becomes "none".
        const std::string record =
            readMetaText(*store, "session-end/v1/" + session.session.text()).value().value_or(";none");
        return record.substr(record.find(';') + 1);
    }

    korvo::testing::GuardedHost guarded{folder.path()};
    // Outlives the sessions, because the destructor's body ends them before members are destroyed.
    ServiceFigures figures;
    Byte started = 0;
};

TEST_F(LiveSessionsTest, FollowsAnAgentFromItsStartToItsEnd)
{
    const auto session = start(std::string(claudeGreeting) + R"(> {"type":"system","subtype":"init","session_id":"s1"}
repeat 20
> {"type":"system","subtype":"news${count}","session_id":"s1"}
end
)");
    until([&] { return receipt("start1") == "dispatched "; });
    EXPECT_EQ(rows("SELECT state FROM sessions"), "running");
    EXPECT_EQ(figures.sessions.running, 1u);
    ASSERT_TRUE(sessions.find(session));
    // The id comes from the agent's init line, so this also shows that its output is read and
    // translated.
    until([&] { return sessions.find(session)->runtime.conversation == "s1"; });

    // Its input ends, and it goes.
    ::shutdown(sessions.find(session)->connection.get(), SHUT_WR);
    // The shutdown acts on the socket itself, not on our descriptor, so the agent reads end of
    // file even though the guardian holds the same socket. The other direction stays open for its
    // last words.
    untilEnded(session);
    EXPECT_EQ(end(session), "exited;0;0;");
    EXPECT_EQ(figures.sessions.live(), 0u);
    EXPECT_TRUE(std::filesystem::is_empty(folder / "processes"));
    EXPECT_THAT(history(session), HasSubstr("exited"));
}

TEST_F(LiveSessionsTest, OpensTheConversationOfAnAcpAgent)
{
    constexpr std::string_view greeting = R"(< "method":"initialize"
> {"jsonrpc":"2.0","id":"korvo-initialize-v1","result":{"protocolVersion":1,"agentCapabilities":{"loadSession":${LOADS}}}}
)";
    // The placeholder "${LOADS}" is 8 characters long, hence the 8. Replacing it by hand leaves
    // the braces of the JSON alone, which a format string would need doubled.
    const auto answer = [&](std::string_view loads, std::string_view rest) {
        std::string script(greeting);
        script.replace(script.find("${LOADS}"), 8, loads);
        return script + std::string(rest);
    };
    start(answer("false", R"(< "method":"session/new"
> {"jsonrpc":"2.0","id":"korvo-session-new-v1","result":{"sessionId":"new"}}
)"),
          AgentKind::Acp);
    // This agent can load, and the session brings a conversation, so it is asked for "native" and
    // not for a new one.
    start(answer("true", R"(< "sessionId":"native"
> {"jsonrpc":"2.0","id":"korvo-session-load-v1","result":{}}
)"),
          AgentKind::Acp, {.resumes = true});
    until([&] { return receipt("start1") == "dispatched " && receipt("start2") == "dispatched "; });
    EXPECT_EQ(sessions.find(target(1))->runtime.conversation, "new");

    // Refusals end the start, with the reason.
    const auto refuses = start(answer("true", R"(< "method":"session/new"
> {"jsonrpc":"2.0","id":"korvo-session-new-v1","error":{"code":-32000,"message":"Sign in first"}}
)"),
                               AgentKind::Acp);
    // It has a conversation to resume but says that it can't load any. The script has no further
    // answer, so the refusal must come from the host.
    const auto cannot = start(answer("false", ""), AgentKind::Acp, {.resumes = true});
    untilEnded(refuses);
    untilEnded(cannot);
    EXPECT_THAT(receipt("start3"), HasSubstr(R"("reason":"Sign in first","next":"session.start")"));
    EXPECT_THAT(receipt("start4"), HasSubstr("does not support loading a saved session"));
}

TEST_F(LiveSessionsTest, TellsWhyAnAgentEnded)
{
    struct Case {
        std::string script;
        std::string end;
        std::string told;         // in the session's history
        std::string receipt = {}; // of the start
        std::int64_t later = 0;   // milliseconds, once it runs
    };
    const std::string greeting(claudeGreeting);
    // The first case ends before the handshake, so its reason belongs in the receipt of the start.
    // The second ends after it: the start stays dispatched and the reason is found in the history
    // alone.
    const std::vector<Case> cases = {
        {"! no such model\nexit 3\n", "exit_error;0;0;", "no such model", "no such model"},
        {greeting + "! out of luck\nexit 4\n", "exit_error;0;0;", "out of luck"},
        {greeting + "> {\"type\":\"system\"\n", "provider_protocol;", "protocol_error"},
        {"> nonsense\n", "provider_protocol;", "protocol_error", "Korvo stopped this agent before it started"},
        {"<< never\n", "provider_protocol;", "protocol_error", "did not complete its startup handshake", 31'000},
    };
    for (const Case& wanted : cases) {
        const auto session = start(wanted.script);
        const std::string command = fmt::format("start{}", started);
        // The deadline must be set before the clock jumps; one set afterwards would be counted
        // from the later time and not be reached.
        if (wanted.later != 0) {
            until([&] { return sessions.find(session)->readyBy != 0; });
            clock.advance(wanted.later);
        }
        untilEnded(session);
        EXPECT_THAT(end(session), HasSubstr(wanted.end)) << wanted.script;
        EXPECT_THAT(history(session), HasSubstr(wanted.told)) << wanted.script;
        // No text given means that the start itself went well, so its receipt must say dispatched.
        EXPECT_THAT(receipt(command), HasSubstr(wanted.receipt.empty() ? "dispatched" : wanted.receipt));
    }
    EXPECT_TRUE(sessions.all().empty());
}

TEST_F(LiveSessionsTest, EndsAnAgentThatClosesItsOutputAndStays)
{
    const auto session = start(std::string(claudeGreeting) + "<< never\n");
    until([&] { return receipt("start1") == "dispatched "; });
    // As if the agent had closed its end.
    ::shutdown(sessions.find(session)->connection.get(), SHUT_RD);
    // Our reads now give end of file while the agent lives on. The session then gets a time by
    // which it ends, and the clock is moved beyond that once it is set. The session may also have
    // gone already, so find() is asked first.
    until([&] { return !sessions.find(session) || sessions.find(session)->endsBy != 0; });
    clock.advance(1'000);
    untilEnded(session);
    EXPECT_THAT(end(session), HasSubstr("provider_closed"));
    EXPECT_THAT(history(session), HasSubstr("protocol_closed"));
}

TEST_F(LiveSessionsTest, AnAgentThatCanNotRunEndsItsStart)
{
    // Must be the name that start() gives to the first program. It is removed before the loop has
    // passed.
    const std::string program = folder / "agent1";
    const auto session = start("");
    EXPECT_TRUE(std::filesystem::remove(program));
    inTransaction([&] { return insertCommand(*store, command("stop", session)); }).value();
    sessions.find(session)->controls.push_back({.command = "stop"}); // which must not keep its place
    untilEnded(session);
    EXPECT_EQ(end(session), "launch_failed;0;0;");
    EXPECT_EQ(receipt("start1"), "failed ");
    // A stop that came while the agent couldn't run must be settled too, not left behind with the
    // session.
    EXPECT_NE(receipt("stop"), "pending ");
}

// Says so many words after its first prompt, and ends its turn.
std::string countingScript(int words)
{
    // Doubled braces are fmt's way to write single ones: "${{count}}" reaches the script as
    // "${count}", which the agent replaces in each round. With words = 3 it says "word 1." to
    // "word 3." once the prompt has come.
    return std::string(claudeGreeting) + fmt::format(R"(<< "type":"user"
repeat {}
> {{"type":"assistant","session_id":"s1","uuid":"u${{count}}","message":{{"id":"m${{count}}","role":"assistant","model":"x","content":[{{"type":"text","text":"word ${{count}}."}}]}}}}
end
> {{"type":"result","subtype":"success","session_id":"s1","uuid":"end","is_error":false,"result":"done","num_turns":1}}
)",
                                                     words);
}

TEST_F(LiveSessionsTest, ABusyStoreKeepsTheAgentWaitingAndLosesNothing)
{
    constexpr int words = 600;
    const auto session = start(countingScript(words), AgentKind::Claude, {}, "Count");
    int passes = 0;
    // The store is held on passes 4, 8, 12 and so on. A step that fails there sets notBefore 250
    // ms ahead, and the next pass moves the clock by just that much, so the retry is due at once.
    until([&] {
        const bool isBusy = ++passes % 4 == 0;
        store->hold(isBusy);
        clock.advance(isBusy ? 0 : 250); // when it's tried again
        return finishedTurns() == 1;
    });
    // The last pass may have left the store held, and ending the session in the destructor needs
    // it.
    store->hold(false);
    EXPECT_EQ(receipt("start1"), "dispatched ");
    EXPECT_EQ(wordsIn(history(session)), words);
}

TEST_F(LiveSessionsTest, ClientsGoFirstButCanNotSilenceAgents)
{
    start(countingScript(3), AgentKind::Claude, {}, "Count");
    std::int64_t waitsSince = 0;
    std::int64_t longest = 0;
    // Clients claim to wait all the time, so letClientsGoFirst() holds back the output until
    // longestSilence has passed, then lets one reading through and starts again. waitsSince keeps
    // the first question's time, so longest covers the whole span since then.
    services.clientsWait = [&] {
        waitsSince = waitsSince == 0 ? loop->now() : waitsSince;
        longest = std::max(longest, loop->now() - waitsSince);
        return true;
    };
    until([&] { return finishedTurns() == 1; });
    EXPECT_GE(longest, milliseconds(50));
    // The lambda above holds references to locals of this test, while the destructor still passes
    // the loop and asks it. It has to be replaced before they go.
    services.clientsWait = [] { return false; };
}

TEST_F(LiveSessionsTest, AgentsThatSpeakAtOnceShareTransactionsAndNoFaults)
{
    // Agents that begin together are read together, several in one transaction. One that breaks
    // the protocol must neither take the others' lines with it nor lose its own earlier ones.
    constexpr int words = 200;
    std::vector<core::SessionTarget> good;
    for (int number = 0; number < 6; ++number)
        good.push_back(start(countingScript(words), AgentKind::Claude, {}, "Count"));
    // Its tenth line belongs to no conversation of its own.
    const auto bad = start(std::string(claudeGreeting) + R"(<< "type":"user"
repeat 9
> {"type":"assistant","session_id":"s1","uuid":"u${count}","message":{"id":"m${count}","role":"assistant","model":"x","content":[{"type":"text","text":"word ${count}."}]}}
end
> {"type":"user","session_id":"s1","uuid":"u10","message":{"role":"user","content":[{"type":"tool_result","tool_use_id":"nobody's","content":"x"}]}}
> {"type":"assistant","session_id":"s1","uuid":"u11","message":{"id":"m11","role":"assistant","model":"x","content":[{"type":"text","text":"word 10."}]}}
)",
                           AgentKind::Claude, {}, "Count");
    until([&] { return finishedTurns() == 6 && !sessions.find(bad); });
    for (const auto& session : good)
        EXPECT_EQ(wordsIn(history(session)), words);
    // What came before the faulty line is kept; "word 10.", which follows it, is not.
    EXPECT_EQ(wordsIn(history(bad)), 9);
    EXPECT_THAT(end(bad), HasSubstr("provider_protocol"));
}

TEST_F(LiveSessionsTest, ARefusedRequestLetsTheAgentGoOn)
{
    // The agent ends its turn after it has read an answer to r1, so a finished turn proves that
    // the refusal reached it.
    const auto session = start(std::string(claudeGreeting) + R"(<< "type":"user"
> {"type":"control_request","request_id":"r1","request":{"subtype":"fly_to_the_moon"}}
<< "request_id":"r1"
> {"type":"result","subtype":"success","session_id":"s1","uuid":"end","is_error":false,"result":"done","num_turns":1}
)",
                               AgentKind::Claude, {}, "Fly");
    until([&] { return finishedTurns() == 1; });
    EXPECT_THAT(history(session), HasSubstr("provider_request_refused"));
}

TEST_F(LiveSessionsTest, EveryRefusalIsToldOnceAndInOrder)
{
    // All 150 requests are sent before the agent reads an answer, so refusals pile up on our side.
    // The agent itself does the checking: it goes through r1 to r150 in order and would not come
    // to its result if one were missing.
    start(std::string(claudeGreeting) + R"(<< "type":"user"
repeat 150
> {"type":"control_request","request_id":"r${count}","request":{"subtype":"fly_to_the_moon"}}
end
repeat 150
< "request_id":"r${count}"
end
> {"type":"result","subtype":"success","session_id":"s1","uuid":"end","is_error":false,"result":"done","num_turns":1}
)",
          AgentKind::Claude, {}, "Fly");
    until([&] { return finishedTurns() == 1; });
}

TEST_F(LiveSessionsTest, ALineOfManyMegabytesPasses)
{
    const std::string filler(1'000'000, 'x');
    std::string line = R"(> {"type":"assistant","session_id":"s1","uuid":"u1","message":{"id":"m1","role":"assistant","model":"x","content":[{"type":"text","text":")";
    // Five parts of 1,000,000 make a line of 5,000,000 bytes and a small frame around them. The
    // frame is shorter than 1,000 bytes, so the size recorded below begins with 5000 and its last
    // three digits are left open.
    for (int part = 0; part < 5; ++part)
        line += filler;
    const auto session = start(std::string(claudeGreeting) + "<< \"type\":\"user\"\n" + line + R"("}]}}
> {"type":"result","subtype":"success","session_id":"s1","uuid":"end","is_error":false,"result":"done","num_turns":1}
)",
                               AgentKind::Claude, {}, "Talk");
    until([&] { return finishedTurns() == 1; });
    EXPECT_THAT(history(session), HasSubstr(R"("provider_record_bytes":5000)"));
    // Pieces of an unfinished line must not stay in the checkpoint once the line is complete.
    EXPECT_EQ(rows("SELECT partial FROM runtime_checkpoints"), "-");
}

TEST_F(LiveSessionsTest, TellsOfAVersionThatNobodyHasReviewed)
{
    const auto session = start(claudeGreeting);
    // The session stays at the same address until it is freed, as its place owns it by pointer.
    // The versions are set before the first pass, so they are there when the start completes.
    LiveSession& live = *sessions.find(session);
    live.slot.agent->unqualified = true;
    live.runtime.version = "9.1";
    live.runtime.reviewedVersion = "2.1";
    until([&] { return live.isVersionTold; });
    EXPECT_THAT(history(session), HasSubstr("Claude Code 9.1 is newer than the version Korvo reviewed (2.1)."));
}

TEST_F(LiveSessionsTest, KillsAnAgentThatDoesNotWantToStop)
{
    // The empty trap makes the shell ignore SIGTERM, and its sleep inherits that, so nothing short
    // of SIGKILL ends them.
    const auto session = start(R"(#!/bin/sh
trap '' TERM
read greeting
echo '{"type":"control_response","response":{"subtype":"success","request_id":"korvo-initialize-v1","response":{}}}'
while :; do sleep 1; done
)");
    until([&] { return receipt("start1") == "dispatched "; });
    LiveSession& live = *sessions.find(session);
    // The first call sets the kill two seconds ahead. The second, as if made a second later,
    // leaves that at +2 s instead of moving it to +3 s.
    ASSERT_TRUE(stopAgent(live, loop->now()));
    ASSERT_TRUE(stopAgent(live, loop->now() + seconds(1))) << "it gets no more time by that";
    EXPECT_EQ(live.killedAt, loop->now() + seconds(2));
    // The session has to be stepped for its timer to learn of the new deadline.
    sessions.wake(live);
    clock.advance(2'000);
    untilEnded(session);
    EXPECT_EQ(end(session), "stop_requested;0;0;");
    // 128 + 9: ended by SIGKILL.
    EXPECT_EQ(rows("SELECT exit_status FROM sessions"), "137");
}

TEST_F(LiveSessionsTest, StopsAndKillsAgentsThatHoldUpTheirGuardians)
{
    constexpr std::string_view opening = R"(#!/bin/sh
read greeting
echo '{"type":"control_response","response":{"subtype":"success","request_id":"korvo-initialize-v1","response":{}}}'
)";
    // The agent stops its own parent, the guardian, which then can't pass on signals or report an
    // end. Tests go on once it is seen stopped, or they would act on a healthy one.
    const auto hold = [&](std::string_view script) {
        const auto session = start(fmt::format("{}{}", opening, script));
        LiveSession& live = *sessions.find(session);
        until([&] {
            const auto guardian = korvo_host_process_snapshot(live.guardian);
            return !live.isStarting() && guardian && guardian->isStopped();
        });
        return session;
    };
    const auto once = hold("kill -STOP $PPID\nwhile :; do sleep 1; done\n");
    ASSERT_TRUE(controlSessionProcess(*sessions.find(once), ProcessControl::Stop));
    untilEnded(once);
    // 128 + 15: SIGTERM was enough, and the status still came through.
    EXPECT_EQ(rows("SELECT exit_status FROM sessions WHERE id=?", once.session.text()), "143");

    const std::vector<std::function<Outcome(LiveSession&)>> ends{
        [](LiveSession& live) { return controlSessionProcess(live, ProcessControl::Kill); },
        [&](LiveSession& live) { return stopOnProtocolFailure(services, live, ProviderFailure()); },
    };
    for (const auto& end : ends) {
        // Stops the guardian again and again, so waking it once wouldn't help.
        const auto always = hold("trap '' TERM\nwhile :; do kill -STOP $PPID; done\n");
        LiveSession& live = *sessions.find(always);
        // Noted while the guardian lives, since its descendants can't be found through it
        // afterwards. An empty list would make expectGone() pass without checking anything.
        const auto below = processesBelow(live.guardian);
        ASSERT_FALSE(below.empty());
        ASSERT_TRUE(end(live));
        sessions.wake(live);
        // One step at the present time comes before the jump, so that deadlines are counted from
        // now and lie behind us after the 5 seconds.
        loop->pass(0).value();
        clock.advance(5'000);
        untilEnded(always);
        expectGone(below);
    }
}

// Who can't be asked may well be alive.
TEST_F(LiveSessionsTest, EndsASessionOnlyOnceItsAgentIsKnownToBeGone)
{
    const auto session = start(std::string(claudeGreeting) + "<< never\n");
    until([&] { return receipt("start1") == "dispatched "; });
    const std::string lease = folder / fmt::format("processes/{}.lease", session.incarnation.text()).c_str();
    const LiveSession& live = *sessions.find(session);
    const auto below = processesBelow(live.guardian);
    ASSERT_FALSE(below.empty());
    // A lease with wider permissions isn't accepted, so the host can't learn from it whether the
    // agent still lives.
    std::filesystem::permissions(lease, std::filesystem::perms::group_read, std::filesystem::perm_options::add);
    ASSERT_EQ(::kill(live.guardian, SIGKILL), 0);
    until([&] { return live.mayHaveEnded; });
    // Each round moves the clock by the retry interval, so the session is tried anew and must
    // stay, with no exit noted.
    for (int pass = 0; pass < 5; ++pass) {
        clock.advance(250);
        loop->pass(0).value();
        ASSERT_EQ(sessions.find(session), &live);
        EXPECT_FALSE(live.exit);
    }
    std::filesystem::permissions(lease, std::filesystem::perms::group_read, std::filesystem::perm_options::remove);
    untilEnded(session);
    expectGone(below);
}

TEST_F(LiveSessionsTest, EndsASessionWhoseGuardianWasKilled)
{
    const auto session = start(std::string(claudeGreeting) + "<< never\n");
    until([&] { return receipt("start1") == "dispatched "; });
    // Copied, because the session that holds it is freed before the test is over.
    const pid_t guardian = sessions.find(session)->guardian;
    const auto below = processesBelow(guardian);
    ASSERT_FALSE(below.empty());
    ASSERT_EQ(::kill(guardian, SIGKILL), 0);
    untilEnded(session);
    EXPECT_EQ(rows("SELECT exit_status FROM sessions"), "-") << "nobody saw it";
    EXPECT_THAT(history(session), HasSubstr("host_stopped"));
    EXPECT_EQ(rows("SELECT kind,handled FROM attention"), "failed|0");
    expectGone(below);
}

TEST_F(LiveSessionsTest, KeepsTheLinesForAnAgentApart)
{
    std::array<int, 2> ends{};
    // Non-blocking, so that heard() comes back when nothing was sent: read() then gives -1, which
    // is turned into an empty string.
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends.data()), 0);
    const FileDescriptor agent(ends[1]);
    const auto heard = [&] {
        std::array<char, 64> bytes;
        const ssize_t size = ::read(agent.get(), bytes.data(), bytes.size());
        return std::string(bytes.data(), static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
    };
    LiveSession session;
    session.connection = FileDescriptor(ends[0]);
    session.delivery = std::make_unique<InputDelivery>();
    session.delivery->line = "message\n";
    // 3 of the 8 bytes of "message\n" are out. A line of our own written now would land in the
    // middle of it.
    session.delivery->written = 3;
    addOwnLine(session, "refusal", 0);
    writeOwnLines(services, session).value();
    EXPECT_EQ(heard(), "") << "half of the message has left";
    // The whole line has left, so the next one may begin.
    session.delivery->written = 8;
    writeOwnLines(services, session).value();
    EXPECT_EQ(heard(), "refusal\n");
}

} // namespace
} // namespace korvo::host
