#pragma once

#include "core/review/CommandReview.h"

namespace korvo::core {

// Where a simple command's own program stands, behind assignments, shell keywords and wrappers such as `env`, `nice`
// and `xargs`, and what these change about it.
struct Unwrapped {
    std::size_t command = 0;                    // place of the command word, or the number of words when none is left
    bool tooComplex = false;                    // an option that the wrapper isn't known to have, or without its value
    bool indirect = false;                      // what runs in the end isn't simply the command word
    bool runsText = false;                      // a wrapper takes the command as one text
    bool byXargs = false;                       // with more arguments, from its input
    std::string_view placeholder;               // what xargs replaces by them
    std::optional<std::string_view> directory;  // where `env` runs it
};

Unwrapped unwrap(std::span<const ShellWord> words);

// NAME=value before a command.
bool isAssignment(std::string_view word);

// What follows the last slash.
std::string_view lastComponent(std::string_view path);

} // namespace korvo::core
