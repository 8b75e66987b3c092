/*
 * Feeds the host scripted output of Claude Code and ACP agents and compares it with the history,
 * the status and the errors that come of it. Small functions each make one line of a script, and a
 * test strings them together with the answers the agent waits for, so that an agent gets no
 * further until the host has answered as expected. The last tests take the daemon or its store
 * away while an agent lives and check that the next daemon carries on from a whole record.
 */
#include "base/FileDescriptor.h"
#include "base/JsonValue.h"
#include "tests/testing/AgentScripts.h"
#include "tests/testing/RunningHost.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <ranges>
#include <stdexcept>

// What agents write becomes their session's lasting record, once and whole, and nothing of it may contradict itself.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using testing::RunningHost;

// Waits for the first user message before it names the session. The lines made below repeat the id
// "native" to belong to it.
constexpr std::string_view init =
    R"(< "type":"user"
       > {"type":"system","subtype":"init","session_id":"native","cwd":"/","tools":[],"mcp_servers":[],"model":"m","permissionMode":"manual"}
)";

// The event names both the record and its message: "e" gives the uuid "e" and the message id
// "m-e". The blocks are put in as they are, so they have to be JSON values with commas between
// them.
std::string says(std::string_view event, std::string_view blocks)
{
    return fmt::format(R"(> {{"type":"assistant","session_id":"native","uuid":"{0}","message":{{"id":"m-{0}","role":"assistant","content":[{1}]}}}})"
                       "\n",
                       event, blocks);
}

std::string uses(std::string_view tool)
{
    return says(fmt::format("e-{}", tool),
                fmt::format(R"({{"type":"tool_use","id":"{}","name":"Bash","input":{{"command":"make"}}}})", tool));
}

// The event just tells results apart: resultOf("done", false) has the uuid "r-done", and a second
// result for the same tool would need another event to get a uuid of its own.
std::string resultOf(std::string_view tool, bool failed, std::string_view event = "r")
{
    return fmt::format(R"(> {{"type":"user","session_id":"native","uuid":"{2}-{0}","message":{{"role":"user","content":[{{"type":"tool_result","tool_use_id":"{0}","content":"x","is_error":{1}}}]}}}})"
                       "\n",
                       tool, failed, event);
}

// The command isn't escaped, so it can't contain quotes or backslashes.
std::string asks(std::string_view request, std::string_view tool, std::string_view command = "make")
{
    return fmt::format(R"(> {{"type":"control_request","request_id":"{}","request":{{"subtype":"can_use_tool","tool_name":"Bash","tool_use_id":"{}","input":{{"command":"{}"}}}}}})"
                       "\n",
                       request, tool, command);
}

constexpr std::string_view endTurn =
    R"(> {"type":"result","subtype":"success","session_id":"native","uuid":"end","is_error":false}
)";

// The data is the user message that init waits for. A failed ASSERT leaves this function but not
// the test that called it.
void startClaude(RunningHost& host, std::string_view script)
{
    ASSERT_THAT(host.startClaude(fmt::format("{}{}", init, script), R"(,"data":"Go")"), HasSubstr(R"("ok":true)"));
}

// The records about tools, requests and turns: "command t1 completed", one a line.
std::string outline(const std::string& history)
{
    std::string told;
    for (const auto line : history | std::views::split('\n')) {
        Arena arena;
        const auto record = json::parse(std::string_view(line), arena);
        // Passes over lines that aren't JSON, such as the empty piece after the last line break,
        // and records that have none of these members.
        if (!record || (!record->find("tool_id") && !record->find("request_id") && !record->find("phase")))
            continue;
        std::string text;
        // The order of this list is the order of the words, whatever the order in the record. A
        // member that isn't a string shows as "?".
        for (const std::string_view member : {"kind", "tool_id", "request_id", "tool_status", "phase"})
            if (const json::Value* const value = record->find(member))
                text += fmt::format("{}{}", text.empty() ? "" : " ", value->string().value_or("?"));
        told += text + "\n";
    }
    return told;
}

