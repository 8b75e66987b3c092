/*
 * Judges a name by walking through it one code point at a time, and sets outer spaces aside where
 * only the visible part matters.
 */
#include "host/request/ComputerName.h"

#include "base/Text.h"
#include "host/request/DisplayText.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestName = 64;

} // namespace

std::string_view withoutOuterSpaces(std::string_view name)
{
    // For two spaces `first` is cut to 2 and `npos` + 1 wraps to 0; `substr` then gets a huge
    // length from the end on and gives an empty view.
    const std::size_t first = std::min(name.find_first_not_of(' '), name.size());
    return name.substr(first, name.find_last_not_of(' ') + 1 - first);
}

bool showsAsItIs(std::string_view name)
{
    int marks = 0;
    while (!name.empty()) {
        const CodePoint character = firstCodePoint(name);
        if (character.length == 0 || isHiddenCharacter(character.value))
            return false;
        marks = isCombiningMark(character.value) ? marks + 1 : 0;
        if (marks > mostMarksInARow)
            return false;
        name.remove_prefix(character.length);
    }
    return true;
}

bool isAcceptableComputerName(std::string_view name)
{
    const std::string_view shown = withoutOuterSpaces(name);
    // Outer spaces count towards the 64 bytes but not in the comparisons.
    return name.size() <= longestName && !shown.empty() && showsAsItIs(name) &&
           !equalsIgnoringCase(shown, "this computer") && !equalsIgnoringCase(shown, "another device");
}

} // namespace korvo::host
