/*
 * Feeds JSON lines of the agent through the record pipeline and compares the short text told of
 * each, which may be an error's name, and then the rows left in the store. Every test begins with
 * a started agent and an open turn-1, and its lines build on each other: a tool must be called
 * before a result, a sub-agent or a task can name it. The helpers write the common lines, so that
 * the tests show only the ids, parents and blocks that matter. Between them the tests cover
 * streaming, repetition, sub-agents, background tasks and permissions.
 */
#include "host/ingest/testing/RecordTest.h"

#include <filesystem>
#include <fstream>

// Lines of Claude Code, and what is stored of them.
namespace korvo::host {
namespace {

class ClaudeRecords : public testing::RecordTest {
protected:
    void SetUp() override
    {
        start(AgentKind::Claude);
        beginTurn("turn-1");
    }

    // An empty `told` means that the line is accepted but nothing is told of it.
    struct Line {
        std::string_view said;
        std::string_view told;
    };
    // The lines go to the same agent in order. A mismatch doesn't stop the rest, so one wrong line
    // can make later ones fail too.
    void expect(std::initializer_list<Line> lines)
    {
        for (const Line& line : lines)
            EXPECT_EQ(say(line.said), line.told) << line.said;
    }

    // The parent is inserted as raw JSON: a tool's id has to bring its own quotes, as in
    // R"("agent")", while the default is a bare null for the main agent.
    std::string assistant(std::string_view event, std::string_view message, std::string_view block,
                          std::string_view parent = "null")
    {
        return say(fmt::format(R"({{"type":"assistant","session_id":"s1","uuid":"{}","parent_tool_use_id":{},"message":)"
                               R"({{"id":"{}","role":"assistant","content":[{}]}}}})",
                               event, parent, message, block));
    }
    // The event id is made from the tool's id, so two results for "sub" both carry "r-sub". The
    // parent is raw JSON here too.
    std::string result(std::string_view tool, bool failed, std::string_view parent = "null")
    {
        return say(fmt::format(R"({{"type":"user","session_id":"s1","uuid":"r-{0}","parent_tool_use_id":{2},"message":)"
                               R"({{"role":"user","content":[{{"type":"tool_result","tool_use_id":"{0}","content":"x",)"
                               R"("is_error":{1}}}]}}}})",
                               tool, failed, parent));
    }
    // Says the closing line and then sets the tracker's phase directly, so that the next beginTurn
    // follows a finished turn.
    void endTurn()
    {
        say(R"({"type":"result","subtype":"success","session_id":"s1","uuid":"end","is_error":false,"result":""})");
        slot.agent->tracker.phase = TurnPhase::Finished;
    }