TEST(Ingestion, ClosesWhatATurnLeavesOpenBeforeItsEnd)
{
    RunningHost host;
    host.serve();
    // Leaves one tool completed, one denied, one without a result and one question unanswered when
    // the turn ends. The script goes on past "denied" once the denial has arrived.
    startClaude(host, uses("done") + resultOf("done", false) + uses("denied") + asks("r1", "denied") +
                          "< \"behavior\":\"deny\"\n" + resultOf("denied", true) + uses("open") +
                          R"(> {"type":"control_request","request_id":"q1","request":{"subtype":"can_use_tool","tool_name":"AskUserQuestion","tool_use_id":"ask","input":{"questions":[{"question":"Which?"}]}}}
)" + std::string(endTurn));
    host.statusUntil(R"("r1")");
    EXPECT_THAT(host.tell(R"("op":"session.deny","provider_request_id":"r1")"), HasSubstr(R"("state":"dispatched")"));
    host.statusUntil(R"("idle_outcome":"finished")");
    const std::string told = outline(host.history());
    EXPECT_THAT(told, HasSubstr("tool_result done completed\n"));
    // The agent reports this result as an error, but the denial is what gets recorded.
    EXPECT_THAT(told, HasSubstr("tool_result denied denied\n"));
    // One string over three lines, so the tool and the question have to be closed directly before
    // the end of the turn and in this order.
    EXPECT_THAT(told, HasSubstr("command open unknown\napproval_cancelled q1\nturn finished\n"));
}

TEST(Ingestion, RefusesRequestsThatNobodyCanDecide)
{
    RunningHost host;
    host.serve();
    std::string script;
    // Sixteen requests may wait at a time. The seventeenth is declined by the host itself, and the
    // script expects that answer before the one to r16.
    for (int number = 1; number <= 17; ++number)
        script += asks(fmt::format("r{}", number), fmt::format("t{}", number));
    script += R"(< "request_id":"r17","response":{"behavior":"deny","message":"Korvo declined this request because too many requests are waiting for a decision."}
        < "request_id":"r16","response":{"behavior":"allow"
)";
    script += endTurn;
    // Asked after the result that ends the turn, so it is declined at once, for another reason.
    script += asks("late", "t18");
    script += R"(< "request_id":"late","response":{"behavior":"deny","message":"Korvo declined a request the agent made after its turn had ended."}
        < "type":"user"
)" + says("heard", R"({"type":"text","text":"I heard it all"})");
    startClaude(host, script);

    const std::string waiting = host.statusUntil(R"("r16")");
    // The quotes belong to what is looked for, so that "r1" isn't found in "r16".
    for (int number = 1; number <= 16; ++number)
        EXPECT_THAT(waiting, HasSubstr(fmt::format(R"("r{}")", number)));
    EXPECT_THAT(host.tell(R"("op":"session.approve","provider_request_id":"r16")"),
                HasSubstr(R"("state":"dispatched")"));
    host.statusUntil(R"("session_state":"idle")");
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"Well?")"), HasSubstr(R"("ok":true)"));
    // The agent says this after the answers before it have come in the order of the script, so it
    // vouches for the wording of both refusals as well.
    host.activityUntil("I heard it all");
}

TEST(Ingestion, EndsAgentsThatContradictThemselves)
{
    RunningHost host;
    host.serve();
    // A message that contradicts what came before must leave nothing behind, not even the part of
    // it that would be good by itself.
    const auto expectEnd = [&](std::string_view error) {
        const std::string status = host.statusUntil(R"("session_state":"ended")");
        EXPECT_THAT(status, HasSubstr(fmt::format(R"("detail":"{}")", error)));
        host.daemon().waitForError(error);
        EXPECT_THAT(host.history(), Not(HasSubstr("Half of a line")));
    };
    // The text block is fine, but the result beside it belongs to a tool that was never used.
    startClaude(host, says("e", R"({"type":"text","text":"Half of a line"},)"
                                R"({"type":"advisor_tool_result","tool_use_id":"nobody's","content":{}})"));
    expectEnd("MissingProviderIdentity");

    // Tool t is denied and then reports success. The script waits for the denial and the interrupt
    // before it does, so both have to be sent below.
    startClaude(host, uses("t") + asks("r1", "t") + "< \"deny\"\n< \"interrupt\"\n" + resultOf("t", false));
    host.statusUntil(R"("r1")");
    EXPECT_THAT(host.tell(R"("op":"session.deny","provider_request_id":"r1")"), HasSubstr(R"("ok":true)"));
    EXPECT_THAT(host.tell(R"("op":"session.interrupt")"), HasSubstr(R"("ok":true)"));
    expectEnd("ProviderPermissionConflict");

    constexpr std::string_view update =
        R"(> {{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"native","update":{{"sessionUpdate":"tool_call_update","toolCallId":"t","title":"{}","status":"{}"}}}}}}
)";
    // The same tool is first completed and then failed. The title of the second update must not
    // reach the history.
    host.startAcp(std::string(RunningHost::acpOpening()) + "< \"session/prompt\"\n" +
                      fmt::format(update, "Make", "completed") + fmt::format(update, "Half of a line", "failed"),
                  R"(,"data":"Go")");
    expectEnd("ToolOutcomeConflict");
}

// The next daemon takes an agent over as soon as its opening is complete, though it has said nothing since.
TEST(Ingestion, KnowsAgentsThatHaveNothingToDoYet)
{
    RunningHost host;
    host.serve();
    ASSERT_THAT(host.startAcp(testing::greeter()), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"idle")");
    // The daemon gets no chance to wind up, and the next one has to find the agent from what is
    // stored. "Hello 1" then comes from the greeter started before.
    host.crash();
    host.serve();
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"Hi")"), HasSubstr(R"("ok":true)"));
    host.activityUntil("Hello 1");
}

