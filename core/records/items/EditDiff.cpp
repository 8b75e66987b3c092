/*
 * Writes the change between two texts as one unified diff hunk, working on string views alone.
 * Equal lines are counted from the front, then from the back of what is left, and everything in
 * between is removed or added, even lines that match there. Writing uses up the views from front
 * to back, so the writing calls have to follow the order of the hunk.
 */
#include "core/records/items/EditDiff.h"

namespace korvo::core {
namespace {

constexpr std::size_t context = 3;

// Lines in a row; line feeds at the very end make no lines of their own.
struct Lines {
    std::string_view text;
    std::size_t count;

    // The count is taken from the trimmed text, which works because text is declared first.
    // "a\nb\n" gives two lines, "\n" one empty line and "" none.
    explicit Lines(std::string_view all)
        : text(all.substr(0, all.find_last_not_of('\n') + 1)),
          count(all.empty() ? 0 : 1 + static_cast<std::size_t>(std::ranges::count(text, '\n')))
    {
    }

    std::string_view takeFirst()
    {
        const std::size_t end = std::min(text.find('\n'), text.size());
        const std::string_view line = text.substr(0, end);
        // The last line has no line feed after it, so the cut stops at the end of the text.
        text.remove_prefix(std::min(end + 1, text.size()));
        --count;
        return line;
    }

    void drop(std::size_t lines)
    {
        while (lines-- != 0)
            takeFirst();
    }
};

// How many whole lines both begin with.
std::size_t commonLines(const Lines& one, const Lines& other)
{
    // An empty text stands for no line or for one empty line, and only the count tells them apart.
    if (one.count == 0 || other.count == 0)
        return 0;
    const auto ends = [](std::string_view text, std::size_t at) { return at == text.size() || text[at] == '\n'; };
    const auto [inOne, inOther] = std::ranges::mismatch(one.text, other.text);
    const auto same = static_cast<std::size_t>(inOne - one.text.begin());
    const auto lines = static_cast<std::size_t>(std::count(one.text.begin(), inOne, '\n'));
    // The line at the mismatch counts only if it ends there in both: "a\nb" and "a\nbc" share one
    // line, and so do "a" and "a\nb".
    return lines + (ends(one.text, same) && ends(other.text, same));
}

// How many whole lines both end with.
std::size_t commonLastLines(const Lines& one, const Lines& other)
{
    if (one.count == 0 || other.count == 0)
        return 0;
    const auto begins = [](std::string_view text, std::size_t same) {
        return same == text.size() || text[text.size() - same - 1] == '\n';
    };
    const auto found = std::mismatch(one.text.rbegin(), one.text.rend(), other.text.rbegin(), other.text.rend());
    const auto same = static_cast<std::size_t>(found.first - one.text.rbegin());
    const auto lines = static_cast<std::size_t>(std::count(one.text.rbegin(), found.first, '\n'));
    return lines + (begins(one.text, same) && begins(other.text, same));
}

void appendLines(LimitedText& diff, std::string_view sign, Lines& from, std::size_t count)
{
    while (count-- != 0 && !diff.isFull())
        diff << sign << from.takeFirst() << "\n";
}

void appendRange(LimitedText& diff, std::string_view sign, std::size_t start, std::size_t count)
{
    // Lines are numbered from 1, but an empty range names the line before it: start 2 gives "3,4"
    // for four lines and "2,0" for none.
    diff << sign << (count > 0 ? start + 1 : start) << "," << count;
}

} // namespace

void appendHunk(LimitedText& diff, std::string_view before, std::string_view after)
{
    Lines old(before), now(after);
    const std::size_t same = commonLines(old, now);
    if (same == old.count && same == now.count)
        return;

    const std::size_t start = same - std::min(same, context);
    old.drop(start);
    now.drop(same);
    Lines rest = old;
    rest.drop(same - start);
    // Compared only past the common beginning, so that no line counts twice: from "a\na" to
    // "a\na\na" nothing is removed and one line added.
    const std::size_t sameAtEnd = commonLastLines(rest, now);
    const std::size_t contextAfter = std::min(sameAtEnd, context);
    const std::size_t removed = rest.count - sameAtEnd;
    const std::size_t added = now.count - sameAtEnd;

    appendRange(diff, "@@ -", start, same - start + removed + contextAfter);
    appendRange(diff, " +", start, same - start + added + contextAfter);
    diff << " @@\n";
    appendLines(diff, " ", old, same - start);
    appendLines(diff, "-", old, removed);
    appendLines(diff, "+", now, added);
    appendLines(diff, " ", old, contextAfter);
}

} // namespace korvo::core
