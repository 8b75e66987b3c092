#pragma once

#include "host/provider/Members.h"

// How Codex wants a question answered. Its translator puts this into the payload.
namespace korvo::host::codex {

enum class QuestionMode : std::uint8_t {
    Tool,     // by a reply to the request
    Followup, // by the next prompt
};

constexpr auto names(Enumeration<QuestionMode>)
{
    return enumeration<QuestionMode>({{"tool", QuestionMode::Tool}, {"followup", QuestionMode::Followup}});
}

inline constexpr std::string_view questionModeMember = "korvoQuestionMode";

inline Result<QuestionMode> readQuestionMode(const json::Value& payload)
{
    const auto mode = valueNamed<QuestionMode>(TRY(requiredStringMember(payload, questionModeMember)));
    return mode ? Result<QuestionMode>(*mode) : Error::UnsupportedProviderVariant;
}

} // namespace korvo::host::codex
