#include "core/redaction/Summary.h"

#include "base/Text.h"
#include "core/redaction/Redaction.h"
#include "core/redaction/SecretRules.h"

#include <algorithm>
#include <array>

namespace korvo::core {
namespace {

constexpr std::string_view ellipsis = "…";
constexpr std::string_view weakEndings = " (,-:;"; // look cut off at the end of a summary

// A text in memory of a fixed size, whose words have one space between them.
class WordWriter {
public:
    explicit WordWriter(std::span<char> into) : into_(into) {}

    // Shows before the next piece, if there was one before.
    void space() { spaced_ = length_ != 0; }

    // All of the piece and its space, or nothing. `reserve` bytes must stay free behind it.
    bool put(std::string_view piece, std::size_t reserve = 0)
    {
        if (length_ + spaced_ + piece.size() + reserve > into_.size())
            return false;
        if (std::exchange(spaced_, false))
            into_[length_++] = ' ';
        std::ranges::copy(piece, into_.begin() + length_);
        length_ += piece.size();
        return true;
    }

    void removeLast() { --length_; }
    void trim(std::string_view characters) { length_ = view().find_last_not_of(characters) + 1; }

    std::string_view view() const { return {into_.data(), length_}; }
    std::size_t size() const { return length_; }

private:
    std::span<char> into_;
    std::size_t length_ = 0;
    bool spaced_ = false;
};

// ---- Links ----------------------------------------------------------------------------------------------------------

// Of the link that begins here, without the punctuation of the sentence around it; 0 for none.
std::size_t linkLength(std::string_view text)
{
    if (!equalsIgnoringCase(text.substr(0, 7), "http://") && !equalsIgnoringCase(text.substr(0, 8), "https://"))
        return 0;
    return text.substr(0, text.find_first_of("\t\r <>")).find_last_not_of("!\"'),.;`") + 1;
}

bool hasPrivatePath(std::string_view link)
{
    for (std::size_t slash; (slash = link.find('/')) != link.npos; link.remove_prefix(slash + 1))
        for (const std::string_view piece : {"invite", "token", "magic-link", "reset-password", "password-reset"})
            if (equalsIgnoringCase(link.substr(0, slash), piece))
                return true;
    return false;
}

// Anything but the place in a list can say who asks, or let someone in.
bool hasPrivateQuery(std::string_view link)
{
    const std::size_t mark = link.find('?');
    if (mark == link.npos)
        return false;
    for (std::string_view rest = link.substr(mark + 1);;) {
        const std::string_view piece = rest.substr(0, rest.find('&'));
        const std::size_t equals = piece.find('=');
        const std::string_view name = piece.substr(0, equals);
        const bool isPlace = (name == "page" || name == "limit") && equals + 1 < piece.size() &&
                             runEnd(piece, equals + 1, digit) == piece.size();
        if (!isPlace)
            return true;
        if (piece.size() == rest.size())
            return false;
        rest.remove_prefix(piece.size() + 1);
    }
}

bool hasInvisible(std::string_view text)
{
    while (!text.empty()) {
        const CodePoint character = firstCodePoint(text);
        if (character.length == 0 || isInvisible(character.value))
            return true;
        text.remove_prefix(character.length);
    }
    return false;
}

bool isPrivateLink(std::string_view link)
{
    return link.find_first_of("#%@\\") != link.npos || hasPrivatePath(link) || hasPrivateQuery(link) ||
           countSecrets(link) != 0;
}

// ---- Cleaning -------------------------------------------------------------------------------------------------------

std::string_view withoutLeadingDecoration(std::string_view line)
{
    while (!line.empty() && (std::string_view(" #->").contains(line[0]) || line.starts_with("* ")) &&
           !findKeyBlock(line, 0))
        line.remove_prefix(1);
    const std::size_t number = runEnd(line, 0, digit);
    const std::string_view rest = line.substr(number);
    return number != 0 && (rest.starts_with(") ") || rest.starts_with(". ")) ? rest.substr(2) : line;
}

enum class Cleaned : std::uint8_t { Whole, Cut, NotUtf8 };

// A dropped link takes the parentheses around it along. Tells how much of the line is done with.
std::size_t dropLink(std::string_view line, std::size_t length, WordWriter& into)
{
    const bool isInParentheses = into.view().ends_with('(') && line.substr(length).starts_with(')');
    if (!isInParentheses)
        return length;
    into.removeLast();
    into.trim(" ");
    return length + 1;
}

Cleaned clean(std::string_view line, bool keepLinks, WordWriter& into)
{
    line = withoutLeadingDecoration(line);
    while (!line.empty()) {
        if (const std::size_t length = linkLength(line); length != 0) {
            const std::string_view link = line.substr(0, length);
            if (keepLinks && !into.put(hasInvisible(link) ? redactedMark : link))
                return Cleaned::Cut;
            line.remove_prefix(keepLinks ? length : dropLink(line, length, into));
            continue;
        }
        const CodePoint character = firstCodePoint(line);
        if (character.length == 0)
            return Cleaned::NotUtf8;
        if (character.value == U' ' || character.value == U'\t' || character.value == U'\r' ||
            character.value == U'\u00A0')
            into.space();
        else if (character.value != U'*' && character.value != U'`' && !isInvisible(character.value) &&
                 !into.put(line.substr(0, character.length)))
            return Cleaned::Cut;
        line.remove_prefix(character.length);
    }
    return Cleaned::Whole;
}

// ---- Fitting --------------------------------------------------------------------------------------------------------

// Copies a clean text without its secrets and private links. False when it doesn't fit. Behind a link or a mark, which
// can't be cut, `reserve` bytes stay free.
bool fit(std::string_view text, WordWriter& into, std::size_t reserve)
{
    SecretFinder finder(text);
    auto secret = finder.next();
    for (std::size_t place = 0; place < text.size();) {
        const std::string_view rest = text.substr(place);
        std::string_view shown = redactedMark;
        std::size_t length = shown.size();
        if (secret && place == secret->begin) {
            length = secret->end - place;
        } else if (const std::size_t link = linkLength(rest); link != 0) {
            length = link;
            const bool holdsSecret = secret && secret->begin < place + link;
            if (!holdsSecret && !isPrivateLink(rest.substr(0, link)))
                shown = rest.substr(0, link);
        } else if (!rest.starts_with(redactedMark)) {
            length = firstCodePoint(rest).length;
            shown = rest.substr(0, length);
        }
        if (shown == " ")
            into.space();
        else if (!into.put(shown, shown.size() > 4 ? reserve : 0))
            return false;
        place += length;
        for (; secret && secret->begin < place; secret = finder.next())
            place = std::max(place, secret->end);
    }
    return true;
}

} // namespace

std::optional<std::size_t> summarizeLine(std::string_view line, std::span<char> output, const SummaryRules& rules)
{
    // Secrets are looked for in the clean text: `**password:** x` shows its own only there.
    std::array<char, 4096> memory;
    WordWriter text(memory);
    const Cleaned cleaned = clean(line, rules.keepLinks, text);
    if (cleaned == Cleaned::NotUtf8)
        return std::nullopt;
    std::string_view whole = text.view();
    if (cleaned == Cleaned::Cut) // a secret that lost its end might not be known for one
        whole = whole.substr(0, whole.rfind(' ') + 1);

    WordWriter summary(output);
    const bool fits = fit(whole, summary, rules.ellipsis ? ellipsis.size() : 0) && cleaned == Cleaned::Whole;
    if (!fits) {
        if (!rules.ellipsis || output.size() < ellipsis.size())
            return std::nullopt;
        return appendEllipsis(output, summary.size());
    }
    if (!rules.keepLinks)
        summary.trim(weakEndings);
    return summary.size();
}

std::size_t appendEllipsis(std::span<char> output, std::size_t length)
{
    const std::string_view text(output.data(), length);
    std::size_t end = std::min(length, output.size() - ellipsis.size());
    while (end != 0 && end < length && (static_cast<unsigned char>(text[end]) & 0xC0) == 0x80)
        --end;
    end = text.substr(0, end).find_last_not_of(weakEndings) + 1;
    std::ranges::copy(ellipsis, output.begin() + end);
    return end + ellipsis.size();
}

bool isInvisible(char32_t character)
{
    constexpr std::pair<char32_t, char32_t> ranges[] = {
        {0x0000, 0x001F}, {0x007F, 0x009F}, {0x00AD, 0x00AD}, {0x061C, 0x061C}, {0x180E, 0x180E}, {0x200B, 0x200F},
        {0x202A, 0x202E}, {0x2060, 0x206F}, {0xFEFF, 0xFEFF}, {0xFFF9, 0xFFFB},
    };
    return std::ranges::any_of(ranges,
                               [=](auto range) { return character >= range.first && character <= range.second; });
}

} // namespace korvo::core