    // The call whose id, "agent", the sub-agent's lines name as their parent and the task names as
    // its tool.
    static constexpr std::string_view task =
        R"({"type":"tool_use","id":"agent","name":"Task","input":{"prompt":"Look"}})";
    static constexpr std::string_view taskStarted =
        R"({"type":"system","subtype":"task_started","session_id":"s1","uuid":"k1","task_id":"k","tool_use_id":"agent","description":"Look"})";
    // Names only the task k and no tool, so it can be placed only if taskStarted has bound k to a
    // tool before. taskEnded is the same in this.
    static constexpr std::string_view taskProgress =
        R"({"type":"system","subtype":"task_progress","session_id":"s1","uuid":"k2","task_id":"k","description":"Look","usage":{"total_tokens":1,"tool_uses":1,"duration_ms":1}})";
    static constexpr std::string_view taskEnded =
        R"({"type":"system","subtype":"task_notification","session_id":"s1","uuid":"k3","task_id":"k","status":"completed","output_file":"/tmp/k","summary":"Done"})";
};

TEST_F(ClaudeRecords, OfAWholeTurn)
{
    // Block 0 arrives as a delta and then whole, and both are told as m1. The tool's input comes
    // in pieces, so the full command is known only from the whole line. Request r1 is said twice
    // and told once. No result comes for t1, so the end of the turn closes it as unknown and
    // cancels both requests before it tells of the turn itself.
    expect({
        {R"({"type":"stream_event","session_id":"s1","uuid":"u1","event":{"type":"message_start","message":{"id":"m1","role":"assistant","content":[]}}})",
         ""},
        {R"({"type":"stream_event","session_id":"s1","uuid":"u2","event":{"type":"content_block_start","index":0,"content_block":{"type":"text","text":""}}})",
         ""},
        {R"({"type":"stream_event","session_id":"s1","uuid":"u3","event":{"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":"Hi"}}})",
         "message m1"},
        {R"({"type":"assistant","session_id":"s1","uuid":"u4","message":{"id":"m1","role":"assistant","content":[{"type":"text","text":"Hi"}]}})",
         "message m1"},
        {R"({"type":"stream_event","session_id":"s1","uuid":"u5","event":{"type":"content_block_stop","index":0}})", ""},
        {R"({"type":"stream_event","session_id":"s1","uuid":"u6","event":{"type":"content_block_start","index":1,"content_block":{"type":"tool_use","id":"t1","name":"Bash","input":{}}}})",
         "command t1 pending Bash"},
        {R"({"type":"stream_event","session_id":"s1","uuid":"u7","event":{"type":"content_block_delta","index":1,"delta":{"type":"input_json_delta","partial_json":"{\"com"}}})",
         "command t1 Bash"},
        {R"({"type":"assistant","session_id":"s1","uuid":"u8","message":{"id":"m1","role":"assistant","content":[{"type":"tool_use","id":"t1","name":"Bash","input":{"command":"rm -rf /"}}]}})",
         "command t1 pending Bash"},
        {R"({"type":"stream_event","session_id":"s1","uuid":"u8b","event":{"type":"content_block_stop","index":1}})", ""},
        {R"({"type":"stream_event","session_id":"s1","uuid":"u8c","event":{"type":"message_stop"}})", ""},
        {R"({"type":"control_request","request_id":"r1","request":{"subtype":"can_use_tool","tool_name":"Bash","tool_use_id":"t1","input":{"command":"rm -rf /"}}})",
         "approval t1 pending Bash"},
        {R"({"type":"control_request","request_id":"r1","request":{"subtype":"can_use_tool","tool_name":"Bash","tool_use_id":"t1","input":{"command":"rm -rf /"}}})",
         ""},
        {R"({"type":"control_request","request_id":"q1","request":{"subtype":"can_use_tool","tool_name":"AskUserQuestion","tool_use_id":"t2","input":{"questions":[]}}})",
         "question t2 pending AskUserQuestion"},
        {R"({"type":"tool_progress","session_id":"s1","tool_use_id":"t1","tool_name":"Bash"})", ""},
        {R"({"type":"result","subtype":"success","session_id":"s1","uuid":"u9","is_error":false,"result":"Hi"})",
         "command t1 unknown Bash\napproval_cancelled r1 cancelled\napproval_cancelled q1 cancelled\n"
         "turn finished success"},
    });
    // Only t1 has a row: t2 was named by the question alone and never called in a message.
    EXPECT_EQ(tools(), "t1|unknown");
    // The rows still say pending although the last line told of both as cancelled. The risk is
    // worked out from the command, so the question has none.
    EXPECT_EQ(rows("SELECT id,kind,turn,tool,risk,risk_action,summary,state FROM provider_requests ORDER BY rowid"),
              "r1|approval|turn-1|t1|destructive|remove|rm -rf /|pending\n"
              "q1|question|turn-1|t2||||pending");
    // The question came later but doesn't replace the step, because a record with a request id
    // can't be one.
    EXPECT_EQ(rows("SELECT step_kind,step_title FROM provider_sessions"), "command|rm -rf /");
}

