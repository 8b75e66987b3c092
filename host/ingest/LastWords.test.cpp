/*
 * Feeds raw lines of agent output to the ingestion and reads back what it leaves in the `outcome`
 * column. Messages come in three shapes: whole ones, stream events with deltas, and ACP chunks. A
 * turn ends by the agent's own result or by a record of the host, and the outcome is checked after
 * that.
 */
#include "host/ingest/testing/IngestionTest.h"

// What a list of sessions shows of a turn's end.
namespace korvo::host {
namespace {

class LastWords : public testing::IngestionTest {
protected:
    std::string outcome() { return rows("SELECT outcome FROM provider_sessions"); }

    // `members` goes in right after the uuid, so it must begin with a comma unless it is empty.
    // `text` isn't escaped: a `\n` in a raw literal reaches the parser as a JSON escape. The
    // message id follows from the event, as "e1" gives "m-e1", so two events are two messages.
    void say(std::string_view event, std::string_view members, std::string_view text)
    {
        EXPECT_EQ(line(fmt::format(R"({{"type":"assistant","session_id":"s1","uuid":"{0}"{1},"message":{{"id":"m-{0}",)"
                                   R"("role":"assistant","content":[{{"type":"text","text":"{2}"}}]}}}})",
                                   event, members, text)),
                  "");
    }

    void stream(std::string_view event)
    {
        EXPECT_EQ(line(fmt::format(R"({{"type":"stream_event","session_id":"s1","uuid":"u{}","event":{}}})", ++events_,
                                   event)),
                  "");
    }

    void chunk(std::string_view kind, std::string_view text)
    {
        EXPECT_EQ(line(fmt::format(R"({{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"s1","update":)"
                                   R"({{"sessionUpdate":"{}","content":{{"type":"text","text":"{}"}}}}}}}})",
                                   kind, text)),
                  "");
    }

private:
    int events_ = 0;
};

TEST_F(LastWords, AreTheEndOfTheAgentsLastMessage)
{
    start();
    prompt("first");
    say("e1", "", "I look");
    say("e2", "", R"(All is well.\n\nNothing to do.)");
    // Two messages are in, but the turn still runs.
    EXPECT_EQ(outcome(), "");
    endTurn();
    EXPECT_EQ(outcome(), "All is well.\nNothing to do.");

    prompt("second"); // is cut off
    stream(R"({"type":"message_start","message":{"id":"m1","role":"assistant","content":[],"model":"x"}})");
    stream(R"({"type":"content_block_start","index":0,"content_block":{"type":"text","text":""}})");
    for (const std::string_view piece : {"Half ", "an answer"})
        stream(fmt::format(R"({{"type":"content_block_delta","index":0,"delta":{{"type":"text_delta","text":"{}"}}}})",
                           piece));
    // No event has closed the message, so what had streamed in by the exit must count.
    hostRecord("exit", {.kind = ProviderRecordKind::Status, .exitStatus = 1, .name = "exited"});
    EXPECT_EQ(outcome(), "Half an answer");
}

TEST_F(LastWords, AreNoneInATurnWithoutAny)
{
    start();
    prompt("first");
    say("e1", "", "Hello");
    endTurn();
    prompt("second");
    endTurn("error_max_turns");
    // "Hello" belongs to the turn before and must not carry over.
    EXPECT_EQ(outcome(), "");
}

TEST_F(LastWords, MayComeInPieces)
{
    start(AgentKind::Acp);
    prompt("first");
    chunk("agent_message_chunk", "I look");
    chunk("agent_thought_chunk", "Hm");
    for (const std::string_view piece : {"All ", "is ", "well."})
        chunk("agent_message_chunk", piece);
    hostRecord("end", {.kind = ProviderRecordKind::Turn, .phase = TurnPhase::Finished});
    EXPECT_EQ(outcome(), "All is well.");
}

} // namespace
} // namespace korvo::host
