#pragma once

#include "core/review/Words.h"

// Shells and interpreters: where does the program come from that they run?
namespace korvo::core {

bool isShell(std::string_view program);
bool isInterpreter(std::string_view program);

// The interpreter finds its program among its own words.
bool runsInlineCode(std::string_view program, Words arguments);

// A shell or interpreter that is given no script reads one from its standard input.
bool readsProgramFromInput(Words arguments);

// The text that a shell runs with -c, when it is there.
std::optional<std::string_view> shellText(Words arguments);

// A path that stands for the standard input or an open descriptor.
bool isInputPath(std::string_view path);

} // namespace korvo::core