// Conversations recorded with the program itself: nothing in them may look like a contradiction, or stay open.
TEST_F(ClaudeRecords, OfRealConversationsAreAllTaken)
{
    // Raised before each start, so the first conversation uses 2 and each has its own number.
    Byte number = 1;
    // The path is relative, so the test has to run from the root of the source tree.
    for (const auto& entry : std::filesystem::directory_iterator("host/provider/testing/conversations")) {
        if (!entry.path().filename().string().starts_with("claude-real"))
            continue;
        start(AgentKind::Claude, ++number);
        int turn = 0;
        // Lines that come before the person's first message need a turn as well; that message then
        // begins turn-1.
        beginTurn("turn-0");
        std::ifstream conversation(entry.path());
        for (std::string line; std::getline(conversation, line);) {
            // "> " marks what was sent to the agent and "< " what it said. Sent lines only move
            // the turn on; the others are stored, without their mark.
            if (line.starts_with(R"(> {"type":"user")"))
                beginTurn(fmt::format("turn-{}", ++turn));
            if (!line.starts_with("< "))
                continue;
            const std::string told = say(line.substr(2));
            EXPECT_FALSE(errorNamed(told)) << told << ": " << line;
        }
        const std::string id = session.session.text();
        // Guards against a conversation that passes only because nothing of it was bound.
        EXPECT_FALSE(rows("SELECT 1 FROM claude_messages WHERE session=?", id).empty());
        EXPECT_EQ(rows("SELECT tool,status FROM provider_tools WHERE session=? AND status IN ('pending','running')", id),
                  "")
            << entry.path();
    }
    // The count starts at 1, so this asks for at least three conversations; with an empty
    // directory the loop would otherwise prove nothing.
    EXPECT_GT(number, 3);
}

TEST_F(ClaudeRecords, ShowEachBlockOnce)
{
    const std::string_view hello = R"({"type":"text","text":"Hello"})";
    EXPECT_EQ(assistant("e1", "m1", hello), "message m1");
    EXPECT_EQ(assistant("e1", "m1", hello), "") << "a line that comes again";
    // The event and block are known, so the delivery is found, but the text gives another digest.
    // On the next line it is the message that differs.
    EXPECT_EQ(assistant("e1", "m1", R"({"type":"text","text":"Bye"})"), "ProviderContentConflict");
    EXPECT_EQ(assistant("e1", "m2", hello), "ProviderContentConflict");
    // The whole lines above have bound m1 as not streamed, and a content id marks this record as
    // streamed.
    EXPECT_EQ(record(R"({"kind":"message","session_id":"s1","message_id":"m1","block_index":1,"role":"assistant",)"
                     R"("mode":"delta","content_id":"c"})"),
              "UnboundProviderContent")
        << "a message is streamed or comes whole";
    EXPECT_EQ(record(R"({"kind":"message","session_id":"s1","message_id":"m1","role":"assistant"})"),
              "MissingProviderIdentity");

    beginTurn("turn-2");
    // Event e2 is new, so this gets past the check for repeated lines and fails on the turn that
    // m1 is bound to.
    EXPECT_EQ(assistant("e2", "m1", hello), "ProviderContentConflict") << "a message belongs to one turn";
    EXPECT_EQ(assistant("e2", "m3", hello), "message m3");
    // The refused lines have left nothing behind: there is no m2, and m1 still belongs to turn-1.
    EXPECT_EQ(rows("SELECT turn,streamed FROM claude_messages ORDER BY turn"), "turn-1|0\nturn-2|0");
    // One for e1 with m1 and one for e2 with m3; the refused use of e2 isn't among them.
    EXPECT_EQ(rows("SELECT COUNT(*) FROM claude_completions"), "2");

    // One below the limit of 2,000,000. Message m3 is bound already, so e3 needs just one new row
    // and takes the last place, and e4 finds none.
    store->execute("UPDATE provider_authority_counts SET count=1999999 WHERE kind='claude'").value();
    EXPECT_EQ(assistant("e3", "m3", hello), "message m3");
    EXPECT_EQ(assistant("e4", "m3", hello), "ProviderIdentityLimit");
    // The turn is checked before the room, so the full store doesn't show here.
    runtime.turn.clear();
    EXPECT_EQ(assistant("e5", "m5", hello), "NoActiveTurn");
}

