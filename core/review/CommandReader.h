#pragma once

#include "core/review/CommandReview.h"

#include <array>

namespace korvo::core {

// Splits a line into its simple commands and these into words, as a POSIX shell does, with bash's redirections.
// A subshell's parentheses separate commands, no more. Comments and here-documents are read like commands: not every
// shell has comments at its prompt, and `sh <<end` runs what follows.
class CommandReader {
public:
    static constexpr std::size_t maximumWords = 64;

    struct Command {
        std::span<const ShellWord> words; // until the next call
        bool feedsPipe;                   // its output is the next command's input
        std::optional<Risk> fault;        // why `words` isn't all of it
    };

    explicit CommandReader(std::string_view line) : line_(line) {}

    // Nothing after the last one. Separators in a row have commands without words between them.
    std::optional<Command> next();

private:
    bool skipBlanks();
    bool endSeparator();
    ShellWord readWord();
    std::size_t readOperator(std::size_t wordBegin);
    void readDoubleQuoted();
    void readSingleQuoted();
    void readEscape();
    void doubtQuote(std::size_t begin);

    bool isAt(std::string_view text) const { return line_.substr(position_).starts_with(text); }
    bool isAtContinuation() const { return !inComment_ && isAt("\\\n"); }
    void copyWord(std::size_t wordBegin);
    void append(std::string_view text);

    std::string_view line_;
    std::size_t position_ = 0;
    bool atEnd_ = false;
    bool inComment_ = false;
    bool hasHereDocument_ = false;
    std::optional<Risk> fault_;

    // Only a word that quotes or escapes changed needs room of its own.
    bool copied_ = false;
    std::size_t copyBegin_ = 0;
    std::size_t copyEnd_ = 0;
    std::array<char, 8192> copies_;
    std::array<ShellWord, maximumWords> words_;
};

} // namespace korvo::core
