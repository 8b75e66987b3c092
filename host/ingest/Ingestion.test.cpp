/*
 * Drives pieces of agent output, prompts, requests and host records through ingestion by way of
 * the shared fixture, then compares what the store holds with what the session's memory holds. A
 * helper that takes a piece gives back an empty text when it went in and the error's name when it
 * didn't, hence the many comparisons with "". Pieces build on each other: a prompt opens a turn,
 * requests and tools join it, and an end or an exit closes what is left. Three fixtures divide the
 * work: plain turns, requests that outlive their turn, and tools that are still open when
 * something ends.
 */
#include "host/ingest/testing/IngestionTest.h"

#include "host/ingest/CheckpointTracker.h"
#include "host/ingest/TurnMoves.h"
#include "host/session/testing/QueryPlans.h"

#include <fstream>

// What agents write becomes lasting, each piece once and whole.
namespace korvo::host {
namespace {

// The agent is started before each test, but no turn is open: a test that needs one prompts first.
class IngestedOutput : public testing::IngestionTest {
protected:
    void SetUp() override { start(); }

    // The event's name makes both the line's uuid and the message's id, so "e1" becomes message
    // "m-e1". Give each call in a test its own name, or it reads as the same piece again.
    void say(std::string_view event, std::string_view text)
    {
        EXPECT_EQ(line(fmt::format(R"({{"type":"assistant","session_id":"s1","uuid":"{0}","message":{{"id":"m-{0}",)"
                                   R"("role":"assistant","content":[{{"type":"text","text":"{1}"}}]}}}})",
                                   event, text)),
                  "");
    }

    // One line per entry, oldest first, as kind|sequence|handled: "approval|4|1" is a request that
    // arose at sequence 4 and has been dealt with.
    std::string attention() { return rows("SELECT kind,sequence,handled FROM attention ORDER BY id"); }

