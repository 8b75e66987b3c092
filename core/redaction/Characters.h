#pragma once

#include <array>
#include <cstdint>
#include <string_view>

// Kinds of characters that secrets are made of. All are ASCII.
namespace korvo::core {

enum CharacterKind : std::uint8_t {
    upperCase = 1,
    lowerCase = 2,
    digit = 4,
    hexLetter = 8, // a to f and A to F
    wordMark = 16, // - and _
    base64Mark = 32,
    credentialMark = 64,

    letter = upperCase | lowerCase,
    alphanumeric = letter | digit,
    hexDigit = digit | hexLetter,
    wordPart = alphanumeric | wordMark,
    base64Part = alphanumeric | base64Mark,
    credentialPart = alphanumeric | credentialMark,
};

inline constexpr auto characterKinds = [] {
    std::array<std::uint8_t, 256> kinds{};
    const auto mark = [&](std::string_view characters, std::uint8_t kind) {
        for (const char character : characters)
            kinds[static_cast<unsigned char>(character)] |= kind;
    };
    mark("ABCDEFGHIJKLMNOPQRSTUVWXYZ", upperCase);
    mark("abcdefghijklmnopqrstuvwxyz", lowerCase);
    mark("0123456789", digit);
    mark("abcdefABCDEF", hexLetter);
    mark("-_", wordMark);
    mark("+/=", base64Mark);
    mark("+-./=_", credentialMark);
    return kinds;
}();

constexpr std::uint8_t kindOf(char character)
{
    return characterKinds[static_cast<unsigned char>(character)];
}

constexpr bool is(std::uint8_t kind, char character)
{
    return (kindOf(character) & kind) != 0;
}

// Where the run of characters of a kind ends that begins here.
constexpr std::size_t runEnd(std::string_view text, std::size_t begin, std::uint8_t kind)
{
    while (begin < text.size() && is(kind, text[begin]))
        ++begin;
    return begin;
}

// Chance mixes capitals, small letters and digits far more than any language does.
struct Mixture {
    static constexpr std::size_t longLength = 32;

    std::size_t length = 0;
    std::size_t changes = 0; // from a capital, small letter or digit to another kind of them

    constexpr bool isRandom() const
    {
        return 2 * changes + 1 >= length || (length >= longLength && 5 * changes >= length);
    }
};

constexpr std::size_t shortestCode = 12;

} // namespace korvo::core
