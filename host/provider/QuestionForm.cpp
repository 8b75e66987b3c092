/*
 * Reads the questions an agent asks out of its JSON into a form, within fixed limits.
 * parseQuestionForm goes through the list, readQuestion reads the common members and lets the
 * agent's protocol add its own, and every text passes checkText. The first thing that doesn't fit
 * refuses the whole form, so a caller never gets part of one.
 */
#include "host/provider/QuestionForm.h"

#include "base/RecordNames.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/Members.h"

#include <algorithm>

namespace korvo::host {

namespace {

constexpr std::size_t mostQuestions = 32;
constexpr std::size_t mostOptions = 32;
constexpr std::size_t longestText = 16'384;
constexpr std::size_t longestLabel = 4'096;
constexpr std::size_t longestHeader = 256;

// Sizes are in bytes, both ends included. A least size of 1 makes a text mandatory, as for labels,
// and 0 lets it be empty.
Result<std::string_view> checkText(std::string_view text, std::size_t least, std::size_t most)
{
    if (text.size() < least || text.size() > most || text.contains('\0'))
        return Error::InvalidProviderQuestion;
    return text;
}

Result<std::string_view> optionalText(const json::Value& object, std::string_view name, std::size_t most)
{
    return checkText(TRY(optionalString(object, name)).value_or(""), 0, most);
}

Result<std::vector<FormOption>> readOptions(const json::Value& question)
{
    std::vector<FormOption> options;
    // No options at all is fine and gives an empty list, but a member that isn't an array is
    // refused.
    const json::Value* const list = optionalMember(question, "options");
    if (!list)
        return options;
    if (!list->isArray() || list->elements().size() > mostOptions)
        return Error::InvalidProviderQuestion;
    for (const json::Value& option : list->elements())
        options.push_back({TRY(checkText(TRY(requiredStringMember(option, "label")), 1, longestLabel)),
                           TRY(optionalText(option, "description", longestText))});
    return options;
}

Result<FormQuestion> readQuestion(AgentKind agent, const json::Value& payload, const json::Value& question)
{
    FormQuestion read;
    read.question = TRY(checkText(TRY(requiredStringMember(question, "question")), 1, longestText));
    // Without an id the question's own text serves as one, hence the same limit for both.
    read.id = TRY(checkText(TRY(optionalString(question, "id")).value_or(read.question), 1, longestText));
    // Runs after the question and id are set, so the protocol can see and change them. The header
    // and options are assigned afterwards and would overwrite whatever it put there.
    TRY(protocolOf(agent).readQuestion(payload, question, read));
    read.header = TRY(optionalText(question, "header", longestHeader));
    read.options = TRY(readOptions(question));
    return read;
}

} // namespace

Result<QuestionForm> parseQuestionForm(AgentKind agent, const json::Value& payload)
{
    const json::Value questions = TRY(requiredMember(payload, "questions"));
    if (!questions.isArray() || questions.elements().empty() || questions.elements().size() > mostQuestions)
        return Error::InvalidProviderQuestion;
    QuestionForm form;
    for (const json::Value& question : questions.elements()) {
        FormQuestion read = TRY(readQuestion(agent, payload, question));
        // Ids must be unique within a form. Two questions without ids and with the same text
        // therefore collide as well, unless the protocol told them apart.
        if (std::ranges::find(form, read.id, &FormQuestion::id) != form.end())
            return Error::InvalidProviderQuestion;
        form.push_back(std::move(read));
    }
    return form;
}

Result<bool> readQuestionFlag(const json::Value& question, std::string_view name, bool whenAbsent)
{
    const json::Value* const member = optionalMember(question, name);
    if (!member)
        return whenAbsent;
    // Only an absent flag takes the default; one that is there but no boolean is an error.
    const auto flag = member->boolean();
    if (!flag)
        return Error::InvalidProviderQuestion;
    return *flag;
}

} // namespace korvo::host
