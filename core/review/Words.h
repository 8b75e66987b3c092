#pragma once

#include "core/review/CommandReview.h"

#include <algorithm>

// Questions that many rules ask about a program's words.
namespace korvo::core {

using Words = std::span<const ShellWord>;
using Finding = std::optional<CommandFinding>;

inline Finding found(Risk risk, std::string_view detail = {})
{
    return CommandFinding{risk, detail, risk == Risk::CannotRead || risk == Risk::TooComplex};
}

inline Finding foundIf(bool condition, Risk risk)
{
    return condition ? found(risk) : std::nullopt;
}

// One dash and at least one letter.
inline bool isShortOption(std::string_view word)
{
    return word.size() >= 2 && word[0] == '-' && word[1] != '-';
}

inline bool isOption(std::string_view word)
{
    return word.starts_with('-');
}

// Some word is a short option, or several in one, with one of these letters.
inline bool hasShortOption(Words words, std::string_view letters)
{
    return std::ranges::any_of(words, [&](const ShellWord& word) {
        return isShortOption(word.text) && word.text.find_first_of(letters, 1) != word.text.npos;
    });
}

inline bool hasWord(Words words, std::string_view text)
{
    return std::ranges::find(words, text, &ShellWord::text) != words.end();
}

// Some word is one of the list's.
inline bool hasAnyOf(Words words, const WordList& list)
{
    return std::ranges::any_of(words, [&](const ShellWord& word) { return containsWord(list, word.text); });
}

inline bool hasExpansion(std::string_view text)
{
    return text.find_first_of("$`") != text.npos;
}

inline std::string_view textAt(Words words, std::size_t place)
{
    return place < words.size() ? words[place].text : std::string_view();
}

} // namespace korvo::core