    // The sessions above this one, devices that are told of things, and the settings of the search index.
    const std::vector<std::string> shortScans{"SCAN up", "SCAN p", "SCAN d", "SCAN CONSTANT ROW",
                                              "SCAN main.search_messages_config"};
};

// Follows one turn through working, waiting, working and finished, and checks at each step that
// the activity, the phase and the person's list move together.
TEST_F(IngestedOutput, OfAWholeTurn)
{
    ASSERT_EQ(prompt("first"), "");
    EXPECT_EQ(activity() + phase(), "workingworking");
    EXPECT_EQ(runtime.turn, "first");
    // The person's words come in as a record of the host's own, apart from the prompt that opened
    // the turn.
    ASSERT_EQ(hostRecord("korvo-input:first",
                         {.kind = ProviderRecordKind::Message, .role = MessageRole::User, .text = "Clean up"}),
              "");
    say("e1", "I look");
    ASSERT_EQ(ask("r1", "Bash", R"({"command":"ls"})"), "");
    EXPECT_EQ(activity() + phase(), "waiting_inputwaiting");
    // Prompt, input, message and request are four pieces, so the sequence is 4 here, and the list
    // below still shows the approval at 4. A piece takes one number, however many events it
    // causes: this one causes both an approval and a waiting turn.
    EXPECT_EQ(attention(), fmt::format("approval|{}|0", slot.lastSequence));
    EXPECT_TRUE(update.attentionChanged);
    EXPECT_EQ(rows("SELECT request,tool FROM grant_reviews"), "r1|Bash");

    // An answer carries no records, just the id of the request that it closes. The turn goes back
    // to work because no other request is open.
    ASSERT_EQ(take({.bytes = "korvo-decision:c1", .answers = "r1"}), "");
    EXPECT_EQ(activity() + phase(), "workingworking");
    ASSERT_EQ(endTurn(), "");
    EXPECT_TRUE(update.completedTurn);
    EXPECT_EQ(activity() + phase(), "idlefinished");
    // The end of the turn adds an entry of its own, which stays unhandled until the person has
    // seen to it, while the answered approval is kept as handled.
    EXPECT_EQ(attention(), fmt::format("approval|4|1\nfinished|{}|0", slot.lastSequence));

    EXPECT_EQ(events(), "turn korvo-turn-state working\n"
                        "message Clean up\n"
                        "message I look\n"
                        "approval tool-r1 Bash\n"
                        "turn korvo-turn-state waiting\n"
                        "turn korvo-turn-state working\n"
                        "approval_cancelled r1\n"
                        "turn success\n"
                        "turn korvo-turn-state finished");
    // Both messages can be searched under the turn's id, each with the item id of its event. They
    // are the second and third events above, so their ids stand at 1 and 2.
    EXPECT_EQ(rows("SELECT text,role,turn,item FROM search_messages ORDER BY rowid"),
              "Clean up|user|first|" + items[1] + "\nI look|agent|first|" + items[2]);
    EXPECT_EQ(rows("SELECT cursor FROM sessions"), std::to_string(slot.lastSequence));
    // The log would name a step that the turn's states don't allow, even where the final state
    // came out right.
    EXPECT_TRUE(std::ranges::none_of(log, [](const std::string& line) { return line.contains("invalid_transition"); }));
}

// Plays a crash between the commit and the update of memory: the store is ahead, the session's
// memory is behind, and the agent's line comes again.
TEST_F(IngestedOutput, IsTakenOnce)
{
    prompt("first");
    // Both halves of memory are copied before the request goes in. Restoring one without the other
    // would be a state that no crash leaves behind.
    const SessionSlot before = slot;
    const AgentRuntime memory = runtime;
    ASSERT_EQ(ask("r1"), "");
    const std::string stored = everything();
    const TurnTracker tracker = slot.agent->tracker;

    // The commit was taken for failed, so memory is as it was, and the same line is read again.
    slot = before;
    // The second reading must write nothing, yet still bring memory to where the first one had
    // brought it: the same tracker, and a sequence equal to the stored cursor.
    runtime = memory;
    ASSERT_EQ(ask("r1"), "");
    EXPECT_EQ(everything(), stored);
    EXPECT_EQ(slot.agent->tracker, tracker);
    EXPECT_EQ(slot.lastSequence, std::stoll(rows("SELECT cursor FROM sessions")));

    // Memory goes back once more, but now another request claims the place of the stored one. That
    // has to fail, and to leave the store as it was.
    slot = before;
    runtime = memory;
    EXPECT_EQ(ask("r2"), "CorruptStorage") << "something else stands where this should go";
    EXPECT_EQ(everything(), stored);
}

// Covers two reasons for the host to refuse by itself: too many requests are waiting, or the turn
// is already over.
TEST_F(IngestedOutput, RefusesWhatNobodyCanDecide)
{
    prompt("first");
    // Sixteen requests may wait at once, so the seventeenth is the first over the limit. It is
    // still taken without an error, since a refusal is a normal outcome.
    for (int request = 1; request <= 17; ++request)
        ASSERT_EQ(ask(fmt::format("r{}", request)), "");
    EXPECT_TRUE(update.hasRefusals);
    EXPECT_EQ(rows("SELECT id FROM provider_requests WHERE state='refused' AND instr(decision,'too many requests')"),
              "r17");
    EXPECT_TRUE(events(slot.lastSequence - 1).ends_with(
        "approval_cancelled r17 provider_request_limit Korvo declined this request because too many requests are "
        "waiting for a decision."));
    // The refused request gets a row but no place in the person's list, so both counts stop at 16.
    EXPECT_EQ(rows("SELECT COUNT(*) FROM attention"), "16");
    EXPECT_EQ(rows("SELECT COUNT(*) FROM provider_requests WHERE state='pending'"), "16");

    // Ending the turn cancels the sixteen that wait and settles their entries, which leaves one
    // unhandled: the notice that the turn has finished.
    endTurn();
    EXPECT_EQ(rows("SELECT COUNT(*) FROM provider_requests WHERE state='cancelled'"), "16");
    EXPECT_EQ(rows("SELECT COUNT(*) FROM attention WHERE handled=0"), "1") << "the turn has finished";
    // No turn and no task is open now, so there is nothing this request could belong to, and the
    // session stays idle.
    ASSERT_EQ(ask("late"), "");
    EXPECT_EQ(rows("SELECT id FROM provider_requests WHERE state='refused' AND instr(decision,'after its turn')"),
              "late");
    EXPECT_EQ(activity(), "idle");
}

TEST_F(IngestedOutput, KeepsRefusalsOfItsTranslator)
{
    prompt("first");
    // A kind of request that the host doesn't know must not stop the reading of the agent's
    // output.
    ASSERT_EQ(line(R"({"type":"control_request","request_id":"x","request":{"subtype":"can_fly","wings":2}})"), "");
    // This is deliberately not a complete JSON object: the reply is kept letter for letter, as the
    // comparison at the end shows.
    const std::string reply = R"({"type":"control_response")";
    const ProviderRecord refused{.provider = AgentKind::Claude,
                                 .kind = ProviderRecordKind::Status,
                                 .scope = ProviderRecordScope::Session,
                                 .name = "provider_request_refused"};
    ASSERT_EQ(take({.bytes = "x", .records = {&refused, 1}, .reply = reply}), "");
    EXPECT_TRUE(update.hasRefusals);
    EXPECT_EQ(rows("SELECT kind,state,decision FROM provider_requests ORDER BY rowid DESC LIMIT 1"),
              "status|refused|" + reply);
}

// A record that is too deep or too large is replaced by a short notice in its place. The others of
// the same piece aren't lost, and their order stays.
TEST_F(IngestedOutput, IsReadableWhateverItIs)
{
    prompt("first");
    // Forty arrays, one within the other, around a single 0: small in bytes, but deep.
    std::string deep = "0";
    for (int level = 0; level < 40; ++level)
        deep = "[" + deep + "]";
    const std::string large(3'000'000, 'x');
    const ProviderRecord records[]{
        {.provider = AgentKind::Claude, .kind = ProviderRecordKind::Status, .name = "deep", .data = {deep}},
        {.provider = AgentKind::Claude, .kind = ProviderRecordKind::Status, .name = "large", .text = large},
        {.provider = AgentKind::Claude, .kind = ProviderRecordKind::Status, .name = "small", .text = "still here"}};
    ASSERT_EQ(take({.bytes = "x", .records = records}), "");
    // The prompt took sequence 1, so reading after 1 leaves just this piece's events.
    EXPECT_EQ(events(1), "status provider_output_truncated\nstatus provider_output_truncated\nstatus small still here");
    // The text stops in the middle of the number: 3,000,000 letters and a hundred-odd bytes for
    // the record's other fields make 30001 followed by two more digits.
    EXPECT_TRUE(rows("SELECT data FROM provider_records ORDER BY rowid DESC LIMIT 1")
                    .contains(R"("provider_record_bytes":30001)"));
}

// Two reasons are kept beside the session, each with the run it belongs to: why the agent waits,
// and why its turn failed.
TEST_F(IngestedOutput, TellsWhyATurnFailed)
{
    prompt("first");
    ASSERT_EQ(line(R"({"type":"rate_limit_event","session_id":"s1","uuid":"u","rate_limit_info":)"
                   R"({"status":"rejected","resetsAt":1900000000}})"),
              "");
    // A rejected limit isn't the end of the turn: it stays open, and the time at which the limit
    // resets is stored for whoever shows it.
    EXPECT_EQ(activity(), "retrying");
    EXPECT_TRUE(slot.agent->tracker.providerWaiting);
    EXPECT_EQ(rows("SELECT value FROM meta WHERE key GLOB 'provider-wait/*'"),
              R"({"incarnation":")" + session.incarnation.text() +
                  R"(","wait":{"reason":"usage_limit","resets_at":1900000000,"since":1800000000}})");
    // Any word from the agent shows that it has got through, so the wait is over without a record
    // that says so.
    say("e1", "On again");
    EXPECT_EQ(activity(), "working");
    ASSERT_EQ(endTurn("error_max_turns"), "");
    EXPECT_EQ(activity() + phase(), "idlefailed");
    EXPECT_EQ(attention(), fmt::format("failed|{}|0", slot.lastSequence));
    EXPECT_EQ(rows("SELECT value FROM meta WHERE key GLOB 'turn-failure/*'"),
              R"({"incarnation":")" + session.incarnation.text() + R"(","failure":{"reason":"turn_limit"}})");
}

