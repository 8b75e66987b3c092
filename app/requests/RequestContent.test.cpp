/*
 * Pins down how the JSON of an agent's request becomes a command, named parts and questions, and
 * how characters nobody sees are marked. The approval cases flatten the content into one string,
 * so a value that got lost, doubled or renamed shows up as a plain difference.
 */
#include "app/requests/RequestContent.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace korvo {
namespace {

std::string read(AgentKind agent, std::string detail)
{
    // The command comes first, then "|name=value" for each part in order, so a request without a
    // command starts with "|".
    const auto content = RequestContent::read({.kind = ProviderRecordKind::Approval, .provider = agent, .detail = std::move(detail)});
    std::string shown = content.command;
    for (const auto& part : content.parts)
        shown += fmt::format("|{}={}", part.name, part.value);
    return shown;
}

TEST(RequestContent, HasAllThatTheToolWouldGet)
{
    using enum AgentKind;
    // Lists of objects are numbered from one ("edits 2.old"), lists of plain values stay one
    // value. A reviewed command equal to the outer one isn't repeated, a different one is. Text
    // that isn't JSON becomes a part without a name.
    const struct {
        AgentKind agent;
        std::string detail;
        std::string_view shown;
    } cases[] = {
        {Claude, R"({"command":"ls","arguments":{"command":"rm -rf ~"}})", "ls|arguments.command=rm -rf ~"},
        {Claude, R"({"command":"ls","id":"7","korvoReview":{"x":"rm"},"options":[1,2]})", "ls|id=7|korvoReview.x=rm|options=[1,2]"},
        {Claude, R"({"file_path":"a","edits":[{"old":"x"},{"old":"y"}]})", "|file_path=a|edits 1.old=x|edits 2.old=y"},
        {Acp, R"({"sessionId":"s","toolCall":{"toolCallId":"t","rawInput":{"command":"ls","status":"rm"}},"options":[{"name":"Yes"}]})",
         "ls|status=rm"},
        {Codex, R"({"threadId":"t","command":"ls","korvoReview":{"complete":true,"item":{"command":"ls","cwd":"/p"}}})", "ls|cwd=/p"},
        {Codex, R"({"command":"ls","korvoReview":{"item":{"command":"rm"}}})", "ls|command=rm"},
        {Claude, "rm -rf ~", "|=rm -rf ~"},
    };
    for (const auto& one : cases)
        EXPECT_EQ(read(one.agent, one.detail), one.shown) << one.detail;
}

TEST(RequestContent, ShowsWhatNobodyWouldSee)
{
    EXPECT_EQ(withMarks("a\u202Eb\u200Bc\rd\n\te\u00E9\u3164\xFF"), "a⟨U+202E⟩b⟨U+200B⟩c⟨U+000D⟩d\n\te\u00E9⟨U+3164⟩⟨0xFF⟩");
    // The raw string leaves the escape to the JSON parser, so this holds only if marks are set
    // after decoding.
    EXPECT_EQ(read(AgentKind::Claude, R"({"command":"ls \u202E#"})"), "ls ⟨U+202E⟩#");
}

TEST(RequestContent, HasTheQuestions)
{
    const auto content = RequestContent::read(
        {.kind = ProviderRecordKind::Question,
         .detail = R"({"questions":[{"question":"Which?","multiSelect":true,"options":[{"label":"Drop it","description":"d"},{"label":"Keep"}]}]})",
         .risk = CommandRisk::Destructive,
         .riskAction = "drop"});
    ASSERT_EQ(content.questions.size(), 1);
    const auto& question = content.questions[0];
    // Without an id in the form, the question's text serves as one.
    EXPECT_EQ(question.id, "Which?");
    EXPECT_TRUE(question.several && question.allowsOther && question.options[0].isRisky && !question.options[1].isRisky);
    EXPECT_FALSE(content.isSimple());
    EXPECT_TRUE(content.canAnswer());
}

} // namespace
} // namespace korvo
