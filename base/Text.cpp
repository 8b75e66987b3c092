/*
 * Converts bytes to and from hex and Base64, and checks, decodes, writes and cuts UTF-8. Reading
 * looks each character up in a 256-entry table built from the same alphabet that writing indexes,
 * so the two directions can't drift apart. Both Base64 alphabets share one writer and one reader
 * that know nothing of padding: the padded form adds it after writing and strips it before
 * reading. A refused text is reported through the result, and the destination may be partly
 * overwritten by then.
 */
#include "base/Text.h"

#include <algorithm>
#include <array>

namespace korvo {
namespace {

constexpr std::string_view hexDigits = "0123456789abcdef";
constexpr std::string_view base64Digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view base64UrlDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// The value of each character in an alphabet, or a value that no digit has.
constexpr Byte noDigit = 0xff;
using DigitValues = std::array<Byte, 256>;

constexpr DigitValues valuesOf(std::string_view digits)
{
    DigitValues values;
    // Must come before the loop: what the alphabet doesn't name keeps this mark, which is above
    // every digit's value.
    values.fill(noDigit);
    for (std::size_t value = 0; value < digits.size(); ++value)
        values[static_cast<Byte>(digits[value])] = static_cast<Byte>(value);
    return values;
}

constexpr DigitValues hexValues = valuesOf(hexDigits);
constexpr DigitValues base64Values = valuesOf(base64Digits);
constexpr DigitValues base64UrlValues = valuesOf(base64UrlDigits);

constexpr std::size_t base64Length(std::size_t bytes)
{
    // A rest of 1 byte takes 2 digits and a rest of 2 takes 3, so 4 bytes give 4 + 2 = 6.
    return bytes / 3 * 4 + (bytes % 3 == 0 ? 0 : bytes % 3 + 1);
}

std::string writeBase64(Bytes bytes, std::string_view digits)
{
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (std::size_t at = 0; at < bytes.size(); at += 3) {
        const std::size_t count = std::min<std::size_t>(3, bytes.size() - at);
        std::uint32_t group = 0;
        // Missing bytes count as zero, which is what leaves the spare bits of the last digit zero,
        // as readDigits demands.
        for (std::size_t i = 0; i < 3; ++i)
            group = group << 8 | (i < count ? bytes[at + i] : 0u);
        // One digit more than there are bytes: "f" makes the group 0x660000, whose top two sixes
        // of bits are 25 and 32, "Zg".
        for (std::size_t i = 0; i <= count; ++i)
            text.push_back(digits[group >> (18 - 6 * i) & 63]);
    }
    return text;
}

// Digits without padding. The bits that the last digit has to spare must be zero, or two texts would mean one value.
Outcome readDigits(std::string_view text, const DigitValues& values, MutableBytes into)
{
    if (text.size() != base64Length(into.size()))
        return Error::InvalidEncoding;
    // Old bits fall off the top of this word unharmed, as at most 12 are still wanted at a time.
    std::uint32_t bits = 0;
    unsigned held = 0;
    std::size_t written = 0;
    Byte refused = 0;
    for (const char character : text) {
        const Byte value = values[static_cast<Byte>(character)];
        // Collects every value and is judged once at the end: digits stay below 64 together, while
        // a single noDigit lifts it above 63.
        refused |= value;
        bits = bits << 6 | (value & 63u);
        held += 6;
        if (held >= 8) {
            held -= 8;
            into[written++] = static_cast<Byte>(bits >> held);
        }
    }
    // After "Zh" 4 bits are left over, 0001 from the value 33, so it is refused; "Zg" leaves 0000.
    if (refused > 63 || (bits & ((1u << held) - 1)) != 0)
        return Error::InvalidEncoding;
    return {};
}

Result<std::string_view> withoutPadding(std::string_view text)
{
    if (text.size() % 4 != 0)
        return Error::InvalidEncoding;
    // At most two are taken off. A third stays in the text and is refused later as no digit, as in
    // "Z===".
    for (int padding = 0; padding < 2 && text.ends_with('='); ++padding)
        text.remove_suffix(1);
    return text;
}

Result<ByteVector> readDigits(std::string_view text, const DigitValues& values)
{
    // A single digit left over holds 6 bits, too few for a byte, so no writer makes this length.
    if (text.size() % 4 == 1)
        return Error::InvalidEncoding;
    ByteVector bytes(text.size() / 4 * 3 + (text.size() % 4 == 0 ? 0 : text.size() % 4 - 1));
    TRY(readDigits(text, values, bytes));
    return bytes;
}

} // namespace

std::string hexText(Bytes bytes)
{
    std::string text(bytes.size() * 2, '\0');
    writeHex(bytes, text.data());
    return text;
}

void writeHex(Bytes bytes, char* to)
{
    for (const Byte byte : bytes) {
        *to++ = hexDigits[byte >> 4];
        *to++ = hexDigits[byte & 15];
    }
}

Outcome readHex(std::string_view text, MutableBytes into)
{
    // Halving rounds down, so without the test for odd length "6" would pass as the text of no
    // bytes.
    if (text.size() % 2 != 0 || text.size() / 2 != into.size())
        return Error::InvalidEncoding;
    for (std::size_t i = 0; i < into.size(); ++i) {
        const Byte high = hexValues[static_cast<Byte>(text[2 * i])];
        const Byte low = hexValues[static_cast<Byte>(text[2 * i + 1])];
        // Two digits together stay within 15, and noDigit in either place goes beyond. Capitals
        // aren't in the table and fail here too.
        if ((high | low) > 15)
            return Error::InvalidEncoding;
        into[i] = static_cast<Byte>(high << 4 | low);
    }
    return {};
}

Result<ByteVector> readHex(std::string_view text)
{
    ByteVector bytes(text.size() / 2);
    TRY(readHex(text, bytes));
    return bytes;
}

std::string base64Text(Bytes bytes)
{
    std::string text = writeBase64(bytes, base64Digits);
    // The outer remainder turns 4 into 0, so a text of whole groups gets no padding.
    text.append((4 - text.size() % 4) % 4, '=');
    return text;
}

Result<ByteVector> readBase64(std::string_view text)
{
    return readDigits(TRY(withoutPadding(text)), base64Values);
}

Result<MutableBytes> readBase64(std::string_view text, MutableBytes into)
{
    const std::string_view digits = TRY(withoutPadding(text));
    // Without padding 2, 3 and 4 digits stand for 1, 2 and 3 bytes. Size is judged before content,
    // so a text too long for the buffer gives BufferTooSmall even if it is malformed.
    const std::size_t size = digits.size() * 3 / 4;
    if (size > into.size())
        return Error::BufferTooSmall;
    TRY(readDigits(digits, base64Values, into.first(size)));
    return into.first(size);
}

std::string base64UrlText(Bytes bytes)
{
    return writeBase64(bytes, base64UrlDigits);
}

Result<ByteVector> readBase64Url(std::string_view text)
{
    return readDigits(text, base64UrlValues);
}

Outcome readBase64Url(std::string_view text, MutableBytes into)
{
    return readDigits(text, base64UrlValues, into);
}

CodePoint firstCodePoint(std::string_view text)
{
    // The length tells failure from a NUL character, which is a valid {0, 1}.
    constexpr CodePoint none{0, 0};
    if (text.empty())
        return none;
    const Byte lead = static_cast<Byte>(text[0]);
    if (lead < 0x80)
        return {lead, 1};

    // Leads from 0x80 to 0xc1 count as 2 here, but the next test refuses them: they are
    // continuations or could only begin overlong forms.
    const std::uint8_t length = lead >= 0xf0 ? 4 : lead >= 0xe0 ? 3 : 2;
    if (lead < 0xc2 || lead > 0xf4 || text.size() < length)
        return none;
    // Keeps the lead's payload: 5, 4 or 3 bits for lengths 2, 3 and 4. For e2 82 ac the value goes
    // from 0x2 through 0x82 to 0x20ac.
    char32_t value = lead & (0x7fu >> length);
    for (std::size_t i = 1; i < length; ++i) {
        const Byte next = static_cast<Byte>(text[i]);
        if ((next & 0xc0) != 0x80)
            return none;
        value = value << 6 | (next & 0x3fu);
    }

    // Indexed by length. A smaller value would have fitted a shorter form: e0 9f bf yields 0x7ff,
    // below 0x800.
    constexpr std::array<char32_t, 5> smallest = {0, 0, 0x80, 0x800, 0x10000};
    const bool surrogate = value >= 0xd800 && value <= 0xdfff;
    if (value < smallest[length] || value > 0x10ffff || surrogate)
        return none;
    return {value, length};
}

bool isUtf8(std::string_view text)
{
    while (!text.empty()) {
        // Most text is ASCII, so take it by the word.
        while (text.size() >= 8 && (loadLittleEndian<std::uint64_t>(asBytes(text).data()) & 0x8080808080808080) == 0)
            text.remove_prefix(8);
        // The loop above may have taken the rest, and firstCodePoint would call an empty text
        // invalid.
        if (text.empty())
            return true;
        const CodePoint next = firstCodePoint(text);
        if (next.length == 0)
            return false;
        text.remove_prefix(next.length);
    }
    return true;
}

// Doesn't check the value, so the caller must pass a real code point, and room for 4 bytes unless
// it knows the length. No NUL is added.
std::size_t writeUtf8(char32_t value, char* to)
{
    const auto continuation = [&](unsigned shift) { return static_cast<char>(0x80 | (value >> shift & 0x3f)); };
    if (value < 0x80) {
        to[0] = static_cast<char>(value);
        return 1;
    }
    if (value < 0x800) {
        to[0] = static_cast<char>(0xc0 | value >> 6);
        to[1] = continuation(0);
        return 2;
    }
    if (value < 0x10000) {
        to[0] = static_cast<char>(0xe0 | value >> 12);
        to[1] = continuation(6);
        to[2] = continuation(0);
        return 3;
    }
    to[0] = static_cast<char>(0xf0 | value >> 18);
    to[1] = continuation(12);
    to[2] = continuation(6);
    to[3] = continuation(0);
    return 4;
}

std::string_view utf8Prefix(std::string_view text, std::size_t limit)
{
    if (text.size() <= limit)
        return text;
    const auto continues = [&](std::size_t at) { return (static_cast<Byte>(text[at]) & 0xc0) == 0x80; };
    // The text is longer than the limit, so the byte at the limit exists. If it continues a
    // character, the cut moves back to that character's lead: "a€" cut at 3 goes over 2 to 1.
    std::size_t end = limit;
    // No character is longer than 4 bytes; what goes back further isn't UTF-8 and is cut where the limit says.
    while (end > 0 && limit - end < 4 && continues(end))
        --end;
    return text.substr(0, continues(end) ? limit : end);
}

bool equalsIgnoringCase(std::string_view one, std::string_view other)
{
    // Both sides are lowered as they are compared, without copies. Bytes outside ASCII must match
    // exactly.
    return std::ranges::equal(one, other, {}, lowered, lowered);
}

bool isSafeName(std::string_view text)
{
    // "-" and "_" are the last two digits of the alphabet; the rest are the letters and digits.
    return !text.empty() && text.size() <= 64
        && std::ranges::all_of(text, [](char c) { return base64UrlValues[static_cast<Byte>(c)] != noDigit; });
}

} // namespace korvo