// Keeps everybody else from writing to the store while it lives, as another program that writes would.
class BusyStore {
public:
    explicit BusyStore(const RunningHost& host) : locks_(::open((host.state() + "/host.sqlite-shm").c_str(), O_RDWR))
    {
        // F_SETLKW waits for a writer that is at work to finish. Such a lock belongs to the
        // process and is lost when the process closes any descriptor of that file, so the test
        // can't open and close the store itself in the meantime.
        flock lock{.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = writerLock, .l_len = 1, .l_pid = 0};
        if (::fcntl(locks_.get(), F_SETLKW, &lock) != 0)
            throw std::runtime_error("the store's lock can't be had");
    }

private:
    static constexpr off_t writerLock = 120; // of a database with a log, by SQLite's file format
    FileDescriptor locks_;
};

// Collects the numbers in order: "word 12." gives 12. atoi reads on until something that isn't a
// digit, so the text has to go on after each number, as it does here with a full stop.
std::vector<int> wordsIn(std::string_view history)
{
    constexpr std::string_view start = "\"word ";
    std::vector<int> words;
    for (std::size_t at = history.find(start); at != history.npos; at = history.find(start, at + 1))
        words.push_back(std::atoi(history.data() + at + start.size()));
    return words;
}

TEST(Ingestion, LosesAndDoublesNothingWhateverBecomesOfTheStore)
{
    RunningHost host;
    const std::string full = host.project() + "/full";
    // The preloaded library is steered through this file: the test writes it to bring a fault
    // about and removes it to end the fault.
    host.serve({}, testing::preloading("full-disk.so", "FULL_DISK=" + full));
    startClaude(host, "repeat forever\n" + says("e${count}", R"({"type":"text","text":"word ${count}."})") + "end\n");
    // Something has to be recorded first, so that the store is in use when its lock is taken.
    host.activityUntil("word ");
    {
        const BusyStore busy(host);
        host.daemon().waitForError(R"("failure":"storage_busy")");
    }
    // The temporary stream closes at the end of the statement, so the file is written before the
    // wait begins.
    std::ofstream(full) << 0;
    host.daemon().waitForError(R"("failure":"storage_full")");
    std::filesystem::remove(full);

    // Once a flush has failed, only the next daemon finds out what was stored.
    std::ofstream(full) << "flush";
    host.askUntil(R"("op":"stats")", R"("save_failed":true)");
    host.crash();
    // Serves without the preloaded library, so the faults end with the crashed daemon.
    host.serve();
    host.tell(R"("op":"session.stop")");
    host.statusUntil(R"("session_state":"ended")");

    const std::vector<int> words = wordsIn(host.history());
    // Without any words the loop below would pass without having compared anything.
    ASSERT_FALSE(words.empty());
    // Counts on from the first word that is left: after 41 come 42 and 43. A lost or doubled word
    // puts the ones after it out of step.
    for (std::size_t place = 0; place < words.size(); ++place) // the first ones may have been cleared away
        ASSERT_EQ(words[place], words.front() + static_cast<int>(place));
}

} // namespace
} // namespace korvo
