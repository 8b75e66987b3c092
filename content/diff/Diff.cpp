/*
 * Turns the text of a diff into a flat list of lines and a list of hunks, which are index ranges
 * over it. The reader goes line by line and keeps one hunk open: "@@" starts a hunk, its announced
 * counts end it, and outside of it a line is a header, a note or loose text. A hunk is stored only
 * when the next one, another file or the end of the text closes it. Lines and names are views into
 * the text that the Diff owns, so that text must be in its final place before reading starts.
 */
#include "content/diff/Diff.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <optional>

namespace korvo::content {
namespace {

constexpr std::string_view headers[] = {
    "diff --git ", "diff --cc ", "diff --combined ", "index ", "--- ", "+++ ", "new file mode ", "deleted file mode ", "old mode ",
    "new mode ", "similarity index ", "dissimilarity index ", "rename from ", "rename to ", "copy from ", "copy to "};

// The listed marks end in a space, so "---x" is no header, and a bare "---" or "+++" has to be
// compared as a whole.
bool isHeader(std::string_view line)
{
    return line == "---" || line == "+++" || std::ranges::any_of(headers, [&](auto start) { return line.starts_with(start); });
}

std::string_view trimmed(std::string_view text)
{
    const std::size_t first = text.find_first_not_of(" \t");
    return first == text.npos ? std::string_view() : text.substr(first, text.find_last_not_of(" \t") + 1 - first);
}

// Takes the text only as a whole: "12" gives 12, while "12x", an empty text or a number too large
// for 64 bits gives nothing.
std::optional<std::int64_t> number(std::string_view text)
{
    std::int64_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size() ? std::optional(value) : std::nullopt;
}

// "-12,5": where the lines of one side begin, and how many they are.
struct Side {
    std::int64_t first = 0;
    std::optional<std::int64_t> count;
};

// Looks for the first word that begins with the mark. "-12,5" gives first 12 and count 5, "-12"
// means a single line, and "-3,x" leaves the count unset, so that the hunk is read without
// counting.
Side sideOf(std::string_view range, char mark)
{
    while (!range.empty()) {
        const std::string_view word = range.substr(0, range.find(' '));
        // The last word has no space behind it, and remove_prefix must not go past the end.
        range.remove_prefix(std::min(word.size() + 1, range.size()));
        if (word.empty() || word[0] != mark)
            continue;
        std::vector<std::string_view> pieces;
        for (std::string_view rest = word.substr(1); !rest.empty();) {
            const std::string_view piece = rest.substr(0, rest.find(','));
            rest.remove_prefix(std::min(piece.size() + 1, rest.size()));
            if (!piece.empty())
                pieces.push_back(piece);
        }
        if (pieces.empty())
            return {};
        return {number(pieces[0]).value_or(0), pieces.size() == 1 ? 1 : number(pieces[1])};
    }
    return {};
}

std::string_view cleanPath(std::string_view path)
{
    path = path.substr(0, path.find('\t')); // a time may follow
    return path.starts_with("a/") || path.starts_with("b/") ? path.substr(2) : path;
}

} // namespace

class DiffReader {
public:
    explicit DiffReader(Diff& diff) : diff_(diff) {}

    void read(std::string_view text, std::size_t maximumLines)
    {
        // A final line break ends the last line; it doesn't begin an empty one.
        if (text.ends_with('\n'))
            text.remove_suffix(1);
        diff_.lines.reserve(std::min<std::size_t>(maximumLines, static_cast<std::size_t>(std::ranges::count(text, '\n')) + 1));
        bool isWhole = false;
        for (; maximumLines > 0 && !isWhole; --maximumLines) {
            const std::size_t end = text.find('\n');
            isWhole = end == text.npos;
            take(text.substr(0, end));
            text.remove_prefix(isWhole ? text.size() : end + 1);
        }
        // The same number missing on both sides can only be context, which is what blank lines cut
        // off the end would be. After "@@ -1,3 +1,4 @@", "+a" and " b", 2 are left of each. If the
        // line limit ended the loop early, isWhole is false and nothing counts as missing.
        if (isWhole && isInHunk_ && isCounted_ && old_.left == new_.left)
            diff_.missingLines_ = old_.left;
        closeHunk();
    }

private:
    struct Numbers {
        std::int64_t next = 0;
        std::int64_t left = 0;

