/*
 * Kills, stops and restarts the daemon while scripted agents are at work, and checks what became
 * of the processes and of the stored history. Most tests bring an agent to a known point, often an
 * open permission request, note the processes from host.agents(), end the daemon with crash() or
 * stop(), and serve again on the same state. Equal process lists before and after show that an
 * agent was taken back and not started anew. Where agents are meant to end, the tests wait for the
 * ended status or an empty process list. The helpers at the top supply a counting agent and check
 * that its numbers arrive without gap or repetition.
 */
#include "tests/testing/AgentScripts.h"
#include "tests/testing/RunningHost.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <numeric>
#include <poll.h>

// Agents outlive the daemon, and the next one takes them back.
namespace korvo {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using testing::RunningHost;

// Says so many numbers, then asks whether it may do something, and goes on with the next prompt.
std::string counter(int most)
{
    // Braces are doubled for fmt, so `${{count}}` reaches the script as `${count}`. With most = 3
    // the agent says "#1;", "#2;" and "#3;" in separate updates, and then stops at request 7 until
    // the "yes" option is chosen.
    return fmt::format(R"({}
        < "method":"session/prompt"
        take prompt id
        repeat {}
        > {{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"native","update":{{"sessionUpdate":"agent_message_chunk","content":{{"type":"text","text":"#${{count}};"}}}}}}}}
        end
        > {{"jsonrpc":"2.0","id":7,"method":"session/request_permission","params":{{"sessionId":"native","toolCall":{{"toolCallId":"t1","title":"Remove it","kind":"execute","rawInput":{{"command":"rm it"}}}},"options":[{{"optionId":"yes","name":"Yes","kind":"allow_once"}},{{"optionId":"no","name":"No","kind":"reject_once"}}]}}}}
        < "optionId":"yes"
        > {{"jsonrpc":"2.0","id":${{prompt}},"result":{{"stopReason":"end_turn"}}}}
        < "method":"session/prompt"
        take prompt id
        > {{"jsonrpc":"2.0","id":${{prompt}},"result":{{"stopReason":"end_turn"}}}}
        )",
                       RunningHost::acpOpening(), most);
}

// Reads the number behind each '#', in the order of the text: "#1;#2;" gives 1 and 2. The ';' ends
// a number for atoi, which knows nothing of the view's length, so the text behind the view must
// end in a terminator, as that of a std::string does.
std::vector<int> numbersIn(std::string_view history)
{
    std::vector<int> numbers;
    for (std::size_t at = history.find('#'); at != std::string_view::npos; at = history.find('#', at + 1))
        numbers.push_back(std::atoi(history.data() + at + 1));
    return numbers;
}

// Looks again every 5 milliseconds; poll without descriptors is just a pause. After 30 seconds it
// throws, which fails the test instead of letting it hang.
void waitUntil(const std::function<bool()>& done)
{
    const auto until = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (!done()) {
        if (std::chrono::steady_clock::now() > until)
            throw std::runtime_error("waited in vain");
        ::poll(nullptr, 0, 5);
    }
}

// The cursor is returned as JSON text. It is only compared with an earlier one, where a difference
// means that something new was stored.
std::string newestEvent(RunningHost& host)
{
    return testing::memberOf(host.statusUntil("cursor"), "cursor");
}

// The daemon is killed again and again, whenever something new was stored, and the same processes run on.
void crashWhileItCounts(RunningHost& host, int most)
{
    // Taken once before the first crash, so each later comparison is with the original processes
    // and not with those of the round before.
    const auto agents = host.agents();
    ASSERT_THAT(agents, Not(IsEmpty()));
    // The semicolon makes this match the complete last number.
    const std::string last = fmt::format("#{};", most);
    for (int crash = 0; crash < 5; ++crash) {
        const std::string seen = newestEvent(host);
        // The second condition is for an agent that has already finished counting. It may store
        // nothing more, and waiting for a new cursor alone would then time out.
        waitUntil([&] { return newestEvent(host) != seen || host.history().contains(last); });
        host.crash();
        host.serve();
        EXPECT_EQ(host.agents(), agents);
    }
    waitUntil([&] { return host.history().contains(last); });
    std::vector<int> all(static_cast<std::size_t>(most));
    std::iota(all.begin(), all.end(), 1);
    // Comparing the whole sequence finds a number that was lost in a crash, stored twice when the
    // output was read again, or put in the wrong place.
    EXPECT_EQ(numbersIn(host.history()), all);
}

