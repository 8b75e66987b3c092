/*
 * Feeds lines and records of agents into the ingestion and compares what is then stored about the
 * agent: its permission mode, its commands, the work of its sub-agents and its settings.
 * `ClaudeReports` starts a session with a prompt and speaks Claude's stream of JSON lines;
 * `AcpReports` starts an ACP agent and speaks JSON-RPC. Most checks read the database, some the
 * `runtime` that the ingestion keeps in memory. Within a test the steps share one session, so what
 * a line does depends on those before it, unless the state is written anew in between.
 */
#include "host/ingest/testing/IngestionTest.h"

#include "host/ingest/AgentReports.h"
#include "host/ingest/ChildWork.h"
#include "host/ingest/ItemMemo.h"
#include "host/provider/acp/AgentState.h"
#include "host/provider/acp/SettingChanges.h"
#include "host/session/AgentPermission.h"
#include "host/session/SessionState.h"
#include "host/store/Meta.h"

// What agents tell of themselves.
namespace korvo::host {
namespace {

class ClaudeReports : public testing::IngestionTest {
protected:
    void SetUp() override
    {
        start();
        prompt("first");
    }

    // Sets the stored state directly, as if the host had launched the agent or asked it for a
    // switch, and so starts a new case within the same test.
    void permission(const AgentPermission& permission)
    {
        writeAgentPermission(*store, session.session, permission).value();
    }
    // Gives the JSON as it is stored, so the tests also pin the order of its members and which are
    // left out.
    std::string permission() { return readMetaText(*store, agentPermissionKey(session.session)).value().value(); }