TEST_F(ClaudeRecords, OfSubAgentsBelongToTheTurnOfTheirTool)
{
    const std::string_view look = R"({"type":"text","text":"I look"})";
    // The parent has to be a known tool. Once the next line has called it, the same kind of
    // message is accepted.
    EXPECT_EQ(assistant("e1", "m1", look, R"("agent")"), "MissingProviderIdentity") << "nobody started it";
    assistant("e1", "m0", task);
    EXPECT_EQ(assistant("e2", "m1", look, R"("agent")"), "message m1");
    EXPECT_EQ(assistant("e3", "m1", R"({"type":"tool_use","id":"sub","name":"Read","input":{}})", R"("agent")"),
              "tool_call sub pending Read");
    EXPECT_EQ(result("sub", false, R"("agent")"), "tool_result sub completed");
    // A result for a tool that was never called has nothing to belong to.
    EXPECT_EQ(result("other", false), "MissingProviderIdentity");
    // The main agent now uses the id "sub" as well. As a parent the id alone no longer tells which
    // tool is meant, but a result that names its own parent still does.
    assistant("e3b", "m4", R"({"type":"tool_use","id":"sub","name":"Read","input":{}})");
    EXPECT_EQ(assistant("e3c", "m5", look, R"("sub")"), "ProviderToolAmbiguous") << "two tools have this id";
    EXPECT_EQ(result("sub", false, R"("agent")"), "tool_result sub completed") << "but only one this parent";
    endTurn();
    // The end of the turn makes unknown what had no result: the Task call and the main agent's
    // "sub". The sub-agent's "sub" keeps its completed state.
    EXPECT_EQ(tools(), "agent|unknown\nsub|unknown\nsub|completed");
    beginTurn("turn-2");
    // No task was started for this tool, so its sub-agent can't go on once the turn is over. The
    // late result is still taken and counted to turn-1.
    EXPECT_EQ(assistant("e4", "m2", look, R"("agent")"), "ProviderTurnMismatch") << "its turn is over";
    EXPECT_EQ(result("agent", false), "tool_result agent completed of turn-1") << "how it ended may be learnt later";
}

TEST_F(ClaudeRecords, OfTasksGoOnAfterTheirTurn)
{
    const std::string_view look = R"({"type":"text","text":"I look"})";
    // An unknown task isn't an error while it only reports progress, but a start that names an
    // unknown tool is.
    EXPECT_EQ(say(taskProgress), "status task_progress of no turn in the background") << "it isn't known";
    EXPECT_EQ(say(taskStarted), "MissingProviderIdentity");
    assistant("e1", "m0", task);
    EXPECT_EQ(say(taskStarted), "tool_call task:k running task_started in the background");
    EXPECT_EQ(say(taskProgress), "tool_call task:k running task_progress in the background");
    // The call returns at once while its task goes on, so the tool and the task are two rows with
    // states of their own.
    EXPECT_EQ(result("agent", false), "tool_result agent completed") << "it runs in the background";
    endTurn();
    // The end of the turn leaves the running task alone, where an ordinary open tool would become
    // unknown.
    EXPECT_EQ(tools(), "agent|completed\ntask:k|running");

    beginTurn("turn-2");
    // The work of the task still counts to turn-1, where its tool was called, though turn-2 is
    // open.
    EXPECT_EQ(assistant("e2", "m1", look, R"("agent")"), "message m1 of turn-1 in the background");
    EXPECT_EQ(assistant("e3", "m1", R"({"type":"tool_use","id":"sub","name":"Read","input":{}})", R"("agent")"),
              "tool_call sub pending Read of turn-1 in the background");
    // The request names no parent. It is placed by its tool, "sub", which is already known to
    // belong to the task.
    EXPECT_EQ(say(R"({"type":"control_request","request_id":"r1","request":{"subtype":"can_use_tool","tool_name":"Read","tool_use_id":"sub","input":{"path":"a"}}})"),
              "approval sub pending Read of turn-1 in the background");
    // One level deeper: the parent is a tool of the sub-agent, and the turn is found through it
    // all the same.
    EXPECT_EQ(assistant("e4", "m2", look, R"("sub")"), "message m2 of turn-1 in the background");
    EXPECT_EQ(result("sub", true, R"("agent")"), "tool_result sub failed of turn-1 in the background");
    // The task's end withdraws the request that is still open and is told after it.
    EXPECT_EQ(say(taskEnded), "approval_cancelled r1 cancelled\n"
                              "tool_call task:k completed task_notification of turn-1 in the background");
    // The main agent's own tool belongs to the open turn-2, so neither a turn nor the background
    // is told.
    EXPECT_EQ(assistant("e5", "m3", R"({"type":"tool_use","id":"own","name":"Read","input":{}})"),
              "tool_call own pending Read");
}