TEST(Recovery, GoesOnInTheMiddleOfATurn)
{
    constexpr int most = 3000;
    RunningHost host;
    host.serve();
    ASSERT_THAT(host.startAcp(counter(most), R"(,"data":"Count")"), HasSubstr(R"("ok":true)"));
    crashWhileItCounts(host, most);
    // The request may have been made while no daemon ran. The agent waits for its answer either
    // way, so approving it shows that the way to the agent works after the crashes too.
    host.statusUntil(R"("waiting_input")");
    EXPECT_THAT(host.tell(R"("op":"session.approve","provider_request_id":"n:7")"), HasSubstr(R"("dispatched")"));
    host.statusUntil(R"("idle")");
    // The script expects a second prompt after its first turn, so the same process can take this
    // message.
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"And now?")"), HasSubstr(R"("dispatched")"));
}

TEST(Recovery, GoesOnInTheMiddleOfASentence)
{
    constexpr int most = 3000;
    RunningHost host;
    const std::string program = host.project() + "/claude";
    // All numbers are deltas of one content block in one message, so a crash falls inside an
    // unfinished text. The next daemon has to continue that text, although the lines that opened
    // the message and the block went to an earlier one.
    testing::putClaudeCode(program, fmt::format(R"(<< "type":"user"
        > {{"type":"stream_event","session_id":"s","uuid":"u1","event":{{"type":"message_start","message":{{"id":"m","role":"assistant","model":"x","content":[]}}}}}}
        > {{"type":"stream_event","session_id":"s","uuid":"u2","event":{{"type":"content_block_start","index":0,"content_block":{{"type":"text","text":""}}}}}}
        repeat {}
        > {{"type":"stream_event","session_id":"s","uuid":"w${{count}}","event":{{"type":"content_block_delta","index":0,"delta":{{"type":"text_delta","text":"#${{count}};"}}}}}}
        end
        > {{"type":"stream_event","session_id":"s","uuid":"u3","event":{{"type":"content_block_stop","index":0}}}}
        > {{"type":"stream_event","session_id":"s","uuid":"u4","event":{{"type":"message_stop"}}}}
        > {{"type":"result","subtype":"success","session_id":"s","uuid":"u5","is_error":false,"result":"done","num_turns":1}}
        )",
                                                most));
    host.serve();
    ASSERT_THAT(host.start(fmt::format(R"("provider":"claude","executable":"{}","project":"{}","data":"Count")", program,
                                       host.project())),
                HasSubstr(R"("ok":true)"));
    crashWhileItCounts(host, most);
    // The outcome comes from the result line, which the agent writes after the last number and the
    // end of the message.
    host.statusUntil(R"("idle_outcome":"finished")");
}

