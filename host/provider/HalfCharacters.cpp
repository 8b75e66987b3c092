/*
 * Finds escaped halves of characters that stand without their partner and overwrites each with an
 * escape of the same length. The third and fourth character of an escape tell a first half from a
 * second; findHalf goes from escape to escape with these tests, and replaceHalfCharacters copies
 * the text only once a lone half was found.
 */
#include "host/provider/HalfCharacters.h"

#include "base/Text.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr std::size_t escapeSize = replacedHalf.size();

bool isSurrogate(std::string_view escape, std::string_view thirdDigits)
{
    return escape.size() >= escapeSize && escape.starts_with("\\u") && lowered(escape[2]) == 'd' &&
           thirdDigits.contains(lowered(escape[3]));
}

// Where the first half stands alone, from there on; npos for none. In JSON a backslash always begins an escape.
std::size_t findHalf(std::string_view json, std::size_t from)
{
    while ((from = json.find('\\', from)) != std::string_view::npos) {
        const std::string_view rest = json.substr(from);
        const bool isPair = isFirstHalf(rest) && isSecondHalf(rest.substr(escapeSize));
        if (!isPair && (isFirstHalf(rest) || isSecondHalf(rest)))
            return from;
        from += isPair ? 2 * escapeSize : 2;
    }
    return from;
}

} // namespace

bool isFirstHalf(std::string_view escape)
{
    return isSurrogate(escape, "89ab");
}

bool isSecondHalf(std::string_view escape)
{
    return isSurrogate(escape, "cdef");
}

Result<std::string_view> replaceHalfCharacters(std::string_view json, Arena& arena)
{
    std::size_t half = findHalf(json, 0);
    if (half == std::string_view::npos)
        return json;
    char* const text = arena.tryArray<char>(json.size());
    if (!text)
        return Error::OutOfMemory;
    std::ranges::copy(json, text);
    // The search goes on in the original, whose places are also those in the copy.
    for (; half != std::string_view::npos; half = findHalf(json, half + escapeSize))
        std::ranges::copy(replacedHalf, text + half);
    return std::string_view(text, json.size());
}

} // namespace korvo::host