        // Counts the line even if it has no number to give. A start of 0, as in "-0,0" or after an
        // unreadable range, stays 0, and the largest number is repeated instead of overflowing.
        std::int64_t take()
        {
            --left;
            if (next < 1)
                return 0;
            return next < std::numeric_limits<std::int64_t>::max() ? next++ : next;
        }
    };

    // The order of the checks decides what a line means. "@@" and "diff " end even a hunk whose
    // counts aren't met, but headers are tried only outside a hunk, where "--- x" can't be a
    // removed line "-- x".
    void take(std::string_view line)
    {
        if (line.starts_with("@@"))
            return startHunk(line);
        if (line.starts_with("diff "))
            isInHunk_ = false;
        if (isInHunk_)
            return takeHunkLine(line);
        if (isHeader(line))
            return takeHeader(line);
        if (line == "\\ No newline at end of file")
            return add(DiffLine::Kind::Note, line);
        // A blank line is kept only inside a run of loose lines that has begun; between headers or
        // after a counted hunk it is dropped.
        const bool isOpen = diff_.lines.size() > hunk_.first;
        if (!line.empty() || (isOpen && hunk_.range.empty()))
            takeLooseLine(line);
    }

    void startHunk(std::string_view line)
    {
        closeHunk();
        isInHunk_ = true;
        const std::size_t end = line.find("@@", 2);
        const std::string_view range = line.substr(2, end == line.npos ? end : end - 2);
        // Without a closing "@@" the whole line becomes the range, so the hunk isn't taken for a
        // run without a header.
        hunk_.range = end == line.npos ? line : line.substr(0, end + 2);
        hunk_.context = end == line.npos ? std::string_view() : trimmed(line.substr(end + 2));
        const Side before = sideOf(range, '-'), after = sideOf(range, '+');
        isCounted_ = before.count && after.count;
        old_ = {before.first, before.count.value_or(0)};
        new_ = {after.first, after.count.value_or(0)};
    }

    void takeHunkLine(std::string_view line)
    {
        if (line.starts_with('\\'))
            add(DiffLine::Kind::Note, line);
        else if (line.starts_with('+'))
            add(DiffLine::Kind::Added, line.substr(1), 0, new_.take());
        else if (line.starts_with('-'))
            add(DiffLine::Kind::Removed, line.substr(1), old_.take(), 0);
        else
            add(DiffLine::Kind::Context, line.starts_with(' ') ? line.substr(1) : line, old_.take(), new_.take());
        // One side may fall below 0 while the other still waits for lines. A hunk without counts
        // goes on until the next "@@" or "diff " line.
        if (isCounted_ && old_.left <= 0 && new_.left <= 0)
            isInHunk_ = false;
    }

    void takeLooseLine(std::string_view line)
    {
        if (line.starts_with('+'))
            add(DiffLine::Kind::Added, line.substr(1));
        else if (line.starts_with('-'))
            add(DiffLine::Kind::Removed, line.substr(1));
        else
            add(DiffLine::Kind::Context, line.starts_with(' ') ? line.substr(1) : line);
    }

    // Only lines that name a path do anything here. "--- " counts just while no file is known,
    // since "+++ " names the newer side, and "/dev/null" is passed over, so a deleted file keeps
    // the name it had.
    void takeHeader(std::string_view line)
    {
        std::string_view path;
        if (line.starts_with("+++ "))
            path = cleanPath(line.substr(4));
        else if (line.starts_with("diff --git "))
            path = cleanPath(line.substr(line.rfind(' ') + 1));
        else if (line.starts_with("--- ") && file_.empty())
            path = cleanPath(line.substr(4));
        else if (line.starts_with("rename to "))
            path = line.substr(10);
        if (path.empty() || path == "/dev/null")
            return;
        const bool isNew = diff_.files.empty() || diff_.files.back() != path;
        // This comes before file_ changes, because closeHunk() gives the hunk the file of that
        // moment. A "diff --git " line closes it even if it names the same file again.
        if (line.starts_with("diff --git ") || isNew)
            closeHunk();
        file_ = path;
        if (isNew)
            diff_.files.push_back(path);
    }