    // `commands` is put in as raw JSON and has to be an array. The empty string that is expected
    // means that the line was taken without an error.
    void init(std::string_view mode, std::string_view commands = "[]")
    {
        EXPECT_EQ(line(fmt::format(R"({{"type":"system","subtype":"init","session_id":"s1","uuid":"i","permissionMode":)"
                                   R"("{}","slash_commands":{}}})",
                                   mode, commands)),
                  "");
    }
    // The answer names its request as "korvo-permission-" and the command's id; by this id it is
    // matched to the switch that is awaited.
    void answerSwitch(std::string_view command, std::string_view subtype)
    {
        EXPECT_EQ(line(fmt::format(R"({{"type":"control_response","response":{{"subtype":"{}","request_id":)"
                                   R"("korvo-permission-{}"}}}})",
                                   subtype, command)),
                  "");
    }
};

// Its plan was approved, and it goes to work.
TEST_F(ClaudeReports, OfAModeThatChangesWhileItRuns)
{
    permission({.inherited = false, .mode = "plan"});
    init("plan");
    // The change comes in a status message, without a new init. Claude's "default" is stored as
    // "manual".
    EXPECT_EQ(line(R"({"type":"system","subtype":"status","status":null,"permissionMode":"default","session_id":"s1",)"
                   R"("uuid":"u"})"),
              "");
    EXPECT_EQ(permission(), R"({"inherited":false,"mode":"manual","phase":"reported"})");
    // A report of the mode that is already stored leaves the entry as it is, with no reason added.
    init("default");
    EXPECT_EQ(permission(), R"({"inherited":false,"mode":"manual","phase":"reported"})");
}

TEST_F(ClaudeReports, OfTheModeThatItRunsIn)
{
    permission({.inherited = false, .mode = "manual"});
    // It confirms what was chosen, so the phase stays at the one it had from the launch.
    init("default");
    EXPECT_EQ(permission(), R"({"inherited":false,"mode":"manual","phase":"launched"})") << "as it was started";
    // The agent contradicts the choice: its own report wins, the reason is stored, and the person
    // gets a notice among the events.
    init("plan");
    EXPECT_EQ(permission(), R"({"inherited":false,"mode":"plan","phase":"reported","reason":)"
                            R"("Claude started in another mode than the one chosen."})");
    EXPECT_TRUE(events().ends_with("permission_mode Claude started in another mode than the one chosen."));
    EXPECT_EQ(runtime.permission, "plan");
    // The launch has been settled by the report before, so a further change is only recorded,
    // without a reason.
    init("acceptEdits");
    EXPECT_EQ(permission(), R"({"inherited":false,"mode":"acceptEdits","phase":"reported"})");
    // An unknown mode goes to "unlisted" and not to "mode", and its name is cut after 48
    // characters.
    init("a mode that nobody has heard of, with a name that is far too long");
    EXPECT_EQ(permission(), R"({"inherited":false,"phase":"reported","reason":"The agent reports a mode Korvo doesn't )"
                            R"(list. Treat it as never asking.","unlisted":)"
                            R"("a mode that nobody has heard of, with a name tha"})");
    EXPECT_EQ(runtime.permission, "") << "or a switch back would count as none";
}

// No translator makes these yet.
TEST_F(ClaudeReports, AndThoseOfOtherAgents)
{
    struct Case {
        AgentKind agent;
        std::string_view data;
        // The end of the stored text; the part before it is the same in each case and isn't
        // compared.
        std::string_view permission;
    };
    for (const Case& each : {
             // Codex has no single mode: approval policy and sandbox are joined to one name, here
             // "never:danger-full-access". Rules that can't be named this way become the unlisted
             // "custom rules".
             Case{AgentKind::Codex,
                  R"({"approvalPolicy":"never","approvalsReviewer":"user","sandbox":{"type":"dangerFullAccess"}})",
                  R"("mode":"never:danger-full-access","phase":"reported","reason":"Codex reports another policy than )"
                  R"(the one chosen (its managed settings may override it)."})"},
             {AgentKind::Codex, R"({"approvalPolicy":{"granular":{}},"sandbox":{"type":"readOnly"}})",
              R"("unlisted":"custom rules"})"},
             {AgentKind::OpenCode, R"({"permission":[{"permission":"*","pattern":"*","action":"allow"}]})",
              R"("mode":"allow","phase":"reported","reason":"OpenCode holds other rules than the ones chosen."})"},
             {AgentKind::OpenCode, R"({"permission":[]})", R"("unlisted":"no rules"})"},
         }) {
        // Written anew for each case, or the second report would meet the result of the first and
        // no longer count as differing from the choice.
        permission({.inherited = false, .mode = "plan"});
        Arena arena;
        const ProviderRecord record{
            .provider = each.agent, .kind = ProviderRecordKind::Session, .data = {each.data}};
        // Called directly, past the translation of lines, with a record whose `data` holds the
        // agent's own JSON; `false` says that the agent still runs.
        followPermission(*store, session, record, false, arena).value();
        EXPECT_TRUE(permission().ends_with(each.permission)) << permission();
    }
}

TEST_F(ClaudeReports, OfASwitchOfItsMode)
{
    // The agent runs in "manual" and has been asked, by command c1, to go over to "plan". Each
    // part below starts again from here.
    const AgentPermission asked{.inherited = false,
                                .mode = "manual",
                                .phase = PermissionPhase::Awaiting,
                                .requested = "plan",
                                .command = "c1"};
    permission(asked);
    // The old mode says nothing about the request, since it may have been reported before the
    // agent got to it.
    init("default");
    EXPECT_TRUE(permission().contains("awaiting")) << "it hasn't answered yet";
    // The requested mode becomes the mode, and the request with its command is gone from the
    // entry.
    answerSwitch("c1", "success");
    EXPECT_EQ(permission(), R"({"inherited":false,"mode":"plan","phase":"applied"})");
    permission(asked);
    // After a refusal the old mode stays, now with a reason.
    answerSwitch("c1", "error");
    EXPECT_EQ(permission(), R"({"inherited":false,"mode":"manual","phase":"refused","reason":"The agent refused the )"
                            R"(switch."})");
    permission(asked);
    // An answer to another command doesn't settle this one, but it leaves in doubt which mode the
    // agent is in.
    answerSwitch("c0", "success");
    EXPECT_TRUE(permission().contains("uncertain")) << permission();
    permission(asked);
    // A record by the host itself and not by the agent: after the exit no answer can come any
    // more.
    hostRecord("exit", {.kind = ProviderRecordKind::Status, .exitStatus = 0, .name = "exited"});
    EXPECT_TRUE(permission().contains("The session ended before the agent answered the switch.")) << permission();
}