// The agent exits in the middle of a turn, with a request open. A status of 1 makes the turn
// failed, and the request is cancelled because nobody is left to hear the answer.
TEST_F(IngestedOutput, EndsWithItsAgent)
{
    prompt("first");
    ask("r1");
    ASSERT_EQ(hostRecord("korvo-provider-exit", {.kind = ProviderRecordKind::Status,
                                                 .scope = ProviderRecordScope::Session,
                                                 .exitStatus = 1,
                                                 .name = "exited"}),
              "");
    EXPECT_TRUE(slot.agent->tracker.exited);
    EXPECT_EQ(phase(), "failed");
    EXPECT_EQ(rows("SELECT state FROM provider_requests"), "cancelled");
    // The stored checkpoint must equal the tracker in memory, or a restarted daemon would go on
    // from another state.
    EXPECT_EQ(readCheckpointTracker(*store, keys, session).value(), slot.agent->tracker);
}

// Recorded with the program itself: sub-agents that are gone on with, and stopped by the person.
TEST_F(IngestedOutput, OfSubAgentsEndsWithThem)
{
    testing::QueryPlans plans(*store);
    // The path is relative, so the test has to run from the folder that holds `host`. Without the
    // file no line is read, and the comparison of the turns fails.
    std::ifstream conversation("host/provider/testing/conversations/claude-real-subagents.txt");
    int turn = 0;
    std::string afterTurns;
    for (std::string said; std::getline(conversation, said);) {
        std::string failure;
        // A user line written to the agent opens a turn with the next number, and lines marked "<
        // " are the agent's own. What else was recorded is skipped.
        if (said.starts_with(R"(> {"type":"user")"))
            failure = prompt(fmt::format("turn-{}", ++turn));
        else if (said.starts_with("< "))
            failure = line(said.substr(2));
        EXPECT_EQ(failure, "") << said;
        // The state is noted after the result has been taken, once per result. The third stays at
        // waiting_input although its turn has finished, as a sub-agent can still have a request
        // open.
        if (said.contains(R"("type":"result")"))
            afterTurns += fmt::format("{} {}\n", activity(), phase());
    }
    EXPECT_EQ(afterTurns, "idle finished\nidle finished\nwaiting_input finished\nidle interrupted\nidle interrupted\n"
                          "idle finished\n");
    plans.expectIndexes(shortScans);
    EXPECT_TRUE(std::ranges::none_of(log, [](const std::string& line) { return line.contains("invalid_transition"); }));
}