    void add(DiffLine::Kind kind, std::string_view text, std::int64_t oldLine = 0, std::int64_t newLine = 0)
    {
        diff_.added += kind == DiffLine::Kind::Added;
        diff_.removed += kind == DiffLine::Kind::Removed;
        diff_.largestNumber_ = std::max({diff_.largestNumber_, oldLine, newLine});
        diff_.hasOldLines_ |= oldLine > 0;
        diff_.lines.push_back({kind, text, oldLine, newLine});
    }

    void closeHunk()
    {
        hunk_.count = diff_.lines.size() - hunk_.first;
        hunk_.file = file_;
        // A header without lines is still a hunk, but nothing at all between two headers is not.
        if (hunk_.count > 0 || !hunk_.range.empty())
            diff_.hunks.push_back(hunk_);
        hunk_ = {};
        hunk_.first = diff_.lines.size();
    }

    Diff& diff_;
    Hunk hunk_; // being read
    std::string_view file_;
    Numbers old_, new_;
    bool isCounted_ = false; // the header said how many lines the hunk has
    bool isInHunk_ = false;
};

std::shared_ptr<const Diff> Diff::read(std::string text, std::size_t maximumLines)
{
    // The constructor is private, which rules out make_shared. The views are taken from text_
    // after the move, as a short string's characters change their place when it is moved.
    const std::shared_ptr<Diff> diff(new Diff(std::move(text)));
    DiffReader(*diff).read(diff->text_, maximumLines);
    return diff;
}

std::shared_ptr<const Diff> Diff::plain(std::string text)
{
    const std::shared_ptr<Diff> diff(new Diff(std::move(text)));
    std::string_view rest = diff->text_;
    if (rest.ends_with('\n'))
        rest.remove_suffix(1);
    // Runs at least once, so an empty text has one empty line with the number 1.
    for (bool isLast = false; !isLast;) {
        const std::size_t end = rest.find('\n');
        isLast = end == rest.npos;
        diff->largestNumber_ = static_cast<std::int64_t>(diff->lines.size()) + 1;
        diff->lines.push_back({DiffLine::Kind::Context, rest.substr(0, end), 0, diff->largestNumber_});
        rest.remove_prefix(isLast ? rest.size() : end + 1);
    }
    diff->hunks.emplace_back().count = diff->lines.size();
    return diff;
}

int Diff::numberDigits() const
{
    int digits = 2;
    // Two digits are given, so counting starts at the hundreds: 99 leaves 0 and stays at 2, 100
    // leaves 1 and makes 3.
    for (std::int64_t rest = largestNumber_ / 100; rest > 0; rest /= 10)
        ++digits;
    return digits;
}

bool Diff::hasOldLines() const { return hasOldLines_; }
bool Diff::hasNumbers() const { return largestNumber_ > 0; }

std::string Diff::patch() const
{
    std::string patch = text_;
    if (!patch.ends_with('\n'))
        patch += '\n';
    // The limit keeps a header with a huge count from filling the patch with line breaks.
    patch.append(static_cast<std::size_t>(std::clamp<std::int64_t>(missingLines_, 0, 100)), '\n');
    return patch;
}

DiffTotals diffTotals(std::string_view text)
{
    // Reads without a line limit, as the default one would cut the totals of a long diff short.
    const auto diff = Diff::read(std::string(text), std::numeric_limits<std::size_t>::max());
    return {diff->added, diff->removed};
}

} // namespace korvo::content
