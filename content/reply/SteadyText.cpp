/*
 * Trims and completes Markdown that is still being streamed. steady() first lets findLastLines()
 * find the last three lines and the fence that is still open; inside code the text passes nearly
 * unchanged. Otherwise dropFrom() cuts a last line of mere marks or an unfinished table head, and
 * closed() scans from startOfWords() with a stack of open marks, which withEnds() then closes. All
 * the views point into the caller's text, which has to outlive the object, and text_ shrinks from
 * step to step, so their order matters.
 */
#include "content/reply/SteadyText.h"

#include <algorithm>
#include <cctype>
#include <vector>

namespace korvo::content {
namespace {

bool isBlank(char character) { return character == ' ' || character == '\t'; }
bool isSpace(char character) { return isBlank(character) || character == '\n' || character == '\r'; }
// Bytes with the high bit set are parts of UTF-8 characters outside ASCII and count as letters.
bool isWordPart(char character) { return std::isalnum(static_cast<unsigned char>(character)) || character & 0x80; }

std::string_view withoutIndent(std::string_view line)
{
    // A line of blanks alone gives npos, which min() turns into the whole length; removing more
    // than that would be undefined.
    line.remove_prefix(std::min(line.size(), line.find_first_not_of(" \t")));
    return line;
}

std::size_t runLength(std::string_view text, std::size_t from)
{
    // `from` must lie inside the text, since its character is read; a run that reaches the end
    // gives npos and is cut to the size.
    const std::size_t end = text.find_first_not_of(text[from], from);
    return std::min(end, text.size()) - from;
}

// The backticks or tildes with which a line opens or closes code, none if it does neither.
std::string_view fenceOf(std::string_view line)
{
    // Marks of quotes and lists are skipped first, so "> - ```cpp" gives "```".
    line = withoutIndent(line.substr(std::min(line.size(), line.find_first_not_of(" \t>*+-"))));
    if (line.empty() || (line[0] != '`' && line[0] != '~'))
        return {};
    const std::size_t length = runLength(line, 0);
    return length >= 3 ? line.substr(0, length) : std::string_view();
}

bool endsFence(std::string_view line, std::string_view fence)
{
    const std::string_view end = fenceOf(line);
    // The closing run may be longer than the opening one but not shorter, and no words may follow
    // it: "````" ends "```", "```cpp" doesn't. The fence must not be empty.
    return end.starts_with(fence) && withoutIndent(line).find_first_not_of(std::string{fence[0], ' ', '\t', '\r'}) == line.npos;
}

// Whether the line could still become a list item, a heading, a rule, a quote or code.
bool hasOnlyMarks(std::string_view line)
{
    std::string_view rest = withoutIndent(line);
    if (rest.empty())
        return false;
    const std::size_t digits = std::min(rest.size(), rest.find_first_not_of("0123456789"));
    // At most nine digits can number a list item, so "12" and "3) [ ]" still wait, while a longer
    // number is taken for words.
    if (digits > 0 && digits < 10 && rest.substr(digits).find_first_not_of(".) \t[xX]") == rest.npos)
        return true;
    // The x stands here for "- [x]"; the check for a letter keeps a line that begins with "x" from
    // being held back as marks.
    return rest.find_first_not_of("-=#*+_>`~|: \t[xX]") == rest.npos && !std::isalpha(static_cast<unsigned char>(rest[0]));
}

bool isRow(std::string_view line) { return withoutIndent(line).starts_with('|'); }

class HalfWritten {
public:
    explicit HalfWritten(std::string_view markdown) : text_(markdown) {}

    std::string steady()
    {
        findLastLines();
        if (!fence_.empty()) { // code is written as it comes, but for the line that may close it
            // Even a single backtick waits here, as it may grow into the closing fence. An empty
            // last line passes the test too, but then nothing is cut.
            if (withoutIndent(last_).find_first_not_of(fence_[0]) == last_.npos)
                dropFrom(last_);
            return std::string(text_);
        }
        // An opening fence waits until its line has ended, because the language behind it may
        // still be growing.
        if (!fenceOf(last_).empty() || hasOnlyMarks(last_))
            dropFrom(last_);
        // last_ still holds what was just cut from text_. With "| a |\n|-" the dashes go first and
        // the head goes after them; once "| --- |" has its line break, before_ is no longer a head
        // and both stay.
        const bool isHead = isRow(before_) && !isRow(beforeThat_);
        if (isRow(last_) && !isRow(before_))
            dropFrom(last_);
        else if (isHead && (last_.empty() || withoutIndent(last_).find_first_not_of("|:- \t") == last_.npos))
            dropFrom(before_);
        return closed();
    }

private:
    void findLastLines()
    {
        for (std::string_view rest = text_; !rest.empty();) {
            const std::size_t end = rest.find('\n');
            const std::string_view line = rest.substr(0, end);
            if (end == rest.npos) {
                last_ = line;
                return;
            }
            rest.remove_prefix(end + 1);
            beforeThat_ = before_;
            before_ = line;
            if (fence_.empty())
                fence_ = fenceOf(line);
            else if (endsFence(line, fence_))
                fence_ = {};
        }
        // The view is empty but must still point to the end of text_, since dropFrom() works out
        // its cut from the address.
        last_ = text_.substr(text_.size());
    }