TEST_F(ClaudeRecords, LeaveOpenWhatATaskAsksWhenItsTurnEnds)
{
    assistant("e1", "m0", task);
    say(taskStarted);
    assistant("e2", "m1", R"({"type":"tool_use","id":"sub","name":"Bash","input":{"command":"ls"}})", R"("agent")");
    say(R"({"type":"control_request","request_id":"r1","request":{"subtype":"can_use_tool","tool_name":"Bash","tool_use_id":"sub","input":{"command":"ls"}}})");
    // From here the call is complete, and only the running task keeps "sub" and its request open.
    result("agent", false);
    // In a turn without tasks the same line also closes tools and cancels requests; here it tells
    // of the turn alone.
    EXPECT_EQ(say(R"({"type":"result","subtype":"success","session_id":"s1","uuid":"end","is_error":false})"),
              "turn finished success");
    // The request is stored under its parent "agent", still pending and without a decision.
    EXPECT_EQ(rows("SELECT parent,state,decision FROM provider_requests"), "agent|pending|");
    EXPECT_EQ(tools(), "agent|completed\nsub|pending\ntask:k|running");
    // The order is fixed by the comparison: first the task's open tool, then its request, then the
    // task. No turn is named, as no later one has begun.
    EXPECT_EQ(say(taskEnded), "command sub unknown Bash in the background\napproval_cancelled r1 cancelled\n"
                              "tool_call task:k completed task_notification in the background")
        << "it needs no answer any more";
}

TEST_F(ClaudeRecords, OfATaskThatIsStoppedAndGoneOnWith)
{
    const std::string_view look = R"({"type":"text","text":"I look"})";
    // Hides the fixture's constant of the same name, which is why the call below writes
    // ClaudeRecords::task. `rest` is a list of JSON members without braces. Every line made here
    // has the uuid "k", and they are taken nevertheless.
    const auto task = [&](std::string_view subtype, std::string_view call, std::string_view rest) {
        return say(fmt::format(R"({{"type":"system","subtype":"{}","session_id":"s1","uuid":"k","task_id":"k",)"
                               R"("tool_use_id":"{}",{}}})",
                               subtype, call, rest));
    };
    assistant("e1", "m0", ClaudeRecords::task);
    task("task_started", "agent", R"("description":"Look")");
    assistant("e2", "m1", R"({"type":"tool_use","id":"sub","name":"Read","input":{}})", R"("agent")");
    result("agent", false);
    endTurn();
    beginTurn("turn-2");
    constexpr std::string_view stopped = R"("status":"stopped","output_file":"/tmp/k","summary":"Look")";
    // A stopped task is told as interrupted, after the tool it left open has been closed as
    // unknown.
    EXPECT_EQ(task("task_notification", "agent", stopped),
              "tool_call sub unknown Read of turn-1 in the background\n"
              "tool_call task:k interrupted task_notification of turn-1 in the background");
    EXPECT_EQ(assistant("e3", "m2", look, R"("agent")"), "message m2 of turn-1 in the background") << "its last words";

    // The task is bound to "agent", and progress alone can't move it to another tool. That takes a
    // call of "send" and then a new start, as the next lines show.
    EXPECT_EQ(task("task_progress", "send", R"("description":"Look","usage":{"total_tokens":1,"tool_uses":1,)"
                                            R"("duration_ms":1})"),
              "ProviderToolConflict");
    assistant("e4", "m3", R"({"type":"tool_use","id":"send","name":"SendMessage","input":{"to":"k"}})");
    // The same task k runs again, now by a tool of turn-2, so no older turn is named.
    EXPECT_EQ(task("task_started", "send", R"("description":"Look")"),
              "tool_call task:k running task_started in the background");
    // The sub-agent goes on naming its first tool as parent, so its work still counts to turn-1
    // although the task has moved to turn-2.
    EXPECT_EQ(assistant("e5", "m4", R"({"type":"tool_use","id":"sub2","name":"Read","input":{}})", R"("agent")"),
              "tool_call sub2 pending Read of turn-1 in the background");
    // One line closes things of two turns: sub2 in turn-1, and the task in the present one.
    EXPECT_EQ(say(taskEnded), "tool_call sub2 unknown Read of turn-1 in the background\n"
                              "tool_call task:k completed task_notification in the background");
}

