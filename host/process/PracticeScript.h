#pragma once

#include "base/Result.h"

#include <string_view>

namespace korvo::json {
class Value;
class Writer;
} // namespace korvo::json

// What the practice agent says and asks, step by step: an approval, a question, and then a tip for every message.
namespace korvo::host {

enum class PracticeTopic : std::uint8_t { voice, needsYou, computers };
enum class PracticeStep : std::uint8_t { notStarted, awaitingApproval, awaitingAnswer, done };

struct PracticeState {
    PracticeStep step = PracticeStep::notStarted;
    std::uint8_t tips = 0; // given after the practice was done
};

struct PracticeInput {
    enum class Kind : std::uint8_t { message, decision, answer, cancelled } kind;
    bool denied = false;                        // of a decision
    std::optional<PracticeTopic> topic = {};    // of an answer
};

enum class PracticeTool : std::uint8_t { none, write, question };

struct PracticeReply {
    std::string_view text; // may be empty
    PracticeTool asksFor = PracticeTool::none;
    bool writesFile = false; // before anything is said
    bool finished = false;   // the turn ends with its result
};

// `UnexpectedInput`, and nothing changed, when the input doesn't fit the step.
Result<PracticeReply> practiceAgentStep(PracticeState& state, const PracticeInput& input);

inline constexpr std::string_view practiceFile = "hello.txt";
inline constexpr std::string_view practiceFileContent = "Hello from the Korvo practice agent.\n";

std::string_view practiceToolName(PracticeTool tool);
void writePracticeToolInput(json::Writer& writer, PracticeTool tool);

// The topic that a permission to ask the question brings along; nothing when it names none.
std::optional<PracticeTopic> practiceAnswerTopic(const json::Value& permission);

} // namespace korvo::host
