#include "client/store/history/TextQuery.h"

#include "base/Text.h"

#include <algorithm>
#include <cstdint>
#include <unicode/uchar.h>
#include <unicode/unorm2.h>
#include <vector>

namespace korvo {
namespace {

// Text without case and marks, and for each of its bytes the place that it comes from; none are needed where both are
// ASCII.
struct Folded {
    std::string text;
    std::vector<std::uint32_t> places;
};

void append(Folded& folded, char32_t character, std::size_t place)
{
    char bytes[4];
    const std::size_t size = writeUtf8(character, bytes);
    folded.text.append(bytes, size);
    folded.places.insert(folded.places.end(), size, static_cast<std::uint32_t>(place));
}

// A letter with marks is the letter, and the marks that follow one are nothing.
void appendFolded(Folded& folded, char32_t character, std::size_t place)
{
    static const UNormalizer2* const decomposition = [] {
        UErrorCode error = U_ZERO_ERROR;
        return unorm2_getNFDInstance(&error);
    }();
    UChar parts[32];
    UErrorCode error = U_ZERO_ERROR;
    const std::int32_t length =
        unorm2_getDecomposition(decomposition, static_cast<UChar32>(character), parts, std::size(parts), &error);
    const auto appendPart = [&](UChar32 part) {
        if (u_charType(part) != U_NON_SPACING_MARK)
            append(folded, static_cast<char32_t>(u_foldCase(part, U_FOLD_CASE_DEFAULT)), place);
    };
    if (length < 0 || U_FAILURE(error))
        return appendPart(static_cast<UChar32>(character));
    for (std::int32_t i = 0; i < length;) {
        UChar32 part;
        U16_NEXT(parts, i, length, part);
        appendPart(part);
    }
}

Folded fold(std::string_view text)
{
    Folded folded;
    folded.text.resize(text.size());
    unsigned char all = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        all |= static_cast<unsigned char>(text[i]);
        folded.text[i] = lowered(text[i]);
    }
    if (all < 0x80)
        return folded;

    folded.text.clear();
    folded.text.reserve(text.size());
    folded.places.reserve(text.size() + 1);
    for (std::size_t i = 0; i < text.size();) {
        const CodePoint next = firstCodePoint(text.substr(i));
        if (next.length > 1) {
            appendFolded(folded, next.value, i);
        } else { // a byte that is no character stands for itself
            folded.text += lowered(text[i]);
            folded.places.push_back(static_cast<std::uint32_t>(i));
        }
        i += std::max<std::size_t>(next.length, 1);
    }
    folded.places.push_back(static_cast<std::uint32_t>(text.size()));
    return folded;
}

} // namespace

TextQuery::TextQuery(std::string_view words, bool ignoresCase)
    : words_(ignoresCase ? fold(words).text : std::string(words)), ignoresCase_(ignoresCase)
{
}

std::optional<TextQuery::Match> TextQuery::find(std::string_view text) const
{
    if (words_.empty()) // nothing but marks
        return std::nullopt;
    const Folded folded = ignoresCase_ ? fold(text) : Folded();
    const std::size_t begin = (ignoresCase_ ? std::string_view(folded.text) : text).find(words_);
    if (begin == std::string_view::npos)
        return std::nullopt;
    const std::size_t end = begin + words_.size();
    return folded.places.empty() ? Match{begin, end} : Match{folded.places[begin], folded.places[end]};
}

// A letter has up to four bytes and here and there a mark of two.
std::size_t TextQuery::longestMatch() const
{
    return ignoresCase_ ? words_.size() * 6 : words_.size();
}

} // namespace korvo
