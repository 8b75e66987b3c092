/*
 * Draws, parses and writes 16-byte identifiers in the hyphenated form. Reading strips the hyphens
 * and leaves the digits to the strict hex reader; writing puts them back.
 */
#include "base/Uuid.h"

namespace korvo {
namespace {

constexpr std::string_view form = "00000000-0000-0000-0000-000000000000";

} // namespace

Result<Uuid> Uuid::draw(RandomSource& random)
{
    Uuid id;
    TRY(random.fill(id.value));
    // Keeps the low half, so 0xb7 becomes 0x47.
    id.value[6] = (id.value[6] & 0x0f) | 0x40; // version 4: random
    // Sets the top two bits to 10, the standard variant.
    id.value[8] = (id.value[8] & 0x3f) | 0x80;
    return id;
}

Result<Uuid> Uuid::read(std::string_view text)
{
    if (text.size() != form.size())
        return Error::InvalidIdentifier;
    std::string digits;
    for (std::size_t i = 0; i < form.size(); ++i) {
        if ((text[i] == '-') != (form[i] == '-'))
            return Error::InvalidIdentifier;
        // readHex knows only lower case digits.
        if (text[i] != '-')
            digits += lowered(text[i]);
    }
    Uuid id;
    if (!readHex(digits, id.value))
        return Error::InvalidIdentifier;
    return id;
}

std::string Uuid::lowerText() const
{
    std::string text = hexText(value);
    // Places count in the finished text, so they must go in ascending order.
    for (const std::size_t place : {8, 13, 18, 23})
        text.insert(place, 1, '-');
    return text;
}

std::string Uuid::upperText() const
{
    std::string text = lowerText();
    for (char& digit : text)
        digit = digit >= 'a' ? static_cast<char>(digit - 'a' + 'A') : digit;
    return text;
}

} // namespace korvo