// Claude Code goes on when its turn has ended: its sub-agents run in the background, and their ends wake it.
class LateRequests : public testing::IngestionTest {
protected:
    void SetUp() override { start(); }

    // The parent is put into the JSON as it stands, so a caller has to bring the quotes, as in
    // "agent" with them, while the default is a bare null.
    void use(std::string_view tool, std::string_view name, std::string_view parent = "null")
    {
        EXPECT_EQ(line(fmt::format(R"({{"type":"assistant","session_id":"s1","uuid":"e-{0}","parent_tool_use_id":{2},)"
                                   R"("message":{{"id":"m-{0}","role":"assistant","content":[{{"type":"tool_use",)"
                                   R"("id":"{0}","name":"{1}","input":{{"description":"Look"}}}}]}}}})",
                                   tool, name, parent)),
                  "");
    }
    // The task hangs on the tool use "agent" and runs in the background, which is what lets it
    // outlast the turn. Tools that name "agent" as their parent belong to it.
    void beginTask()
    {
        use("agent", "Task");
        EXPECT_EQ(line(R"({"type":"system","subtype":"task_started","session_id":"s1","uuid":"k1","task_id":"k",)"
                       R"("tool_use_id":"agent","description":"Look","is_backgrounded":true})"),
                  "");
    }
    void endTask()
    {
        EXPECT_EQ(line(R"({"type":"system","subtype":"task_notification","session_id":"s1","uuid":"k3","task_id":"k",)"
                       R"("status":"completed","output_file":"/tmp/k","summary":"Done"})"),
                  "");
    }
    std::string requests() { return rows("SELECT id,state FROM provider_requests ORDER BY rowid"); }
    // Joins the entries with the requests they stand for, so it tells what the person is still
    // asked, whatever the requests' own rows say.
    std::string open() { return rows("SELECT r.request_id FROM attention a JOIN attention_request_ids r USING(key) "
                                     "WHERE a.handled=0 ORDER BY a.id"); }
};