TEST_F(ClaudeReports, OfItsCommands)
{
    // Finds the list under any key below "commands/", so the test doesn't depend on how the rest
    // of the key is built.
    const auto commands = [&] { return rows("SELECT value FROM meta WHERE key GLOB 'commands/*'"); };
    // Claude's init gives only names; description and hint are stored empty and not left out.
    init("default", R"(["review","compact"])");
    EXPECT_EQ(commands(), R"({"source":"claude","commands":[{"name":"review","description":"","hint":""},)"
                          R"({"name":"compact","description":"","hint":""}]})");
    // A name with a space can't be a slash command, so the list is refused with an error instead
    // of being stored in part.
    const ProviderRecord record{.provider = AgentKind::Claude,
                                .kind = ProviderRecordKind::Session,
                                .sessionId = "s1",
                                .data = {R"({"korvoCommands":{"source":"claude","commands":[{"name":"a b"}]}})"}};
    EXPECT_EQ(take({.bytes = "x", .records = {&record, 1}}), "InvalidProviderMessage");
}

TEST_F(ClaudeReports, OfItsSubAgentsAndTasks)
{
    // Reads the stored session state and writes each child as kind, id and name with a semicolon
    // behind it; an empty string means that nothing is running.
    const auto children = [&] {
        Arena arena;
        const SessionState state = readSessionState(*store, session.session, arena).value().value();
        std::string told;
        for (const SessionChild& child : state.facts.children)
            told += fmt::format("{} {} {};", nameOf(child.kind), child.id, child.name);
        return told;
    };
    // Starts a tool. The ids of message and line are derived from the tool's id, so each call
    // makes a new message.
    const auto tool = [&](std::string_view id, std::string_view name, std::string_view input) {
        EXPECT_EQ(line(fmt::format(R"({{"type":"assistant","session_id":"s1","uuid":"u-{0}","message":{{"id":"m-{0}",)"
                                   R"("role":"assistant","content":[{{"type":"tool_use","id":"{0}","name":"{1}",)"
                                   R"("input":{2}}}]}}}})",
                                   id, name, input)),
                  "");
    };
    const auto result = [&](std::string_view id) {
        EXPECT_EQ(line(fmt::format(R"({{"type":"user","session_id":"s1","uuid":"r-{0}","message":{{"role":"user",)"
                                   R"("content":[{{"type":"tool_result","tool_use_id":"{0}","content":"x"}}]}}}})",
                                   id)),
                  "");
    };
    // A task has an id of its own, and `tool_use_id` says which tool it came from; `rest` is raw
    // JSON for the remaining members.
    const auto task = [&](std::string_view subtype, std::string_view id, std::string_view tool, std::string_view rest) {
        EXPECT_EQ(line(fmt::format(R"({{"type":"system","subtype":"{}","session_id":"s1","uuid":"k-{}","task_id":"{}",)"
                                   R"("tool_use_id":"{}",{}}})",
                                   subtype, subtype, id, tool, rest)),
                  "");
    };
    const std::string_view done = R"("status":"completed","output_file":"/tmp/x","summary":"Done")";

    tool("a1", "Agent", R"({"description":"Look around"})");
    EXPECT_EQ(children(), "harness_subagent a1 Look around;");
    // A sub-agent in the foreground lasts exactly as long as its tool: the result ends it.
    result("a1");
    EXPECT_EQ(children(), "");

    tool("a2", "Agent", R"({"description":"Wait"})");
    task("task_started", "k2", "a2", R"("description":"Wait","is_backgrounded":true)");
    // For a sub-agent in the background the result only means that it was started. It remains as a
    // child, under the id of its task, k2, since its tool is done.
    result("a2");
    EXPECT_EQ(children(), "harness_subagent task:k2 Wait;");
    tool("b1", "Bash", R"({"command":"make"})");
    // A shell command with a task counts as a background task and not as a sub-agent; its tool has
    // no result yet, so it keeps the id b1.
    task("task_started", "k3", "b1", R"("description":"make")");
    EXPECT_EQ(children(), "harness_subagent task:k2 Wait;background_task b1 make;");
    task("task_notification", "k3", "b1", done);
    // The turn ends while k2 still runs, so the session isn't idle and the person isn't called
    // yet.
    endTurn();
    EXPECT_EQ(activity(), "waiting_subagents");
    EXPECT_EQ(rows("SELECT kind FROM attention"), "");
    // The last child ends after the turn, and this alone makes the session idle and raises the
    // attention that was held back.
    task("task_notification", "k2", "a2", done);
    EXPECT_EQ(children(), "");
    EXPECT_EQ(activity(), "idle");
    EXPECT_EQ(rows("SELECT kind FROM attention"), "finished") << "only now is there nothing more to wait for";
    EXPECT_TRUE(update.attentionChanged);
}

