/*
 * Makes the output of an agent program presentable by working on its end. sanitizeProviderText
 * takes the last 2,048 bytes, clean drops control sequences and repairs the UTF-8, and the outer
 * blanks are trimmed. What is still over 1,024 bytes goes through lastLines, which relies on both
 * earlier steps.
 */
#include "host/provider/ProviderText.h"

#include "base/Text.h"

namespace korvo::host {
namespace {

constexpr std::size_t readBytes = 2048;
constexpr std::size_t shownBytes = 1024;
constexpr std::size_t shownLines = 8;
constexpr char escape = '\x1b';

// How long the control sequence is that begins with the escape character in front.
std::size_t sequenceSize(std::string_view text)
{
    if (text.size() < 2)
        return text.size();
    std::size_t size = 2;
    // Parameters run up to a final byte from 0x40 to 0x7e, which belongs to the sequence:
    // "\x1b[1;31m" is 7 bytes. An unfinished one takes the rest of the text.
    if (text[1] == '[') {
        while (size < text.size() && (text[size] < 0x40 || text[size] > 0x7e))
            ++size;
        return std::min(size + 1, text.size());
    }
    // These five open a string that ends with a bell or with escape and backslash. Other sequences
    // count as two bytes, so of "\x1b(B" the B stays.
    if (!std::string_view("PX]^_").contains(text[1]))
        return size;
    for (; size < text.size(); ++size) {
        if (text[size] == '\a')
            return size + 1;
        if (text[size] == escape && text.substr(size).starts_with("\x1b\\"))
            return size + 2;
    }
    return size;
}

std::string clean(std::string_view text)
{
    std::string cleaned;
    while (!text.empty()) {
        const char next = text.front();
        const CodePoint point = firstCodePoint(text);
        // A length of 0 marks a byte that isn't valid UTF-8. It still counts as one, or the loop
        // would never move on.
        std::size_t taken = std::max<std::size_t>(point.length, 1);
        if (next == escape)
            taken = sequenceSize(text);
        else if (next == '\t')
            cleaned += ' ';
        else if ((next == '\n' || next == '\r') && !cleaned.empty() && !cleaned.ends_with('\n'))
            cleaned += '\n';
        else if (point.length == 0)
            cleaned += "\xef\xbf\xbd";
        else if (point.value >= 0x20 && (point.value < 0x7f || point.value > 0x9f))
            cleaned += text.substr(0, point.length);
        text.remove_prefix(taken);
    }
    return cleaned;
}

std::string_view lastLines(std::string_view text)
{
    std::size_t start = text.size();
    for (std::size_t lines = 0; lines < shownLines && start != 0; ++lines) {
        // `start - 1` is the feed that ended the search before, so the next one begins a byte
        // earlier. This needs trimmed text without empty lines.
        const std::size_t feed = start == text.size() ? text.rfind('\n') : text.rfind('\n', start - 2);
        const std::size_t line = feed == std::string_view::npos ? 0 : feed + 1;
        if (text.size() - line > shownBytes)
            break;
        start = line;
    }
    if (start != text.size())
        return text.substr(start);
    // Reached when the last line alone is over the limit. The cut may fall inside a character, so
    // the start moves on to the next whole one.
    start = text.size() - shownBytes; // one line that is too long
    while (firstCodePoint(text.substr(start)).length == 0)
        ++start;
    return text.substr(start);
}

} // namespace

std::string sanitizeProviderText(std::string_view text)
{
    // The cut can split a character, whose remaining bytes then become replacement characters.
    const std::string cleaned = clean(text.substr(text.size() - std::min(text.size(), readBytes)));
    const std::size_t first = cleaned.find_first_not_of(" \n");
    if (first == std::string::npos)
        return {};
    const std::string_view trimmed =
        std::string_view(cleaned).substr(first, cleaned.find_last_not_of(" \n") + 1 - first);
    return std::string(trimmed.size() <= shownBytes ? trimmed : lastLines(trimmed));
}

} // namespace korvo::host
