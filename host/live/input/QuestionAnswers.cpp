/*
 * Checks a person's answers against the form an agent sent, and writes them back into the agent's
 * payload. checkQuestionAnswers comes first: it returns one string per question in the form's
 * order. writeAnsweredPayload and showAnswers rely on that order and pair question and answer by
 * position alone. The first failed check ends the work, so there is never a partial result.
 */
#include "host/live/input/QuestionAnswers.h"

#include "base/JsonWriter.h"
#include "base/Text.h"

#include <fmt/ranges.h>

namespace korvo::host {
namespace {

// In bytes, for a single text as well as for selections after they are joined.
constexpr std::size_t longestAnswer = 16'384;
constexpr std::size_t mostSelections = 32;
constexpr std::string_view answersMember = "answers";

Outcome checkText(std::string_view text)
{
    return !text.empty() && text.size() <= longestAnswer && isUtf8(text) ? Outcome() : Error::InvalidInput;
}

bool isOffered(const FormQuestion& question, std::string_view text)
{
    return question.allowsOther ||
           std::ranges::any_of(question.options, [&](const FormOption& option) { return option.label == text; });
}

Result<std::string> checkAnswerText(const FormQuestion& question, std::string_view text)
{
    TRY(checkText(text));
    // Tested after the text itself, so a malformed secret is InvalidInput, and a good one is
    // refused even if it names an option.
    if (question.isSecret)
        return Error::HostSecretRequired;
    if (!isOffered(question, text))
        return Error::InvalidQuestionChoice;
    return std::string(text);
}

Result<std::string> joinSelections(const FormQuestion& question, std::span<const std::string_view> selections)
{
    if (selections.empty() || selections.size() > mostSelections || (selections.size() > 1 && !question.multiSelect))
        return Error::InvalidQuestionChoice;
    for (auto selection = selections.begin(); selection != selections.end(); ++selection) {
        TRY(checkText(*selection));
        // Looks for an equal selection only before the current one. For "red", "red" the second
        // finds the first and is refused.
        if (!isOffered(question, *selection) || std::find(selections.begin(), selection, *selection) != selection)
            return Error::InvalidQuestionChoice;
    }
    std::string joined = fmt::format("{}", fmt::join(selections, ", "));
    // Selections that fit one by one can be too long together: two of 10,000 bytes make 20,002
    // with the separator.
    TRY(checkText(joined));
    return joined;
}

Result<std::string> checkAnswer(const FormQuestion& question, const QuestionAnswer& answer)
{
    // Equal means that both were given or neither. An empty list of selections counts as given
    // here and is refused by joinSelections.
    if (answer.selections.has_value() == !answer.text.empty())
        return Error::InvalidInput;
    return answer.selections ? joinSelections(question, *answer.selections) : checkAnswerText(question, answer.text);
}

} // namespace

Result<std::vector<std::string>> checkQuestionAnswers(const QuestionForm& form, const GivenAnswers& given)
{
    if (given.text.has_value() == given.answers.has_value())
        return Error::InvalidInput;
    if (given.text && form.size() != 1)
        return Error::IncompleteAnswers;
    if (given.text)
        return std::vector{TRY(checkAnswerText(form.front(), *given.text))};

    std::vector<std::string> answers;
    for (const FormQuestion& question : form) {
        // Finds the first answer with this id. A second one for the same question goes unnoticed
        // here and shows in the count after the loop: color, why, why are three answers to two
        // questions.
        const auto answer = std::ranges::find(*given.answers, question.id, &QuestionAnswer::question);
        if (answer == given.answers->end())
            return Error::IncompleteAnswers;
        answers.push_back(TRY(checkAnswer(question, *answer)));
    }
    if (given.answers->size() != form.size()) // one is given twice, or to a question that nobody asked
        return Error::InvalidInput;
    return answers;
}

Result<std::string> writeAnsweredPayload(const json::Value& payload, const QuestionForm& form,
                                         std::span<const std::string> answers)
{
    std::string text;
    json::Writer writer(text);
    writer.beginObject();
    // The other members keep their order. Old answers are left out, as the object would otherwise
    // have that name twice.
    for (const json::Member& member : payload.members())
        if (member.name != answersMember)
            writer.member(member.name, member.value);
    writer.key(answersMember).beginObject();
    // There must be at least as many answers as questions, since nothing here checks it.
    for (std::size_t place = 0; place < form.size(); ++place)
        writer.member(form[place].id, answers[place]);
    TRY(writer.endObject().endObject().finish());
    return text;
}

std::string showAnswers(const QuestionForm& form, std::span<const std::string> answers)
{
    std::string shown;
    for (std::size_t place = 0; place < form.size(); ++place) {
        if (place != 0)
            shown += '\n';
        // The mask has a fixed length, so it doesn't give away how long the secret is.
        shown += form[place].isSecret ? "•••" : std::string_view(answers[place]);
    }
    return shown;
}

} // namespace korvo::host