TEST_F(ClaudeReports, OfTasksWhoseEndsMayHaveBeenLost)
{
    ASSERT_EQ(line(R"({"type":"assistant","session_id":"s1","uuid":"u0","message":{"id":"m","role":"assistant",)"
                   R"("content":[{"type":"tool_use","id":"b1","name":"Bash","input":{"command":"make"}}]}})"),
              "");
    ASSERT_EQ(line(R"({"type":"system","subtype":"task_started","session_id":"s1","uuid":"u1","task_id":"k1",)"
                   R"("tool_use_id":"b1","description":"make","is_backgrounded":true})"),
              "");
    // The host notes that a part of the agent's output is missing. The end of task k1 may have
    // been in it, so the activity becomes uncertain.
    hostRecord("gap", {.kind = ProviderRecordKind::Status, .name = "stream_gap"});
    EXPECT_EQ(activity(), "uncertain");
    endTurn();
    // No notification for k1 ever came. If the task still counted, the session could wait forever
    // for an end that was lost.
    EXPECT_EQ(activity(), "idle");
}

TEST_F(ClaudeReports, AndOfSubAgentsWithTheirOwnConversation)
{
    // Reports a turn of a sub-agent that has a thread of its own, and returns how many children
    // the stored state has afterwards.
    const auto tell = [&](std::string_view what) {
        const ProviderRecord record{.provider = AgentKind::Codex,
                                    .kind = ProviderRecordKind::Status,
                                    .nativeThread = "thread",
                                    .name = "subAgentTurn",
                                    .text = what};
        inTransaction([&] { return followChildWork(*store, session, {&record, 1}, now); }).value();
        Arena arena;
        return readSessionState(*store, session.session, arena).value()->facts.children.size();
    };
    EXPECT_EQ(tell("started"), 1u);
    // The same thread again is the same child, so a repeated start must not count twice.
    EXPECT_EQ(tell("started"), 1u);
    // A failed turn ends the child too, not only a successful one.
    EXPECT_EQ(tell("failed"), 0u);
}

class AcpReports : public testing::IngestionTest {
protected:
    void SetUp() override { start(AgentKind::Acp); }

    // A list with a single setting, the model, with the choices "small" and "large"; the parameter
    // is the current one. It is only a member of an object, so the caller adds the braces.
    static std::string options(std::string_view model)
    {
        return fmt::format(R"("configOptions":[{{"id":"model","name":"Model","type":"select","currentValue":"{}",)"
                           R"("options":[{{"value":"small","name":"Small"}},{{"value":"large","name":"Large"}}]}}])",
                           model);
    }

    // Stores a change as if the person had asked for it: based on the snapshot that they saw, with
    // its revision. So the agent must have reported its settings before. The barrier is raised as
    // well, and the answer has to lift it.
    void change(std::string_view command, std::string_view value)
    {
        Arena arena;
        const auto state = acp::readAgentState(*store, session, arena).value();
        const std::string run = session.session.text();
        const std::string incarnation = session.incarnation.text();
        acp::writeSettingChange(*store, {.id = command,
                                         .target = {.host = run, .session = run, .incarnation = incarnation},
                                         .reviewed = *state->snapshot,
                                         .change = {.revision = state->snapshot->revision, .id = "model", .value = value}})
            .value();
        acp::raiseBarrier(*store, session.incarnation, command).value();
    }