// It was begun in an earlier run of the program, by a tool that this one doesn't know.
TEST_F(ClaudeRecords, OfAnOldTaskThatIsGoneOnWith)
{
    // The lines name a parent "old" that is never called here, and the agent id "k". The length of
    // the message serves as uuid, which is enough because the two messages differ in length.
    const auto subAgent = [&](std::string_view type, std::string_view message) {
        return say(fmt::format(R"({{"type":"{}","session_id":"s1","uuid":"{}","parent_tool_use_id":"old","agent_id":"k",)"
                               R"("message":{}}})",
                               type, message.size(), message));
    };
    constexpr std::string_view reads =
        R"({"id":"m1","role":"assistant","content":[{"type":"tool_use","id":"sub","name":"Read","input":{}}]})";
    EXPECT_EQ(subAgent("assistant", reads), "MissingProviderIdentity");
    // The new call has the id "agent", and taskStarted binds k to it. After that the line refused
    // above is accepted, found by its agent id and not by its parent.
    assistant("e1", "m0", R"({"type":"tool_use","id":"agent","name":"SendMessage","input":{"to":"k"}})");
    say(taskStarted);
    EXPECT_EQ(subAgent("assistant", reads), "tool_call sub pending Read in the background");
    EXPECT_EQ(subAgent("user", R"({"role":"user","content":[{"type":"tool_result","tool_use_id":"sub","content":"x"}]})"),
              "tool_result sub completed in the background");
    // The tool is stored under the call that is known in this run and not under "old", which the
    // line itself named.
    EXPECT_EQ(rows("SELECT parent FROM provider_tools WHERE tool='sub'"), "agent");
}

TEST_F(ClaudeRecords, TellWhatThePersonDenied)
{
    assistant("e1", "m1", R"({"type":"tool_use","id":"t1","name":"Bash","input":{"command":"ls"}})");
    say(R"({"type":"control_request","request_id":"r1","request":{"subtype":"can_use_tool","tool_name":"Bash","tool_use_id":"t1","input":{"command":"ls"}}})");
    // Puts the store in the state after a denial: the request is handled by command c1, and c1 is
    // a session.deny.
    store->runScript("UPDATE provider_requests SET state='handled',command_id='c1'").value();
    store->execute("INSERT INTO commands(id,digest,session,incarnation,op,state) VALUES('c1',X'00',?,?,'session.deny',"
                   "'dispatched')",
                   session.session.text(), session.incarnation.text())
        .value();
    // A result without an error contradicts the denial, so it is refused and the tool keeps its
    // state.
    EXPECT_EQ(result("t1", false), "ProviderPermissionConflict") << "it ran all the same";
    // The request is no longer marked as handled but still points to c1, and that is enough for
    // the failed result to count as denied.
    store->runScript("UPDATE provider_requests SET state='uncertain'").value();
    EXPECT_EQ(result("t1", true), "tool_result t1 denied") << "the agent is quicker than the host's own note";
    store->runScript("UPDATE provider_requests SET state='handled'").value();
    EXPECT_EQ(result("t1", true), "tool_result t1 denied");
    // Stored as denied and not as failed, so a refusal by the person can be told from an error of
    // the tool.
    EXPECT_EQ(tools(), "t1|denied");
}

} // namespace
} // namespace korvo::host
