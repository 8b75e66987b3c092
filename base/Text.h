#pragma once

#include "base/Bytes.h"

#include <string>
#include <string_view>

// Text forms of bytes. Each reader takes exactly the form that its writer makes, so that equal values have equal texts.
namespace korvo {

std::string hexText(Bytes bytes);                                // lower case
void writeHex(Bytes bytes, char* to);                            // 2 characters a byte
Outcome readHex(std::string_view text, MutableBytes into);       // `InvalidEncoding` unless exactly twice as long
Result<ByteVector> readHex(std::string_view text);

std::string base64Text(Bytes bytes);                             // with padding
Result<ByteVector> readBase64(std::string_view text);
Result<MutableBytes> readBase64(std::string_view text, MutableBytes into); // the front of `into`, or `BufferTooSmall`
std::string base64UrlText(Bytes bytes);                          // without padding
Result<ByteVector> readBase64Url(std::string_view text);
Outcome readBase64Url(std::string_view text, MutableBytes into); // `InvalidEncoding` unless it fills `into` exactly

// Strict: no overlong form, no surrogate, nothing above U+10FFFF.
bool isUtf8(std::string_view text);

struct CodePoint {
    char32_t value;
    std::uint8_t length; // 0 where no valid UTF-8 begins
};
CodePoint firstCodePoint(std::string_view text);
std::size_t writeUtf8(char32_t value, char* to); // at most 4 bytes

// The longest beginning of `text` that has at most `limit` bytes and cuts no character.
std::string_view utf8Prefix(std::string_view text, std::size_t limit);

// Case as in names of protocols, files and commands: only that of ASCII letters counts.
constexpr char lowered(char character)
{
    return character >= 'A' && character <= 'Z' ? static_cast<char>(character + ('a' - 'A')) : character;
}
bool equalsIgnoringCase(std::string_view one, std::string_view other);

// 1 to 64 letters, digits, "_" or "-": safe as a file or key name.
bool isSafeName(std::string_view text);

} // namespace korvo
