#pragma once

#include "core/protocol/StatusView.h"

#include <string>
#include <vector>

// The slash commands that a person can give an agent: what it announces itself, and the skills and command files that
// it would find on disk.
namespace korvo::host {

using namespace protocol;

using SlashCommands = std::vector<SlashCommand>;

// Unless the list is full or has one of that name, which takes over the description when it has none.
void addCommand(SlashCommands& list, std::size_t most, SlashCommand command);

// What the beginning of a skill's or command's file says of it. None when it gives no name that could be typed.
std::optional<SlashCommand> readFrontMatter(std::string_view text, std::string_view defaultName);

// The folders' entries in the order in which the system gives them; a folder that can't be read has none. `base` is
// absolute.
void addSkills(SlashCommands& list, std::size_t most, std::string_view base, std::string_view folder);
void addCommandFiles(SlashCommands& list, std::size_t most, std::string_view base, std::string_view folder);

// All that an agent of this kind finds in its project and in the person's home, which may be unknown. Only for workers.
SlashCommands findCommands(std::string_view provider, std::string_view project, std::string_view home,
                           std::size_t most);

} // namespace korvo::host
