/*
 * Keeps what a person picks and types, and turns it into answers. pick and write check the place
 * against the questions asked and make room in given; answers then builds one answer for each
 * question, in their order. isComplete judges those same answers, so what it lets through is what
 * gets sent.
 */
#include "app/requests/AnswerDraft.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace korvo {
namespace {

// In bytes, before trimming; a text of exactly this size still passes.
constexpr std::size_t longest = 16'384;

std::string trimmed(std::string_view text)
{
    constexpr std::string_view blanks = " \t\r\n";
    const std::size_t first = text.find_first_not_of(blanks);
    return first == text.npos ? "" : std::string(text.substr(first, text.find_last_not_of(blanks) - first + 1));
}

// With several answers, the typed text joins the picked labels unless it equals one of them. With
// one answer, typed text wins over the picked option.
AnswerDraft::Answer answerOf(const RequestContent::Question& question, const AnswerDraft::Given& given)
{
    AnswerDraft::Answer answer{.question = question.id};
    std::string typed = trimmed(given.typed);
    std::vector<std::string> picked;
    // No check of the range here: pick has made it, so asked must have the same options as then.
    for (const std::int32_t option : given.picked)
        picked.push_back(question.options[static_cast<std::size_t>(option)].label);
    if (question.several) {
        if (!typed.empty() && std::ranges::find(picked, typed) == picked.end())
            picked.push_back(std::move(typed));
        answer.selections = std::move(picked);
    } else {
        answer.text = !typed.empty() ? std::move(typed) : picked.empty() ? "" : picked.front();
    }
    return answer;
}

} // namespace

void AnswerDraft::pick(const RequestContent& asked, std::size_t question, std::int32_t option)
{
    if (question >= asked.questions.size() || option < 0 || option >= std::ssize(asked.questions[question].options))
        return;
    given.resize(asked.questions.size());
    Given& one = given[question];
    // With one answer the new option replaces all, typed text included. With several, picking an
    // option again takes it back.
    if (!asked.questions[question].several)
        one = {.picked = {option}};
    else if (std::erase(one.picked, option) == 0)
        one.picked.push_back(option);
}

void AnswerDraft::write(const RequestContent& asked, std::size_t question, std::string text)
{
    if (question >= asked.questions.size())
        return;
    given.resize(asked.questions.size());
    given[question].typed = std::move(text);
}

std::vector<AnswerDraft::Answer> AnswerDraft::answers(const RequestContent& asked) const
{
    std::vector<Answer> answers;
    // given may be shorter than the questions, or empty; the rest count as unanswered.
    for (std::size_t place = 0; place < asked.questions.size(); ++place)
        answers.push_back(answerOf(asked.questions[place], place < given.size() ? given[place] : Given()));
    return answers;
}

bool AnswerDraft::isTooLong() const
{
    return std::ranges::any_of(given, [](const Given& one) { return one.typed.size() > longest; });
}

bool AnswerDraft::isComplete(const RequestContent& asked) const
{
    return asked.canAnswer() && !isTooLong() && std::ranges::none_of(answers(asked), &Answer::isEmpty);
}

// Answers "Yes" and {"A", "B"} become "Yes; A, B". An answer has either text or selections, so the
// two don't run together.
std::string wordsOf(const std::vector<AnswerDraft::Answer>& answers)
{
    std::string words;
    for (const AnswerDraft::Answer& answer : answers)
        words += fmt::format("{}{}{}", words.empty() ? "" : "; ", answer.text, fmt::join(answer.selections, ", "));
    return words;
}

} // namespace korvo
