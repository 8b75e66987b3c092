#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

// How a person is shown a command that the host would run for them: the line as a shell would read it, and a sentence
// for what is risky about it.
namespace korvo::host {

using CommandWords = std::span<const std::string>;

// What can't be seen, or would change how the line looks, is spelled out.
std::string quoteForShell(CommandWords command);

// Nothing for a command that is like any other.
std::optional<std::string_view> summarizeCommand(CommandWords command);

// By the last part of a program's path.
bool isShellName(std::string_view program);
bool isInterpreterName(std::string_view program); // also with a version behind it, as in "python3.12"

} // namespace korvo::host
