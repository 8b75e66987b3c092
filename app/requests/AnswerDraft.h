#pragma once

#include "app/requests/RequestContent.h"

namespace korvo {

// What a person has picked and typed in answer to an agent, question by question.
struct AnswerDraft {
    struct Given {
        std::vector<std::int32_t> picked; // places of options, in the order in which they were picked
        std::string typed;

        bool operator==(const Given&) const = default;
    };
    struct Answer {
        std::string question;
        std::string text;                    // of a question with one answer
        std::vector<std::string> selections; // of one with several

        bool isEmpty() const { return text.empty() && selections.empty(); }
    };
    std::vector<Given> given;

    void pick(const RequestContent& asked, std::size_t question, std::int32_t option);
    void write(const RequestContent& asked, std::size_t question, std::string text);

    std::vector<Answer> answers(const RequestContent& asked) const;
    bool isTooLong() const;                              // more than the host takes
    bool isComplete(const RequestContent& asked) const;  // and can be sent

    bool operator==(const AnswerDraft&) const = default;
};

std::string wordsOf(const std::vector<AnswerDraft::Answer>& answers);

} // namespace korvo