    void dropFrom(std::string_view line) { text_ = text_.substr(0, static_cast<std::size_t>(line.data() - text_.data())); }

    // Where the words began that an open mark can reach: a paragraph, an item, a heading, a cell.
    std::size_t startOfWords() const
    {
        std::size_t start = text_.size();
        while (start > 0) {
            // The search starts before the break that ends this line. Where no earlier break
            // exists, npos + 1 gives 0.
            const std::size_t line = start < 2 ? 0 : text_.rfind('\n', start - 2) + 1;
            const std::string_view words = withoutIndent(text_.substr(line, start - line));
            if (words.empty() || words[0] == '\n' || words[0] == '\r')
                return start;
            if (words[0] == '|')
                return text_.rfind('|') + 1;
            start = line;
            // The scan starts behind the first mark, or the "*" of a list item would be read as
            // emphasis.
            if (words[0] == '#' || words[0] == '>' || words.starts_with("- ") || words.starts_with("* ")
                || words.starts_with("+ "))
                return start + static_cast<std::size_t>(words.data() - text_.data() - line) + 1;
            const std::size_t digits = words.find_first_not_of("0123456789");
            if (digits != 0 && digits != words.npos && (words[digits] == '.' || words[digits] == ')'))
                break;
        }
        return start;
    }

    std::string closed() const
    {
        std::string_view text = text_;
        std::vector<std::string_view> open;
        std::size_t bracket = text.npos;
        for (std::size_t at = startOfWords(); at < text.size();) {
            const char mark = text[at];
            if (mark == '\\') {
                at += 2;
            } else if (mark == '`') {
                const std::string_view ticks = text.substr(at, runLength(text, at));
                std::size_t end = text.find(ticks, at + ticks.size());
                // Code ends only at a run of the same length, so longer runs on the way are
                // skipped whole.
                while (end != text.npos && runLength(text, end) != ticks.size())
                    end = text.find(ticks, end + runLength(text, end));
                // Backticks at the very end hold nothing yet and are dropped: "a `" gives "a ",
                // but "a `b" gives "a `b`".
                if (end == text.npos)
                    return at + ticks.size() == text.size() ? withEnds(text.substr(0, at), {}, open) : withEnds(text, ticks, open);
                at = end + ticks.size();
            } else if (mark == '[') {
                bracket = at++;
            } else if (mark == ']' && bracket != text.npos && text.substr(at).starts_with("](")) {
                // "see [docs](htt" gives "see docs". The bracket's index stays valid, as
                // withEnds() changes only what comes after it.
                const std::size_t end = text.find_first_of(")\n", at);
                if (end == text.npos) // the address of a link, which nobody is to read: its words stand alone for now
                    return withEnds(text.substr(0, at), {}, open).erase(bracket, 1);
                at = end + 1;
                bracket = text.npos;
            } else if (mark == '*' || mark == '_' || mark == '~') {
                const std::string_view run = text.substr(at, runLength(text, at));
                const char before = at ? text[at - 1] : ' ';
                at += run.size();
                const char after = at < text.size() ? text[at] : ' ';
                if (!open.empty() && open.back()[0] == mark && !isSpace(before)) {
                    // A shorter run at the end is the first half of the closing mark: "**very*"
                    // loses its "*" and gets the whole "**".
                    if (run.size() >= open.back().size())
                        open.pop_back();
                    else if (at == text.size())
                        return withEnds(text.substr(0, at - run.size()), {}, open);
                } else if (at == text.size() && !isWordPart(before)) {
                    // Marks without a word behind them would show as characters, so "it is **"
                    // gives "it is ".
                    return withEnds(text.substr(0, at - run.size()), {}, open);
                } else if (!isSpace(after) && !isWordPart(before) && (mark != '~' || run.size() == 2)) {
                    // "snake_case" and "2 * 3" open nothing, since one mark follows a letter and
                    // the other stands before a blank; tildes count only in pairs.
                    open.push_back(run);
                }
            } else {
                ++at;
            }
        }
        return withEnds(text, {}, open);
    }

    static std::string withEnds(std::string_view text, std::string_view code,
                                const std::vector<std::string_view>& open)
    {
        if (code.empty() && open.empty())
            return std::string(text);
        // A mark behind a blank wouldn't close, so "**a " gives "**a**". Blanks in open code stay.
        if (code.empty())
            while (!text.empty() && isSpace(text.back()))
                text.remove_suffix(1);
        std::string closed(text);
        closed += code;
        // The innermost mark closes first: "*_a" gives "*_a_*".
        for (auto mark = open.rbegin(); mark != open.rend(); ++mark)
            closed += *mark;
        return closed;
    }

    std::string_view text_;
    std::string_view last_, before_, beforeThat_; // lines; the last one has no end yet
    std::string_view fence_;                      // of the code that is open at the end
};

} // namespace

std::string steadyText(std::string_view markdown)
{
    return HalfWritten(markdown).steady();
}

} // namespace korvo::content
