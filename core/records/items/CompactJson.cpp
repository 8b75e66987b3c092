/*
 * Strips blanks in two passes over the same tokens: one measures, the other copies into an exact
 * allocation.
 */
#include "core/records/items/CompactJson.h"

namespace korvo::core {
namespace {

// Goes over the text and gives each stretch without blanks to `take`.
template <class Take>
void eachToken(std::string_view json, Take take)
{
    constexpr std::string_view blanks = " \t\r\n";
    std::size_t begin = 0;
    for (std::size_t at = 0; at < json.size(); ++at) {
        if (json[at] == '"') {
            // Strings are skipped whole, so their blanks stay. A backslash also skips the
            // character after it: an escaped quote doesn't end the string.
            while (json[++at] != '"')
                at += json[at] == '\\';
        } else if (blanks.contains(json[at])) {
            take(json.substr(begin, at - begin));
            begin = at + 1;
        }
    }
    take(json.substr(begin));
}

} // namespace

std::string_view compactJson(std::string_view json, Arena& arena)
{
    std::size_t size = 0;
    eachToken(json, [&](std::string_view token) { size += token.size(); });
    // Nothing to strip: the result is the caller's own text, and the arena isn't touched.
    if (size == json.size())
        return json;
    char* const compact = static_cast<char*>(arena.allocate(size, 1));
    char* next = compact;
    eachToken(json, [&](std::string_view token) { next = std::ranges::copy(token, next).out; });
    return {compact, size};
}

} // namespace korvo::core
