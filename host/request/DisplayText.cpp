/*
 * Makes outside text fit to be shown, in three ways: `shortenLabel` replaces what can't be shown,
 * `cutLabel` gives up on the name for the fallback, and `visibleJson` escapes. All three rest on
 * the same table of hidden characters. The trimming and the strict check come from the computer
 * names, which in turn use the two character tests here.
 */
#include "host/request/DisplayText.h"

#include "base/Text.h"
#include "host/request/ComputerName.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestName = 64;

struct Range {
    char32_t first;
    char32_t last;
};

// Both ends belong to a range. The ordinary space, 0x20, isn't in the table.
constexpr Range hidden[] = {{0, 0x1f},         {0x7f, 0x9f},     {0xad, 0xad},     {0x61c, 0x61c},   {0x180e, 0x180e},
                            {0x200b, 0x200f},  {0x2028, 0x202e}, {0x2060, 0x206f}, {0xfeff, 0xfeff}, {0xfff9, 0xfffb}};
constexpr Range combiningMarks[] = {
    {0x300, 0x36f}, {0x1ab0, 0x1aff}, {0x1dc0, 0x1dff}, {0x20d0, 0x20ff}, {0xfe20, 0xfe2f}};

bool isIn(std::span<const Range> ranges, char32_t character)
{
    return std::ranges::any_of(ranges,
                               [=](Range range) { return range.first <= character && character <= range.last; });
}

} // namespace

bool isHiddenCharacter(char32_t character)
{
    return isIn(hidden, character);
}

bool isCombiningMark(char32_t character)
{
    return isIn(combiningMarks, character);
}

std::string shortenLabel(std::string_view text, std::size_t limit, std::string_view fallback)
{
    if (!isUtf8(text))
        return std::string(fallback);
    std::string label;
    int marks = 0;
    while (!text.empty()) {
        const CodePoint character = firstCodePoint(text);
        // The limit holds for the text before the "…", whose three bytes come on top. With a limit
        // of 10, nine digits and a two-byte "é" make 11, so the "é" is dropped whole.
        if (label.size() + character.length > limit) {
            label += "…";
            break;
        }
        marks = isCombiningMark(character.value) ? marks + 1 : 0;
        if (isHiddenCharacter(character.value) || marks > mostMarksInARow)
            label += ' ';
        else
            label += text.substr(0, character.length);
        text.remove_prefix(character.length);
    }
    const std::string_view shown = withoutOuterSpaces(label);
    return std::string(shown.empty() ? fallback : shown);
}

std::string cutLabel(std::string_view name, std::string_view fallback)
{
    std::string label(utf8Prefix(name, longestName));
    // Only ASCII control characters become blanks. Bytes of longer characters are negative where
    // `char` is signed and must stay untouched; a hidden character among them leads to the
    // fallback below.
    std::ranges::replace_if(
        label, [](char character) { return (character >= 0 && character < ' ') || character == 0x7f; }, ' ');
    return showsAsItIs(label) && !withoutOuterSpaces(label).empty() ? label : std::string(fallback);
}

std::string visibleJson(std::string_view json)
{
    std::string visible;
    while (!json.empty()) {
        const CodePoint character = firstCodePoint(json);
        // A byte that can't be read has length 0; taking at least one keeps the loop moving.
        const std::size_t length = std::max<std::size_t>(character.length, 1);
        // Control characters below 0x7f are copied, such as line breaks between JSON tokens. Each
        // hidden range ends by 0xffff, so four hex digits are enough.
        if (character.value >= 0x7f && isHiddenCharacter(character.value))
            visible += fmt::format("\\u{:04x}", static_cast<std::uint32_t>(character.value));
        else
            visible += json.substr(0, length);
        json.remove_prefix(length);
    }
    return visible;
}

} // namespace korvo::host
