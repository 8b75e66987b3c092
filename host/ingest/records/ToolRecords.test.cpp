/*
 * Sends tool records through the whole chain and checks both what is told and what is kept in the
 * tables. The cases follow a tool's life: how two statuses merge, how many tools may be open, what
 * happens without a turn, and how partial updates are filled in from the stored tool. The last one
 * watches the step that the session shows. Most cases begin a turn first, since a tool without one
 * is an error for OpenCode.
 */
#include "host/ingest/testing/RecordTest.h"

namespace korvo::host {
namespace {

class ToolRecords : public testing::RecordTest {
protected:
    std::string tool(std::string_view status, std::string_view kind = "command", std::string_view id = "t1")
    {
        return record(fmt::format(R"({{"kind":"{}","tool_id":"{}","tool_status":"{}"}})", kind, id, status));
    }

    // Gives number, kind, title and tool id of the present step, with bars between them.
    std::string step() { return rows("SELECT step_number,step_kind,step_title,step_tool FROM provider_sessions"); }
};

TEST_F(ToolRecords, EndOnceUnlessNobodySawIt)
{
    struct Case {
        std::string_view first;
        std::string_view then;
        std::string_view stored; // or the error
    };
    // An open status gives way to whatever comes next. A final one stays when an open one or
    // `unknown` follows, so completed then running is still completed. Only `unknown` can still
    // turn into another final status, and two different known ends are a conflict.
    constexpr Case cases[]{
        {"pending", "running", "running"},     {"running", "completed", "completed"},
        {"completed", "completed", "completed"}, {"completed", "running", "completed"},
        {"completed", "unknown", "completed"}, {"unknown", "completed", "completed"},
        {"unknown", "running", "unknown"},     {"completed", "failed", "ToolOutcomeConflict"},
        {"denied", "completed", "ToolOutcomeConflict"},
    };
    start(AgentKind::OpenCode);
    int number = 0;
    for (const Case& test : cases) {
        // A new turn for each case, because a tool is kept by its turn and t1 would otherwise
        // carry its status over.
        beginTurn(fmt::format("turn-{}", ++number));
        tool(test.first);
        const std::string told = tool(test.then);
        const bool fails = test.stored == "ToolOutcomeConflict";
        EXPECT_EQ(told, fails ? std::string(test.stored) : fmt::format("command t1 {}", test.stored))
            << test.first << " " << test.then;
        // After a conflict the row still has the first status.
        EXPECT_EQ(rows("SELECT status FROM provider_tools WHERE turn=?", runtime.turn),
                  fails ? test.first : test.stored);
    }
}

TEST_F(ToolRecords, AreBoundedWhileTheyAreOpen)
{
    start(AgentKind::OpenCode);
    beginTurn("turn-1");
    for (int number = 0; number < 32; ++number)
        EXPECT_EQ(tool("running", "tool_call", fmt::format("t{}", number)), fmt::format("tool_call t{} running", number));
    // The 33rd open tool is told like the others, but the count below stays at 32.
    EXPECT_EQ(tool("pending", "tool_call", "one-more"), "tool_call one-more pending");
    EXPECT_EQ(tool("running", "tool_call", "one-more"), "tool_call one-more running");
    EXPECT_EQ(rows("SELECT COUNT(*) FROM provider_tools WHERE status IN ('pending','running')"), "32");
    EXPECT_EQ(tool("completed", "tool_call", "over-at-once"), "tool_call over-at-once completed");
    // The end of t7 makes room for one open tool, which `next` takes.
    EXPECT_EQ(tool("completed", "tool_result", "t7"), "tool_result t7 completed");
    EXPECT_EQ(tool("running", "tool_call", "next"), "tool_call next running");
    // A result whose tool has no row leaves none, so the completed row checked below shows that
    // one-more had been stored despite the lack of room.
    EXPECT_EQ(tool("completed", "tool_result", "one-more"), "tool_result one-more completed");
    EXPECT_TRUE(tools().contains("next|running\none-more|completed\n"));

    // Sets the counter by hand instead of storing that many tools. From here on a new tool is
    // still told but gets no row.
    store->execute("UPDATE provider_authority_counts SET count=65536 WHERE kind='tools'").value();
    EXPECT_EQ(tool("completed", "tool_call", "too-many"), "tool_call too-many completed");
    EXPECT_FALSE(tools().contains("too-many"));
    EXPECT_EQ(tool("completed", "tool_call", "t8"), "tool_call t8 completed") << "it has its row already";
}

TEST_F(ToolRecords, NeedATurn)
{
    start(AgentKind::OpenCode);
    EXPECT_EQ(tool("running"), "MissingProviderIdentity");
    beginTurn("turn-1");
    EXPECT_EQ(record(R"({"kind":"command","tool_id":"t1","tool_status":"running","turn_id":"turn-0"})"),
              "WrongProviderTurn");
    // The historical scope gets it past the check of the turn, but a tool that isn't stored can't
    // begin in an old turn.
    EXPECT_EQ(
        record(R"({"kind":"command","tool_id":"t1","tool_status":"running","turn_id":"turn-0","scope":"historical"})"),
        "ProviderTurnMismatch");
    EXPECT_EQ(tool("completed", "tool_result"), "tool_result t1 completed");
    EXPECT_EQ(tools(), "") << "a result whose call isn't known leaves no tool";
}

TEST_F(ToolRecords, OfACPKeepWhatAnUpdateLeavesOut)
{
    start(AgentKind::Acp);
    const auto update = [&](std::string_view members) {
        return say(fmt::format(R"({{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"s1","update":)"
                               R"({{"sessionUpdate":"tool_call_update","toolCallId":"t1",{}}}}}}})",
                               members));
    };
    // No turn has begun, so this passes as a replay and returns before a row is written.
    EXPECT_EQ(update(R"("kind":"execute","status":"completed")"), "command t1 completed") << "of a loaded conversation";
    EXPECT_EQ(tools(), "");

    beginTurn("turn-1");
    // Nothing is stored yet and no status was told, so it begins as pending.
    EXPECT_EQ(update(R"("title":"Run tests","kind":"execute")"), "command t1 pending Run tests");
    EXPECT_EQ(update(R"("status":"in_progress")"), "command t1 running") << "its text stands in an earlier record";
    // Neither kind nor status is named here, so both come from the stored tool.
    EXPECT_EQ(update(R"("content":[])"), "command t1 running");
    EXPECT_EQ(step(), "1|command|Run tests|t1");
    // A kind that is named replaces the stored one, so the command becomes a file edit.
    EXPECT_EQ(update(R"("kind":"edit","status":"completed","title":"Write")"), "file_edit t1 completed Write");
    EXPECT_EQ(tools(), "t1|completed");
}

TEST_F(ToolRecords, TellWhatTheAgentIsBusyWith)
{
    struct Case {
        std::string_view record;
        std::string_view step; // after it
    };
    // The number rises when another tool begins, from a to b to c. A repeat of the same tool keeps
    // it, though a new path changes the title, as with /etc/motd. The end of a doesn't bring its
    // step back, and d has a parent tool, so it leaves the step of c in place. Spaces in a command
    // are drawn together, and a path inside the project is shown without the project's folder.
    constexpr Case cases[]{
        {R"({"kind":"command","tool_id":"a","tool_status":"running","data":{"cmd":"ls  -la"}})", "1|command|ls -la|a"},
        {R"({"kind":"command","tool_id":"a","tool_status":"running","data":{"cmd":"ls  -la"}})", "1|command|ls -la|a"},
        {R"({"kind":"file_edit","tool_id":"b","tool_status":"running","data":{"path":"/home/me/project/a.c"}})",
         "2|edit|a.c|b"},
        {R"({"kind":"command","tool_id":"a","tool_status":"completed","data":{"cmd":"ls"}})", "2|edit|a.c|b"},
        {R"({"kind":"tool_call","tool_id":"c","tool_status":"running","name":"Read","data":{"path":"/etc/hosts"}})",
         "3|tool|Read /etc/hosts|c"},
        {R"({"kind":"tool_call","tool_id":"c","tool_status":"running","name":"Read","data":{"path":"/etc/motd"}})",
         "3|tool|Read /etc/motd|c"},
        {R"({"kind":"tool_call","tool_id":"d","tool_status":"running","name":"Read","parent_tool_id":"c"})",
         "3|tool|Read /etc/motd|c"},
    };
    start(AgentKind::OpenCode);
    beginTurn("turn-1");
    for (const Case& test : cases) {
        record(test.record);
        EXPECT_EQ(step(), test.step) << test.record;
    }
}

} // namespace
} // namespace korvo::host
