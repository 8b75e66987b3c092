#include "host/provider/QuestionForm.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// "id/question/header/flags/label=description…" for each question; the flags are s, m and o.
std::string form(AgentKind agent, std::string_view payload)
{
    Arena arena;
    const auto parsed = parseQuestionForm(agent, json::parse(payload, arena).value());
    if (!parsed)
        return std::string(errorName(parsed.error()));
    std::string text;
    for (const FormQuestion& question : *parsed) {
        text += fmt::format("{}{}/{}/{}/{}{}{}", text.empty() ? "" : " ", question.id, question.question,
                            question.header, question.isSecret ? "s" : "", question.multiSelect ? "m" : "",
                            question.allowsOther ? "o" : "");
        for (const FormOption& option : question.options)
            text += fmt::format("/{}={}", option.label, option.description);
    }
    return text;
}

std::string questions(std::string_view list, std::string_view more = "")
{
    return fmt::format(R"({{"questions":[{}]{}}})", list, more);
}

TEST(QuestionForm, ReadsWhatEachAgentAsks)
{
    using enum AgentKind;
    const std::string tool = R"(,"korvoQuestionMode":"tool")";
    const std::string followup = R"(,"korvoQuestionMode":"followup")";
    const struct {
        AgentKind agent;
        std::string payload;
        std::string form;
    } cases[] = {
        {Claude,
         questions(R"({"question":"Q","header":"H","multiSelect":true,"options":[{"label":"a","description":"d"},)"
                   R"({"label":"b"}]},{"id":"i","question":"Q","isSecret":true})"),
         "Q/Q/H/mo/a=d/b= i/Q//so"},
        {Claude, questions(R"({"question":"Q"},{"question":"Q"})"), "InvalidProviderQuestion"},
        {Claude, questions(R"({"question":"Q","isSecret":"yes"})"), "InvalidProviderQuestion"},
        {Claude, questions(R"({"question":"Q","header":")" + std::string(257, 'h') + "\"}"), "InvalidProviderQuestion"},
        {Claude, questions(R"({"question":"a\u0000b"})"), "InvalidProviderQuestion"},
        {Claude, questions(R"({"question":""})"), "InvalidProviderQuestion"},
        {Claude, questions(R"({"question":1})"), "InvalidProviderField"},
        {Claude, questions("{}"), "MissingProviderField"},
        {Claude, questions("1"), "InvalidProviderMessage"},
        {Claude, questions(""), "InvalidProviderQuestion"},
        {Claude, "[]", "InvalidProviderMessage"},
        {Codex, questions(R"({"question":"Q","options":[{"label":"a"}]})", tool), "Q/Q///a="},
        {Codex, questions(R"({"question":"Q","options":[],"isOther":true})", tool), "Q/Q//o"},
        {Codex, questions(R"({"question":"Q","options":null})", tool), "Q/Q//o"},
        {Codex, questions(R"({"question":"Q","options":[{"label":"a"}],"isSecret":true})", followup), "Q/Q//so/a="},
        {Codex, questions(R"({"question":"Q"})"), "MissingProviderField"},
        {Codex, questions(R"({"question":"Q"})", R"(,"korvoQuestionMode":"x")"), "UnsupportedProviderVariant"},
        {OpenCode, questions(R"({"question":"Q","multiSelect":true})"), "Q/Q//mo"},
        {OpenCode, questions(R"({"question":"Q","isOther":false})"), "Q/Q//"},
        {Acp, questions(R"({"question":"Q"})"), "InvalidProviderQuestion"},
    };
    for (const auto& [agent, payload, expected] : cases)
        EXPECT_EQ(form(agent, payload), expected) << payload;
}

TEST(QuestionForm, HoldsAtMost32Questions)
{
    std::string list;
    for (int number = 0; number < 32; ++number)
        list += fmt::format(R"({}{{"question":"{}"}})", number == 0 ? "" : ",", number);
    EXPECT_TRUE(form(AgentKind::Claude, questions(list)).ends_with("31/31//o"));
    EXPECT_EQ(form(AgentKind::Claude, questions(list + R"(,{"question":"x"})")), "InvalidProviderQuestion");
}

} // namespace
} // namespace korvo::host
