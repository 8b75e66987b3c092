/*
 * Checks what is logged and what people are told when an agent is stopped. The log is compared
 * whole, and its shape is tried at sizes that must be cut. The sentences are tried with several
 * causes present at once, to pin which of them wins.
 */
#include "host/provider/ProviderFailure.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// The unknown member "my secret" must appear as "unknown" in the shape, and its value not at all.
// The type "user" matches nothing in recordOf, hence the record "unknown".
TEST(ProviderFailure, IsLoggedWithoutAnyOfTheConversation)
{
    const ProviderFailure failure =
        describeFailedLine(Error::InvalidProviderMessage, R"({"type":"user","my secret":"word","message":{}})");
    const FailureContext context{.provider = AgentKind::Claude,
                                 .phase = TurnPhase::Working,
                                 .correlation = "00112233445566778899aabbccddeeff",
                                 .sequence = 7};
    EXPECT_EQ(providerFailureLine(failure, context),
              R"({"event":"provider_protocol_failure","provider":"claude","profile":"claude-code-stream-json",)"
              R"("turn_phase":"working","correlation":"00112233445566778899aabbccddeeff","sequence":7,)"
              R"("stage":"decode","reason":"malformed","record":"unknown","metadata":"none","binding":"none",)"
              R"("relation":"absent","size_bucket":0,"decoder_error":"InvalidProviderMessage",)"
              R"("shape":"message user fields=type,unknown,message","action":"terminate_owned_process"})"
              "\n");
}

TEST(ProviderFailure, FitsItsLogLine)
{
    ProviderFailure failure{.error = "ProviderFailed"};
    // Long enough to push the line over its limit. Each x is one byte and needs no escape in JSON,
    // so a byte cut from the shape is a byte off the line, which lands on exactly 1,024.
    failure.shape = std::string(900, 'x');
    const std::string line = providerFailureLine(failure, {.correlation = "c"});
    EXPECT_EQ(line.size(), 1024u);
    // The end is intact, which shows that the shape was shortened and not the finished line.
    EXPECT_TRUE(line.ends_with("\"terminate_owned_process\"}\n"));
}

TEST(ProviderFailure, DescribesLongLinesWithinBounds)
{
    std::string line = R"({"type":"user")";
    for (int i = 0; i < 100; ++i)
        line += fmt::format(R"(,"member_{}":0)", i);
    // The object is closed only here. Without the brace it wouldn't parse and there would be no
    // shape to measure.
    const ProviderFailure failure = describeFailedLine(Error::Unexpected, line + "}");
    EXPECT_EQ(failure.shape.size(), 496u);
    EXPECT_TRUE(failure.shape.ends_with("..."));
}

TEST(ProviderFailure, TellsThePersonWhy)
{
    struct Case {
        Error error;
        bool isNewer;
        bool isClosed;
        std::string_view name;
        std::string_view text; // a part of it
    };
    // The first row sets both flags and still expects the sub-agent limit. The two rows for a
    // newer agent's long line differ in isClosed, which turns the answer into "protocol_closed".
    constexpr Case cases[]{
        {Error::ProviderSubagentLimit, true, true, "provider_subagent_limit", "more sub-agents than Korvo can track"},
        {Error::ProviderLineLimit, true, false, "provider_unqualified_stop", ": 2000000 bytes of it had arrived"},
        {Error::ProviderLineLimit, false, false, "protocol_error", ": 2000000 bytes of it had arrived"},
        {Error::ProviderLineLimit, true, true, "protocol_closed", "did not exit"},
        {Error::SyntaxError, true, false, "provider_unqualified_stop", "during decode (unknown, SyntaxError). "},
        {Error::SyntaxError, false, false, "protocol_error", "unsupported or incomplete response"},
    };
    // Spaces alone are no JSON object, so the record stays unknown and the shape empty; that is
    // why one expected text ends in a space. The size is what the line limit sentence must quote.
    const std::string line(2'000'000, ' ');
    for (const Case& each : cases) {
        Arena arena;
        const auto record = providerStopRecord(describeFailedLine(each.error, line),
                                               {.isNewer = each.isNewer, .isClosed = each.isClosed}, arena);
        ASSERT_TRUE(record);
        EXPECT_EQ(record->name, each.name);
        EXPECT_TRUE(record->text->contains(each.text)) << *record->text;
        EXPECT_EQ(record->phase, TurnPhase::Failed);
    }
}

} // namespace
} // namespace korvo::host