// A sub-agent's request lives as long as its task, not as long as the turn in which it was asked.
TEST_F(LateRequests, OfSubAgentsWaitForThePerson)
{
    prompt("first");
    beginTask();
    // The tool is announced first, under the id that the request r1 refers to. That is how the
    // request is traced to its parent, and so to the running task.
    use("tool-r1", "Bash", R"("agent")");
    ASSERT_EQ(ask("r1"), "");
    ASSERT_EQ(endTurn(), "");
    EXPECT_EQ(activity() + phase(), "waiting_inputfinished");
    use("tool-r2", "Bash", R"("agent")");
    ASSERT_EQ(ask("r2"), "");
    EXPECT_EQ(open(), "r1\nr2");

    prompt("second"); // needn't wait for them, nor they for it
    ASSERT_EQ(take({.bytes = "korvo-decision:c1", .answers = "r1"}), "");
    ASSERT_EQ(endTurn(), "");
    EXPECT_EQ(requests(), "r1|pending\nr2|pending") << "their rows are their answers' to change";
    // r1 has been answered, but r2 is still open, so the end of the second turn doesn't make the
    // session idle.
    EXPECT_EQ(activity(), "waiting_input");
    endTask();
    EXPECT_EQ(requests(), "r1|cancelled\nr2|cancelled");
    EXPECT_EQ(activity(), "idle");
    ASSERT_EQ(ask("r3"), "");
    EXPECT_TRUE(requests().ends_with("r3|refused")) << "nobody works any more";
}

// A finished task can wake the agent with no prompt from the person. What it then asks is valid
// until that wake ends.
TEST_F(LateRequests, OfAnAgentThatATaskHasWokenWaitForThePerson)
{
    prompt("first");
    beginTask();
    ASSERT_EQ(endTurn(), "");
    endTask();
    EXPECT_EQ(activity(), "idle");
    use("tool-r1", "Bash");
    ASSERT_EQ(ask("r1"), "");
    EXPECT_EQ(activity() + open(), "waiting_inputr1");
    // The length of the addition goes into the uuid, so that the two ends differ: "w0" for the
    // first, "w29" for the one that names the prompt.
    const auto endWake = [&](std::string_view more) {
        return line(fmt::format(R"({{"type":"result","subtype":"success","session_id":"s1","uuid":"w{}","is_error":false,)"
                                R"("result":"","origin":{{"kind":"task-notification"}}{}}})",
                                more.size(), more));
    };
    ASSERT_EQ(endWake(""), "");
    EXPECT_EQ(activity() + open(), "idle") << "it goes with what asked for it";

    use("late", "Read"); // the person speaks meanwhile, and is answered together with that
    prompt("second");
    EXPECT_EQ(phase(), "working");
    // This result comes from the wake but names the person's message too, so it ends the person's
    // turn as well.
    ASSERT_EQ(endWake(R"(,"user_message_uuid":"second")"), "");
    EXPECT_EQ(phase(), "finished");
}

