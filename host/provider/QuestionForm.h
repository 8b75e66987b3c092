#pragma once

#include "base/JsonValue.h"
#include "core/records/provider/RecordWords.h"

#include <vector>

// The questions that an agent puts to the person, read alike for every agent program. The texts point into the payload.
namespace korvo::host {

struct FormOption {
    std::string_view label;
    std::string_view description; // may be empty
};

struct FormQuestion {
    std::string_view id; // the question itself, when it has no id; unique in its form
    std::string_view question;
    std::string_view header; // may be empty
    std::vector<FormOption> options;
    bool isSecret = false;    // the answer isn't to be seen while it's typed
    bool multiSelect = false; // several options may be chosen
    bool allowsOther = false; // an answer of one's own, too
};

using QuestionForm = std::vector<FormQuestion>; // 1 to 32

// `InvalidProviderQuestion` for a form that breaks a limit, repeats an id, or comes from an agent that asks nothing but
// permissions; the errors of host/provider/Members.h for one that is malformed.
Result<QuestionForm> parseQuestionForm(AgentKind agent, const json::Value& payload);

// For what one kind of agent says of its questions (AgentProtocol.h). `InvalidProviderQuestion` for no flag.
Result<bool> readQuestionFlag(const json::Value& question, std::string_view name, bool whenAbsent);

} // namespace korvo::host
