#pragma once

#include <string>
#include <string_view>

// Names and other texts from outside that a person is shown: nothing in them may break a line, hide, turn the text
// around or push the rest out of sight.
namespace korvo::host {

// Can't be seen, or changes how its neighbours look: control characters, joiners, marks of direction and the like.
bool isHiddenCharacter(char32_t character);

// Sits on top of the character before it. More than two in a row pile up over the lines around.
bool isCombiningMark(char32_t character);
inline constexpr int mostMarksInARow = 2;

// As much of it as fits in `limit` bytes, and "…" where something was cut. What can't be shown becomes a blank. The
// fallback when nothing is left, or when it isn't UTF-8.
std::string shortenLabel(std::string_view text, std::size_t limit, std::string_view fallback);

// A name of at most 64 bytes, the rest cut off. The fallback when it couldn't be shown as it is.
std::string cutLabel(std::string_view name, std::string_view fallback);

// JSON as a person is shown it: what they couldn't see is escaped.
std::string visibleJson(std::string_view json);

} // namespace korvo::host
