/*
 * Feeds JSON records through the ingest pass and compares what comes out with what the store then
 * holds. Turns and tools arrive as records, while requests are inserted straight into
 * `provider_requests`, so a test starts an agent, begins a turn, adds what is open and only then
 * sends the ending. What counts is the order of the output, where closing records stand before the
 * one that ends, and the state of the rows afterwards, which may differ from what the output says.
 */
#include "host/ingest/testing/RecordTest.h"

namespace korvo::host {
namespace {

class TurnEnd : public testing::RecordTest {
protected:
    // The row gets the turn that `runtime` holds at the time of the call, so begin the turn first.
    void ask(std::string_view id, std::string_view parent = "", std::string_view state = "pending",
             std::string_view input = "{}", std::string_view kind = "approval")
    {
        store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input,parent,turn,state) "
                       "VALUES(?,?,?,?,?,?,?,?)",
                       session.session.text(), session.incarnation.text(), id, kind, input, parent, runtime.turn, state)
            .value();
    }

    // Sorted by rowid, so a row whose rowid changes moves to the end, as n:2 does below once it's
    // refused.
    std::string requests()
    {
        return rows("SELECT id,state,decision FROM provider_requests WHERE session=? ORDER BY rowid",
                    session.session.text());
    }
};

TEST_F(TurnEnd, ClosesWhatIsOpenBeforeIt)
{
    start(AgentKind::Codex);
    beginTurn("turn-0");
    // Belongs to the turn before, so the end of turn-1 leaves it running.
    record(R"({"kind":"command","tool_id":"old","tool_status":"running"})");
    beginTurn("turn-1");
    record(R"({"kind":"command","tool_id":"t1","tool_status":"running"})");
    record(R"({"kind":"tool_call","tool_id":"done","tool_status":"completed"})");
    record(R"({"kind":"tool_call","tool_id":"task","tool_status":"running","origin":"background"})");
    ask("n:1");
    ask("n:2", "t1");
    // Has a parent like n:2, but isn't pending, so it's closed without being declined.
    ask("n:3", "t1", "uncertain");
    ask("a:followup", "", "pending", R"({"korvoQuestionMode":"followup"})", "question");
    ask("n:4", "", "handled");

    // All three come in one pass. The cancellation of n:1 is already in the output when the turn
    // ends, so it isn't written twice, and the second end finds `turnClosed` set.
    EXPECT_EQ(record(R"({"kind":"approval_cancelled","request_id":"n:1","control_status":"cancelled"})"
                     "\n"
                     R"({"kind":"turn","phase":"finished"})"
                     "\n"
                     R"({"kind":"turn","phase":"finished"})"),
              "approval_cancelled n:1 cancelled\n"
              "command t1 unknown\n"
              "approval_cancelled n:2 cancelled provider_subagent_request_declined\n"
              "approval_cancelled n:3 cancelled\n"
              "turn finished\n"
              "turn finished");
    EXPECT_EQ(tools(), "done|completed\nold|running\nt1|unknown\ntask|running");
    // A closing record by itself changes no row; only the refusal of n:2 does.
    EXPECT_EQ(requests(), "n:1|pending|\nn:3|uncertain|\na:followup|pending|\nn:4|handled|\n"
                          "n:2|refused|{\"id\":2,\"result\":{\"decision\":\"decline\"}}\n")
        << "the agent is told that the sub-agent's request was declined; the others are closed for the person alone";
}

TEST_F(TurnEnd, OfTheWholeSessionClosesEverything)
{
    // Another number for each round, so that the second doesn't find the requests of the first.
    Byte number = 0;
    for (const std::string_view end :
         {R"({"kind":"status","name":"host_stopped","phase":"interrupted"})",
          R"({"kind":"status","name":"korvo-provider-exit","exit_status":0,"phase":"failed"})"}) {
        start(AgentKind::Codex, ++number);
        beginTurn("turn-0");
        record(R"({"kind":"tool_call","tool_id":"task","tool_status":"running","origin":"background"})");
        beginTurn("turn-1");
        record(R"({"kind":"command","tool_id":"t1","tool_status":"pending"})");
        ask("n:2", "t1");
        ask("a:followup", "", "pending", R"({"korvoQuestionMode":"followup"})", "question");
        // The end of a session closes what is left even when the turn already counts as finished.
        slot.agent->tracker.phase = TurnPhase::Finished;

        const std::string told = record(end);
        EXPECT_TRUE(told.contains("tool_call task unknown of turn-0 in the background\n")) << told;
        EXPECT_TRUE(told.contains("command t1 unknown\n")) << told;
        EXPECT_TRUE(told.contains("approval_cancelled n:2 cancelled\napproval_cancelled a:followup cancelled\nstatus "))
            << told;
        EXPECT_TRUE(told.ends_with(" of no turn")) << told;
        EXPECT_EQ(tools(), "t1|unknown\ntask|unknown");
        // Declining is for the end of a turn alone, so even n:2, which has a parent, stays pending
        // here.
        EXPECT_EQ(requests(), "n:2|pending|\na:followup|pending|") << "there is nobody to be told";
    }
}

TEST_F(TurnEnd, IsOnlyWhatEndsThePersonsTurn)
{
    start(AgentKind::OpenCode);
    beginTurn("turn-1");
    record(R"({"kind":"command","tool_id":"t1","tool_status":"running"})");
    // A closing record would add a second line, so output without a line break means that nothing
    // was closed.
    for (const std::string_view going :
         {R"({"kind":"turn","phase":"working"})", R"({"kind":"status","phase":"waiting"})",
          R"({"kind":"turn","phase":"uncertain"})", R"({"kind":"status","phase":"failed","origin":"background"})",
          R"({"kind":"control","phase":"failed"})"})
        EXPECT_FALSE(record(going).contains('\n')) << going;
    EXPECT_EQ(tools(), "t1|running");
    // The same status with the origin `background` ended nothing above.
    EXPECT_EQ(record(R"({"kind":"status","phase":"failed","name":"error"})"),
              "command t1 unknown\nstatus failed error");
}

} // namespace
} // namespace korvo::host