// The screen ends them by itself, the history only by what the host writes.
class OpenTools : public testing::IngestionTest {
protected:
    // The agent exits with status 0 while tools may be open. The comparison also fails the test if
    // the record can't be taken.
    void exit()
    {
        EXPECT_EQ(hostRecord("korvo-provider-exit", {.kind = ProviderRecordKind::Status,
                                                     .scope = ProviderRecordScope::Session,
                                                     .phase = TurnPhase::Interrupted,
                                                     .exitStatus = 0,
                                                     .name = "exited"}),
                  "");
    }
};

TEST_F(OpenTools, EndWithTheirTurnOrTheirAgent)
{
    // Started here and not in a SetUp, as the two tests of this fixture run different kinds of
    // agent.
    start();
    prompt("first");
    // The first is only announced, the second has a task that goes on without it.
    ASSERT_EQ(line(R"({"type":"stream_event","session_id":"s1","uuid":"u1","event":{"type":"message_start","message":)"
                   R"({"id":"m1","role":"assistant","content":[],"model":"x"}}})"),
              "");
    ASSERT_EQ(line(R"({"type":"stream_event","session_id":"s1","uuid":"u2","event":{"type":"content_block_start",)"
                   R"("index":0,"content_block":{"type":"tool_use","id":"t1","name":"Bash","input":{}}}})"),
              "");
    // Each text brings its own quotes, and the first a further member, so both fit the same frame.
    // They close the block and the message, but the tool has no result yet.
    for (const std::string_view type : {R"("content_block_stop","index":0)", R"("message_stop")"})
        ASSERT_EQ(line(fmt::format(R"({{"type":"stream_event","session_id":"s1","uuid":"u5","event":{{"type":{}}}}})",
                                   type)),
                  "");
    ASSERT_EQ(line(R"({"type":"assistant","session_id":"s1","uuid":"u3","message":{"id":"m2","role":"assistant",)"
                   R"("content":[{"type":"tool_use","id":"t2","name":"Bash","input":{"command":"make"}}]}})"),
              "");
    ASSERT_EQ(line(R"({"type":"system","subtype":"task_started","session_id":"s1","uuid":"u4","task_id":"b1",)"
                   R"("tool_use_id":"t2","description":"Build"})"),
              "");
    ASSERT_EQ(ask("r1"), "");
    ASSERT_EQ(endTurn(), "");
    // The turn's end settles both tools as unknown, since no result came, but not the task, which
    // has a life of its own. Only the agent's exit ends that.
    EXPECT_EQ(tools(), "t1|unknown\nt2|unknown\ntask:b1|running");
    events();
    exit();
    EXPECT_EQ(tools(), "t1|unknown\nt2|unknown\ntask:b1|unknown");
}

// No prompt opens a turn, so these tool calls belong to none. The exit must still be taken without
// an error.
TEST_F(OpenTools, OfALoadedConversationEndedLongAgo)
{
    start(AgentKind::Acp);
    // The status serves as the call's id too, which makes two separate calls: one pending, one in
    // progress.
    for (const std::string_view status : {"pending", "in_progress"})
        ASSERT_EQ(line(fmt::format(R"({{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"s1","update":)"
                                   R"({{"sessionUpdate":"tool_call","toolCallId":"{0}","title":"x","status":"{0}"}}}}}})",
                                   status)),
                  "");
    exit();
}

TEST_F(IngestedOutput, FindsEverythingByAnIndex)
{
    slot.lastSequence = 16'384; // so that the oldest records go
    testing::QueryPlans plans(*store);
    prompt("first");
    say("e1", "I look");
    for (int request = 1; request <= 17; ++request)
        ask(fmt::format("r{}", request));
    endTurn();
    // The lower bound keeps the check from passing just because hardly a statement was seen.
    EXPECT_GT(plans.expectIndexes(shortScans), 40u);
    store->runScript("DELETE FROM events").value();
}

} // namespace
} // namespace korvo::host