    std::string phaseOf(std::string_view command)
    {
        Arena arena;
        return std::string(nameOf(acp::readSettingChange(*store, command, arena).value()->phase));
    }
};

TEST_F(AcpReports, OfItsSettings)
{
    // The answer to loading the session brings the first settings, from which the snapshot arises
    // that `change` needs.
    ASSERT_EQ(line(R"({"jsonrpc":"2.0","id":"korvo-session-load-v1","result":{)" + options("small") + "}}"), "");
    struct Case {
        std::string_view asked;
        std::string answer;
        std::string_view outcome;
        std::string_view model;
    };
    int number = 0;
    // The order matters, as each case starts with the model that the one before has left. An empty
    // result is taken as consent, so "large" is stored from the request itself. Where the result
    // brings options, these decide: in the third case "large" was asked for, the agent says
    // "small", and the outcome is "different". An error leaves the model alone.
    for (const Case& each : {Case{"large", R"("result":{})", "applied", "large"},
                             {"small", R"("result":{)" + options("small") + "}", "applied", "small"},
                             {"large", R"("result":{)" + options("small") + "}", "different", "small"},
                             {"large", R"("error":{"code":-32000,"message":"no"})", "rejected", "small"}}) {
        // Makes c1 to c4; the answer below refers to its command by the id "korvo-config-c1" and
        // so on.
        const std::string command = fmt::format("c{}", ++number);
        change(command, each.asked);
        // `this->` is needed because the local `command` hides the method of the same name.
        inTransaction([&] { return insertCommand(*store, this->command(command, session)); }).value();
        store->execute("UPDATE commands SET state='uncertain'").value(); // as after a crash
        ASSERT_EQ(line(fmt::format(R"({{"jsonrpc":"2.0","id":"korvo-config-{}",{}}})", command, each.answer)), "");
        // Any answer proves that the command had reached the agent, even one that rejects the
        // change, so the doubt is resolved in each case.
        EXPECT_EQ(rows("SELECT state FROM commands WHERE id=?", command), "dispatched");
        EXPECT_EQ(phaseOf(command), each.outcome);
        Arena arena;
        EXPECT_EQ(acp::readAgentState(*store, session, arena).value()->snapshot->options.front().value, each.model);
        // Lifted after a rejection too, or the incarnation would stay blocked.
        EXPECT_EQ(acp::readBarrier(*store, session.incarnation).value(), std::nullopt);
    }
}

// These agents write a message only in pieces.
TEST_F(AcpReports, AreFoundByTheWordsOfWholeMessages)
{
    prompt("first");
    // Sends one piece of a message; the pieces carry no id that would tell which message they
    // belong to.
    const auto say = [&](std::string_view text) {
        EXPECT_EQ(line(fmt::format(R"({{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"s1","update":)"
                                   R"({{"sessionUpdate":"agent_message_chunk","content":{{"type":"text","text":"{}"}})"
                                   R"(}}}}}})",
                                   text)),
                  "");
    };
    say("Look at the Ca");
    // The memory of open items is lost and read back from the store, in the middle of the word
    // "Café". The pieces that follow must still join the message begun before.
    runtime.items = {}; // a new daemon
    runtime.items = readItemMemo(*store, session).value();
    say("f");
    say("é");
    // The end of the turn completes the message, as no piece says that it is the last.
    ASSERT_EQ(line(R"({"jsonrpc":"2.0","id":"korvo-prompt-first","result":{"stopReason":"end_turn"}})"), "");
    events();
    // No single piece contains the word, so it is found only if the whole message was indexed. The
    // search for "cafe" also shows that accents don't matter.
    EXPECT_EQ(rows("SELECT text,role,item,sequence FROM search_messages WHERE search_messages MATCH 'cafe'"),
              "Look at the Café|agent|" + items[1] + "|2");
    // The pieces from before and after the restart belong to the same item.
    EXPECT_EQ(items[3], items[1]);
    // One row for the message and not one for each of its three pieces.
    EXPECT_EQ(rows("SELECT COUNT(*) FROM search_messages"), "1");
}

} // namespace
} // namespace korvo::host
