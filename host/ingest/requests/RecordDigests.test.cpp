/*
 * Pins down what the digests depend on and what they ignore. JSON is compared with a literal
 * canonical text and in pairs of equal and unequal values; replies and messages are changed one
 * step at a time and compared with the digest from before.
 */
#include "host/ingest/requests/RecordDigests.h"

#include "base/Hash.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

RecordDigest digestOf(std::string_view json)
{
    Arena arena;
    return jsonDigest(json::parse(json, arena).value());
}

TEST(RecordDigests, ComeFromWhatJsonSays)
{
    // They are stored: this text may never change.
    EXPECT_EQ(digestOf(R"({"b":[1,2],"a":"x\u0041/","c":{},"aa":null})"),
              digest<Sha256>(R"({"a":"xA/","aa":null,"b":[1,2,],"c":{},})"));

    // "-0.050" collects the digits "050" with exponent -3, which reduce to "5" with -2, just as
    // "-5E-2" gives. The long pair is beyond 64-bit integers and the precision of a double, so it
    // passes only while numbers are handled as text.
    const std::pair<std::string_view, std::string_view> same[] = {
        {"1", "1.0"},    {"100", "1e2"},  {"-0.050", "-5E-2"},
        {"0", "-0.0e9"}, {"0.1", "1e-1"}, {"123456789012345678901234567890", "1.2345678901234567890123456789e+29"},
    };
    for (const auto& [one, other] : same)
        EXPECT_EQ(digestOf(one), digestOf(other)) << one;
    // Each pair differs in one thing that must count: order, type, sign, size or nesting.
    const std::pair<std::string_view, std::string_view> different[] = {
        {"[1,2]", "[2,1]"}, {"1", R"("1")"}, {"1", "-1"},         {"1", "10"},
        {"0.1", "0.01"},    {"[[1]]", "[1]"}, {"null", "false"}, {"[]", "{}"},
    };
    for (const auto& [one, other] : different)
        EXPECT_NE(digestOf(one), digestOf(other)) << one;
}

TEST(RecordDigests, TellHowAReplyEnded)
{
    ProviderRecord reply{.provider = AgentKind::Codex, .controlStatus = ControlStatus::Success, .data = {R"({"a":1})"}};
    const RecordDigest success = providerOutcomeDigest(reply).value();
    // Other spacing and another spelling of the number, but the same content.
    reply.data = {R"({ "a": 1.0 })"};
    EXPECT_EQ(providerOutcomeDigest(reply).value(), success);
    reply.controlStatus = ControlStatus::Failed;
    EXPECT_NE(providerOutcomeDigest(reply).value(), success);
    reply.controlStatus = ControlStatus::Success;
    // From here on the record's own digest stands in for its data, so even taking the data away
    // changes nothing.
    reply.lifecycleDigest = std::array<char, 32>{'d'};
    const RecordDigest named = providerOutcomeDigest(reply).value();
    EXPECT_NE(named, success);
    reply.data = {};
    EXPECT_EQ(providerOutcomeDigest(reply).value(), named);
}

TEST(RecordDigests, KnowAMessageOfClaudeCodeAgain)
{
    const ProviderRecord message{.provider = AgentKind::Claude,
                                 .kind = ProviderRecordKind::Message,
                                 .sessionId = "s",
                                 .turnId = "t1",
                                 .eventId = "e1",
                                 .messageId = "m",
                                 .blockIndex = 0,
                                 .role = MessageRole::Assistant,
                                 .text = "hello"};
    // The members changed next may differ when the same message arrives again; none of them goes
    // into the digest.
    ProviderRecord again = message;
    again.turnId = "t2";
    again.eventId = "e2";
    again.contentId = "c";
    again.origin = RecordOrigin::Human;
    again.at = 1;
    EXPECT_EQ(claudeCompletionDigest(again).value(), claudeCompletionDigest(message).value());
    // Each change is applied to a fresh copy of the message, so it has to alter the digest by
    // itself. Removing the text and adding data also cover the markers for members that are
    // present.
    const auto changes = std::to_array<void (*)(ProviderRecord&)>({
        [](ProviderRecord& record) { record.text = "hello!"; },
        [](ProviderRecord& record) { record.text.reset(); },
        [](ProviderRecord& record) { record.data = {"1"}; },
        [](ProviderRecord& record) { record.blockIndex = 1; },
        [](ProviderRecord& record) { record.parentToolId = "p"; },
        [](ProviderRecord& record) { record.kind = ProviderRecordKind::Reasoning; },
    });
    for (const auto change : changes) {
        ProviderRecord other = message;
        change(other);
        EXPECT_NE(claudeCompletionDigest(other).value(), claudeCompletionDigest(message).value());
    }
}

} // namespace
} // namespace korvo::host