TEST(Recovery, EndsAllThatAgentsStartedWhenTheHostIsStopped)
{
    RunningHost host;
    host.serve();
    const std::string agent = host.project() + "/agent";
    testing::putStandInAgent(agent + "-itself", counter(3));
    // The wrapper starts a shell in a session of its own and with its own input and output, so
    // neither a signal to the agent's process group nor a closed pipe would end it. The "; true"
    // keeps that shell from replacing itself with sleep, so the name with "-escaped" stays in its
    // command line. The wrapper then becomes the scripted agent by exec and keeps its process id.
    std::ofstream(agent) << "#!/bin/sh\nsetsid sh -c 'sleep 1000; true' \"$0-escaped\" </dev/null >/dev/null 2>&1 &\n"
                            "exec \"$0-itself\"\n";
    std::filesystem::permissions(agent, std::filesystem::perms::owner_all);
    ASSERT_THAT(host.start(fmt::format(R"("provider":"acp","executable":"{}","project":"{}","data":"Count")", agent,
                                       host.project())),
                HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("waiting_input")");
    // The guardian, the agent and the escaped shell. Without this check the empty list after the
    // stop could also mean that the third process had never been seen.
    ASSERT_EQ(host.agents().size(), 3u);
    EXPECT_EQ(host.stop(), 0);
    EXPECT_THAT(host.agents(), IsEmpty());
    // Only a running daemon can be asked, so a new one has to tell how the session ended.
    host.serve();
    host.statusUntil(R"("session_state":"ended")");
    EXPECT_THAT(host.history(), HasSubstr("cancelled"));
}

TEST(Recovery, LeavesAgentsToTheNextHostWhenToldSo)
{
    RunningHost host;
    // The variable changes what an orderly stop does: the agents keep running, as they do after a
    // crash. The second daemon is started without it and still takes them back.
    host.serve({}, {"KORVO_SURVIVE_STOP=1"});
    ASSERT_THAT(host.startAcp(counter(3), R"(,"data":"Count")"), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("waiting_input")");
    const auto agents = host.agents();
    EXPECT_EQ(host.stop(), 0);
    EXPECT_EQ(host.agents(), agents);
    host.serve();
    EXPECT_EQ(host.agents(), agents);
    // The permission request was made to the first daemon. That the second one can answer it shows
    // that open requests are carried over, and not just the processes.
    EXPECT_THAT(host.tell(R"("op":"session.approve","provider_request_id":"n:7")"), HasSubstr(R"("dispatched")"));
    host.statusUntil(R"("idle")");
}

TEST(Recovery, LetsWalledInAgentsReachTheNextHost)
{
    RunningHost host;
    const testing::TemporaryFolder project;
    // In each of two turns the agent connects to the daemon's socket with the token from its
    // environment and reports whether it was let in. Its environment stays that of its start, so
    // the second daemon must accept the same path and token. The count tells the turns apart:
    // "Entered: true, 2" can only come from a process that lived through the crash.
    testing::putStandInAgent(project / "agent", std::string(RunningHost::acpOpening()) + R"(
        repeat 2
        < "method":"session/prompt"
        take id id
        connect ${KORVO_AGENT_SOCKET}
        ask {"id":"a1","op":"hello","agent_token":"${KORVO_AGENT_TOKEN}"}
        take entered ok
        > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"Entered: ${entered}, ${count}"}}}}
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        end)");
    host.serve({"--session-confinement", "state"});
    ASSERT_THAT(host.start(fmt::format(R"("provider":"acp","executable":"{}","project":"{}","data":"Hi")",
                                       project / "agent", project.path().string())),
                HasSubstr(R"("ok":true)"));
    host.activityUntil("Entered: true, 1");
    host.statusUntil(R"("idle")");
    host.crash();
    // The confinement is an option of the daemon's start, so it is given again.
    host.serve({"--session-confinement", "state"});
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"Again")"), HasSubstr(R"("dispatched")"));
    host.activityUntil("Entered: true, 2");
    EXPECT_EQ(host.stop(), 0);
    EXPECT_THAT(host.agents(), IsEmpty());
}

// What a guardian leaves behind then is of an earlier start of the system.
void goWithTheComputer(RunningHost& host, pid_t guardian, pid_t agent)
{
    // The guardian goes first, so that it can't see the agent die and leave word of it.
    for (const pid_t process : {guardian, agent})
        ::kill(process, SIGKILL);
    waitUntil([&] { return host.agents().empty(); });
    constexpr std::streamoff startId = 37;
    // The stream is opened for reading and writing, which doesn't truncate. The 36 new characters
    // replace as many from offset 37 on, and the rest of the lease stays as the guardian left it.
    std::fstream lease(fmt::format("{}/processes/{}.lease", host.state(), host.session().incarnation.text()));
    lease.seekp(startId) << "00000000-0000-0000-0000-000000000000";
    ASSERT_TRUE(lease.flush());
}

