#include "host/request/ComputerName.h"

#include "base/Text.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestName = 64;
constexpr int mostMarksInARow = 2;

struct Range {
    char32_t first;
    char32_t last;
};

constexpr Range unseen[] = {{0, 0x1f},         {0x7f, 0x9f},     {0xad, 0xad},     {0x61c, 0x61c},   {0x180e, 0x180e},
                            {0x200b, 0x200f},  {0x2028, 0x202e}, {0x2060, 0x206f}, {0xfeff, 0xfeff}, {0xfff9, 0xfffb}};
constexpr Range combiningMarks[] = {
    {0x300, 0x36f}, {0x1ab0, 0x1aff}, {0x1dc0, 0x1dff}, {0x20d0, 0x20ff}, {0xfe20, 0xfe2f}};

bool isIn(std::span<const Range> ranges, char32_t character)
{
    return std::ranges::any_of(ranges,
                               [=](Range range) { return range.first <= character && character <= range.last; });
}

bool showsAsItIs(std::string_view name)
{
    int marks = 0;
    while (!name.empty()) {
        const CodePoint character = firstCodePoint(name);
        if (character.length == 0 || isIn(unseen, character.value))
            return false;
        marks = isIn(combiningMarks, character.value) ? marks + 1 : 0;
        if (marks > mostMarksInARow)
            return false;
        name.remove_prefix(character.length);
    }
    return true;
}

bool isSameInAnyCase(std::string_view name, std::string_view lowerCase)
{
    const auto lowered = [](char character) {
        return character >= 'A' && character <= 'Z' ? static_cast<char>(character + ('a' - 'A')) : character;
    };
    return std::ranges::equal(name, lowerCase, {}, lowered);
}

} // namespace

std::string_view withoutOuterSpaces(std::string_view name)
{
    const std::size_t first = std::min(name.find_first_not_of(' '), name.size());
    return name.substr(first, name.find_last_not_of(' ') + 1 - first);
}

bool isAcceptableComputerName(std::string_view name)
{
    const std::string_view shown = withoutOuterSpaces(name);
    return name.size() <= longestName && !shown.empty() && showsAsItIs(name) &&
           !isSameInAnyCase(shown, "this computer") && !isSameInAnyCase(shown, "another device");
}

} // namespace korvo::host
