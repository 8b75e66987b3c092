#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace korvo::content {

// All that there is to see of one step.
struct StepPage {
    struct Ending {
        std::string text;
        bool hasFailed = false;
        bool isRunning = false;

        bool operator==(const Ending&) const = default;
    };
    struct Field {
        std::string key;
        std::string label; // the key in words
        std::string value;
        bool isCode = false;

        bool operator==(const Field&) const = default;
    };

    std::string title;
    std::string command;
    std::string target; // the file
    std::string output;
    std::string words; // the agent's own
    std::string diff;
    std::int64_t added = 0;
    std::int64_t removed = 0;
    bool hasFailed = false;
    std::optional<Ending> ending; // none where it isn't worth a word
    std::string duration;
    std::vector<Field> fields; // what the tool was called with

    bool isEmpty() const { return command.empty() && output.empty() && words.empty() && diff.empty() && fields.empty(); }
    bool operator==(const StepPage&) const = default;
};

} // namespace korvo::content