// Whatever became of them, one start finds it out, and the next one changes nothing.
TEST(Recovery, TellsOfAgentsThatEndedWhileNoHostRan)
{
    struct Case {
        std::string_view what;
        std::function<void(RunningHost& host, pid_t guardian, pid_t agent)> end;
        std::string_view told;
        std::vector<std::string> environment = {};
    };
    // What is told depends on whether the guardian lived on. If it did, the history has
    // host_restarted; if it was killed too, host_stopped. In the last case nobody is killed, but
    // the guardian is given only one second to be adopted by a new daemon.
    const Case cases[] = {
        {"killed", [](RunningHost&, pid_t, pid_t agent) { ::kill(agent, SIGKILL); }, R"("host_restarted")"},
        {"left without guardian", [](RunningHost&, pid_t guardian, pid_t) { ::kill(guardian, SIGKILL); },
         R"("host_stopped")"},
        {"gone with the computer", goWithTheComputer, R"("host_stopped")"},
        {"left alone", [](RunningHost&, pid_t, pid_t) {}, R"("host_restarted")", {"KORVO_GUARDIAN_ADOPTION_SECONDS=1"}},
    };
    for (const Case& example : cases) {
        SCOPED_TRACE(example.what);
        RunningHost host;
        host.serve({}, example.environment);
        ASSERT_THAT(host.startAcp(counter(3), R"(,"data":"Count")"), HasSubstr(R"("ok":true)"));
        host.statusUntil(R"("waiting_input")");
        const auto agents = host.agents();
        ASSERT_EQ(agents.size(), 2u);
        host.crash();
        // The list has the guardian first and the agent second.
        example.end(host, agents[0], agents[1]);
        // Serving earlier could let the new daemon adopt agents that are still whole. This matters
        // most when they are left alone, as their end is then a matter of time.
        waitUntil([&] { return host.agents() != agents; });
        host.serve();
        host.statusUntil(R"("state":"ended")");
        waitUntil([&] { return host.agents().empty(); });
        const std::string history = host.history();
        EXPECT_THAT(history, HasSubstr(example.told));
        EXPECT_THAT(history, HasSubstr("saved commands were not sent again"));
        host.crash();
        host.serve();
        // The second start finds the same session already ended. Equal histories show that it
        // doesn't record the end again.
        EXPECT_EQ(host.history(), history);
    }
}

TEST(Recovery, AsksAgainForAnAgentWhoseGuardianIsSlow)
{
    RunningHost host;
    host.serve();
    ASSERT_THAT(host.startAcp(counter(3)), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"idle")");
    const auto agents = host.agents();
    host.crash();
    ::kill(agents[0], SIGSTOP);
    // The stopped guardian exists but can't reply, so the daemon comes up without its agent. It
    // has to report that and keep asking, and not give up the session.
    host.serve();
    EXPECT_THAT(host.ask(R"("op":"attention.list")"), HasSubstr(R"("kind":"failed")"));
    ::kill(agents[0], SIGCONT);
    // The failure has to disappear by itself once the guardian runs again; no command is sent to
    // bring that about.
    host.askUntil(R"("op":"attention.list")", R"("attention":[])");
    EXPECT_EQ(host.agents(), agents);
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"Count")"), HasSubstr(R"("dispatched")"));
    host.statusUntil(R"("waiting_input")");
}

TEST(Recovery, EndsAgentsThatWereNotReadyYet)
{
    RunningHost host;
    host.serve();
    // The script lacks the usual opening, so the session doesn't get ready. The reply isn't
    // checked, only that a process was started.
    host.startAcp("! waits\n");
    ASSERT_THAT(host.agents(), Not(IsEmpty()));
    host.crash();
    host.serve();
    host.statusUntil(R"("state":"ended")");
    waitUntil([&] { return host.agents().empty(); });
}

TEST(Recovery, GoesOnWithAPracticeConversation)
{
    RunningHost host;
    host.serve();
    ASSERT_THAT(host.start(R"("practice":true,"data":"Hello")"), HasSubstr(R"("ok":true)"));
    const std::string asked = testing::memberOf(host.statusUntil(R"("waiting_input")"), "waiting_input");
    const auto agents = host.agents();
    host.crash();
    host.serve();
    EXPECT_EQ(host.agents(), agents);
    EXPECT_THAT(host.tell(fmt::format(R"("op":"session.approve","provider_request_id":{})", testing::memberOf(asked, "id"))),
                HasSubstr(R"("dispatched")"));
    // The file is written only after the approval, so it shows that the answer reached the
    // practice agent through the second daemon.
    waitUntil([&] { return std::filesystem::exists(host.state() + "/practice/1/hello.txt"); });
}

} // namespace
} // namespace korvo
