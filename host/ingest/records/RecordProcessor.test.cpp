/*
 * Feeds whole batches to the record stages and compares the short text that comes back, either the
 * records told or the name of the error. The cases cover which turn a record ends up with, that a
 * failed batch leaves no rows behind, and that truncation numbers survive the loss of the record
 * that brought them.
 */
#include "host/ingest/testing/RecordTest.h"

namespace korvo::host {
namespace {

class RecordProcessor : public testing::RecordTest {};

// `count` has to be at least 1, since it's lowered before it's compared with zero.
std::string repeated(std::string_view record, std::size_t count)
{
    std::string records(record);
    while (--count > 0)
        records.append("\n").append(record);
    return records;
}

TEST_F(RecordProcessor, GivesEachRecordItsTurn)
{
    struct Case {
        std::string_view record;
        std::string_view told;
    };
    constexpr Case cases[]{
        {R"({"kind":"status"})", "status"},
        {R"({"kind":"status","turn_id":"turn-1"})", "status"},
        {R"({"kind":"status","scope":"session"})", "status of no turn"},
        {R"({"kind":"status","turn_id":"turn-0"})", "WrongProviderTurn"},
        {R"({"kind":"status","turn_id":"turn-0","scope":"historical"})", "status of turn-0"},
        {R"({"kind":"status","name":"host_stopped"})", "status host_stopped"},
    };
    start(AgentKind::OpenCode);
    EXPECT_EQ(record(""), "");
    EXPECT_EQ(record(R"({"kind":"status"})"), "status") << "there is no turn yet";
    beginTurn("turn-1");
    for (const Case& test : cases)
        EXPECT_EQ(record(test.record), test.told) << test.record;
    // In these three phases the turn is over, so the same record that belonged to turn-1 above now
    // stays without one.
    for (const TurnPhase phase : {TurnPhase::Finished, TurnPhase::Failed, TurnPhase::Interrupted}) {
        slot.agent->tracker.phase = phase;
        EXPECT_EQ(record(R"({"kind":"status","name":"host_stopped"})"), "status host_stopped of no turn");
    }
}

TEST_F(RecordProcessor, StoresAllOfABatchOrNothing)
{
    start(AgentKind::OpenCode);
    beginTurn("turn-1");
    const std::string_view tool = R"({"kind":"command","tool_id":"t1","tool_status":"running"})";
    EXPECT_EQ(record(fmt::format("{}\n{}", tool, R"({"kind":"status","turn_id":"turn-0"})")), "WrongProviderTurn");
    // The tool and 64 statuses make 65 records, one more than a batch may put out.
    EXPECT_EQ(record(fmt::format("{}\n{}", tool, repeated(R"({"kind":"status"})", 64))), "ProviderEventLimit");
    // The tool came first in both batches and was fine by itself, so its row has to be gone with
    // the failure.
    EXPECT_EQ(tools(), "");
    // Exactly 64 records still fit, and 63 line breaks part them.
    EXPECT_EQ(std::ranges::count(record(repeated(R"({"kind":"status"})", 64)), '\n'), 63);
}

// What was cut from a line is told by its first record, and that may be left out.
TEST_F(RecordProcessor, TellsWhatWasCut)
{
    start(AgentKind::Claude);
    const std::string_view cut = R"("truncated_values":[{"start":1,"end":9,"decoded_bytes":8,"kept_bytes":2}])";
    record(fmt::format(R"({{"kind":"status","scope":"session","name":"tool_progress","provider_record_bytes":99,{}}})"
                       "\n"
                       R"({{"kind":"status","name":"other"}})"
                       "\n"
                       R"({{"kind":"status","name":"long","truncated_values":[]}})",
                       cut));
    EXPECT_EQ(std::ranges::count(written(), '\n'), 2);
    // The search begins at the first line break, because the numbers belong to the record named
    // long, whose own list is empty, and not to the one before it, which has no list.
    EXPECT_TRUE(written().substr(written().find('\n')).contains(fmt::format(R"("provider_record_bytes":99,{})", cut)))
        << written();
}

} // namespace
} // namespace korvo::host
