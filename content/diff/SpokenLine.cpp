/*
 * Makes the sentence for one line of a diff from three facts: its kind, whether it has anything
 * but space in it, and whether its number is known. The kind picks a row of localized functions,
 * the other two pick the function in it.
 */
#include "content/diff/SpokenLine.h"

#include "localization/texts/content.h"

namespace korvo::content {
namespace {

struct Sentences {
    std::string (*line)(std::int64_t, std::string_view);
    std::string (*blankLine)(std::int64_t);
    std::string (*lineSomewhere)(std::string_view);
    std::string (*blankLineSomewhere)();
};
constexpr Sentences sentences[] = { // by kind
    {texts::addedLine, texts::addedBlankLine, texts::addedLineSomewhere, texts::addedBlankLineSomewhere},
    {texts::removedLine, texts::removedBlankLine, texts::removedLineSomewhere, texts::removedBlankLineSomewhere},
    {texts::line, texts::blankLine, texts::lineSomewhere, texts::blankLineSomewhere},
};

bool isBlank(std::string_view text)
{
    // Takes whole UTF-8 sequences off the front, as the wide spaces have more than one byte. An
    // empty text is blank.
    while (!text.empty()) {
        const std::string_view space[] = {" ", "\t", "\u00a0", "\u3000", "\r"};
        const auto found = std::ranges::find_if(space, [&](std::string_view one) { return text.starts_with(one); });
        if (found == std::end(space))
            return false;
        text.remove_prefix(found->size());
    }
    return true;
}

} // namespace

std::string spoken(const DiffLine& line)
{
    const bool isEmpty = isBlank(line.text);
    // Notes must be answered before the table is used, which has no row for them.
    if (line.kind == DiffLine::Kind::Note)
        return isEmpty ? texts::blank() : std::string(line.text);
    const Sentences& said = sentences[static_cast<int>(line.kind)];
    // A context line has two numbers and is read with the new one; a removed line has only the
    // old.
    const std::int64_t number = line.newLine ? line.newLine : line.oldLine;
    if (number)
        return isEmpty ? said.blankLine(number) : said.line(number, line.text);
    return isEmpty ? said.blankLineSomewhere() : said.lineSomewhere(line.text);
}

} // namespace korvo::content
