#pragma once

#include "core/protocol/SessionMembers.h"
#include "host/provider/QuestionForm.h"

#include <optional>
#include <span>
#include <string>

// A person's answers to the questions of an agent.
namespace korvo::host {

using namespace protocol;

// As a request gives them: one text for a form with one question, or an answer for each.
struct GivenAnswers {
    std::optional<std::string_view> text;
    std::optional<std::span<const QuestionAnswer>> answers;
};

// The answer to each question of the form, in its order; several selections are joined by commas. `IncompleteAnswers`,
// `InvalidQuestionChoice` for what the question doesn't offer, `HostSecretRequired` for a secret in words, which
// doesn't travel this way, `InvalidInput` for everything that isn't one good answer to each question.
Result<std::vector<std::string>> checkQuestionAnswers(const QuestionForm& form, const GivenAnswers& given);

// The form's payload with the answers in it, as the agent gets it back.
Result<std::string> writeAnsweredPayload(const json::Value& payload, const QuestionForm& form,
                                         std::span<const std::string> answers);

// What others may read of the answers.
std::string showAnswers(const QuestionForm& form, std::span<const std::string> answers);

} // namespace korvo::host
