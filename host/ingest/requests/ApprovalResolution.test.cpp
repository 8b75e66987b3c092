/*
 * Checks both uses of a stored resolution. Texts are read and written again, which shows the
 * defaults and the fixed order of members, or else the name of the error; resolutions built by
 * hand are turned into the record that a client would get.
 */
#include "host/ingest/requests/ApprovalResolution.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// The record as it would be written again.
std::string readAndWrite(std::string_view text)
{
    Arena arena;
    const auto resolution = readApprovalResolution(text, arena);
    return resolution ? writeApprovalResolution(*resolution).value() : std::string(errorName(resolution.error()));
}

TEST(ApprovalResolution, HasAStrictForm)
{
    // Doubled braces are literal ones for `fmt::format`; only the single pair takes the decision.
    const auto decided = [](std::string_view decision) {
        return fmt::format(
            R"({{"device":null,"local":false,"answer":null,"decision":{},"shape":null,"automatic":false}})", decision);
    };
    // Outcomes are read as numbers and written as names: 2 comes back as "refused", while 4 and
    // the text "Refused" are turned down. Unknown and repeated members are errors too.
    const std::pair<std::string_view, std::string> cases[] = {
        {"{}", decided("null")},
        {R"({"decision":null})", decided("null")},
        {R"({"decision":{}})", decided(R"({"grant":"own-agents","outcome":"delivered","rule":"own tree"})")},
        {R"({"decision":{"outcome":2}})", decided(R"({"grant":"own-agents","outcome":"refused","rule":"own tree"})")},
        {R"({"automatic":true,"shape":"s","answer":"a","local":true,"device":"d"})",
         R"({"device":"d","local":true,"answer":"a","decision":null,"shape":"s","automatic":true})"},
        {R"({"decision":{"outcome":"Refused"}})", "CorruptStorage"},
        {R"({"decision":{"outcome":4}})", "CorruptStorage"},
        {R"({"local":1})", "CorruptStorage"},
        {R"({"extra":0})", "CorruptStorage"},
        {R"({"local":true,"local":true})", "CorruptStorage"},
        {"", "CorruptStorage"},
    };
    for (const auto& [text, written] : cases)
        EXPECT_EQ(readAndWrite(text), written) << text;
}

TEST(ApprovalResolution, TellsClientsWhoDecided)
{
    // Gives who decided, whether locally, the answer and the text, with "-" for what is absent.
    const auto told = [](const ApprovalResolution& resolution, RequestOutcome outcome) {
        ProviderRecord record{.text = "text"};
        fillApprovalOutcome(record, decisionOf(resolution, outcome));
        return fmt::format("{} {} {} {}", record.decidedBy.value_or("-"), record.decidedLocally.value(),
                           record.answer.value_or("-"), *record.text);
    };
    const DecidingGrant policy{.grant = "policy rules", .outcome = GrantOutcome::Refused, .rule = "ask the person"};
    const auto denied = [](std::string_view rule) {
        return ApprovalResolution{.local = true, .decision = DecidingGrant{"owner", GrantOutcome::Refused, rule}};
    };
    EXPECT_EQ(told({.decision = policy, .automatic = true}, RequestOutcome::Approved), "policy rules false - text");
    EXPECT_EQ(told({.device = "phone", .answer = "42"}, RequestOutcome::Answered), "phone false 42 text");
    // The grant "owner" isn't told, since the resolution isn't automatic, but its rule replaces
    // the text.
    EXPECT_EQ(told(denied("not now"), RequestOutcome::Denied), "- true - not now");
    // This rule counts as no reason, so the text of the record stays.
    EXPECT_EQ(told(denied("person denied"), RequestOutcome::Denied), "- true - text");
}

} // namespace
} // namespace korvo::host
