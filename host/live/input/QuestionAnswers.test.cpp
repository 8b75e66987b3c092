/*
 * These tests run answers through checkQuestionAnswers and compare what showAnswers makes of them,
 * or the name of the error. Most cases use one form of two questions and differ from a good set of
 * answers in a single point, so each error has one cause. The last test covers the way back, from
 * a parsed payload to the one that the agent receives.
 */
#include "host/live/input/QuestionAnswers.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// The two questions are opposites: the first takes several selections but only from its options,
// the second takes any words but no more than one selection.
QuestionForm form()
{
    return {{.id = "color", .question = "Which?", .options = {{"red", ""}, {"blue", ""}}, .multiSelect = true},
            {.id = "why", .question = "Why?", .allowsOther = true}};
}

std::string check(const QuestionForm& questions, const GivenAnswers& given)
{
    const auto answers = checkQuestionAnswers(questions, given);
    return answers ? showAnswers(questions, *answers) : std::string(errorName(answers.error()));
}

TEST(QuestionAnswers, EachQuestionGetsOneGoodAnswer)
{
    using Texts = std::vector<std::string_view>;
    const Texts both{"red", "blue"};
    const Texts twice{"red", "red"};
    // A list that is there but empty, unlike the {} of other cases, which means no list at all.
    // The first gives InvalidQuestionChoice, the second InvalidInput.
    const Texts none;
    // Exactly the limit, so one more byte has to fail.
    const std::string longest(16'384, 'x');
    const std::string tooLong = longest + 'x';
    const QuestionAnswer why{"why", "because", {}};
    const struct {
        std::string_view about;
        std::vector<QuestionAnswer> answers;
        std::string expected;
    } cases[] = {
        {"selections are joined, and the order is the form's", {why, {"color", "", both}}, "red, blue\nbecause"},
        {"a text may name an option", {{"color", "blue", {}}, why}, "blue\nbecause"},
        {"one is missing", {why}, "IncompleteAnswers"},
        {"not offered", {{"color", "green", {}}, why}, "InvalidQuestionChoice"},
        {"the same twice", {{"color", "", twice}, why}, "InvalidQuestionChoice"},
        {"nothing selected", {{"color", "", none}, why}, "InvalidQuestionChoice"},
        {"more than may be selected", {{"color", "red", {}}, {"why", "", both}}, "InvalidQuestionChoice"},
        {"text and selections", {{"color", "red", both}, why}, "InvalidInput"},
        {"neither", {{"color", "", {}}, why}, "InvalidInput"},
        {"answered twice", {{"color", "red", {}}, why, why}, "InvalidInput"},
        {"the longest text", {{"color", "red", {}}, {"why", longest, {}}}, "red\n" + longest},
        {"a longer one", {{"color", "red", {}}, {"why", tooLong, {}}}, "InvalidInput"},
        {"not UTF-8", {{"color", "red", {}}, {"why", "\xff", {}}}, "InvalidInput"},
    };
    // The empty first member leaves out the single text, so every case goes through the list of
    // answers.
    for (const auto& [about, answers, expected] : cases)
        EXPECT_EQ(check(form(), {{}, answers}), expected) << about;
}

TEST(QuestionAnswers, PlainTextAnswersAFormWithOneQuestion)
{
    QuestionForm one = form();
    one.pop_back();
    const std::vector<QuestionAnswer> answers{{"color", "red", {}}};
    EXPECT_EQ(check(one, {"red", {}}), "red");
    // One text can't answer two questions, even though it would suit the first.
    EXPECT_EQ(check(form(), {"red", {}}), "IncompleteAnswers");
    EXPECT_EQ(check(one, {"red", answers}), "InvalidInput");
    EXPECT_EQ(check(one, {}), "InvalidInput");

    one.front().isSecret = true;
    EXPECT_EQ(check(one, {"red", {}}), "HostSecretRequired");
    const std::vector<std::string_view> chosen{"red"};
    // A secret question still accepts a selection, as only words are refused. What is shown is the
    // mask and not the chosen label.
    EXPECT_EQ(check(one, {{}, std::vector<QuestionAnswer>{{"color", "", chosen}}}), "•••");
}

TEST(QuestionAnswers, TheAgentGetsItsFormBackWithTheAnswers)
{
    Arena arena;
    // The old answers have to go, while 1.0 must not turn into 1 and the null member must survive.
    // The question has no id of its own; its text "a" becomes the key of the answer.
    const json::Value asked =
        json::parse(R"({"answers":{"old":1},"questions":[{"question":"a","n":1.0}],"more":null})", arena).value();
    const QuestionForm questions = parseQuestionForm(AgentKind::Claude, asked).value();
    EXPECT_EQ(writeAnsweredPayload(asked, questions, std::vector<std::string>{"b"}).value(),
              R"({"questions":[{"question":"a","n":1.0}],"more":null,"answers":{"a":"b"}})");
}

} // namespace
} // namespace korvo::host
