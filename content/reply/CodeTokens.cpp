/*
 * Marks strings, comments, keywords and numbers in code with one set of rules for all languages,
 * and finds the display name of a language. The Scanner goes through the bytes once: the class of
 * the byte at at_ chooses a method, which either adds a token and moves to its end or steps over
 * plain text. The start of a line is looked at separately, because "#" makes a comment only there.
 * Tokens therefore come out in order and never overlap.
 */
#include "content/reply/CodeTokens.h"

#include "base/Text.h"

#include <algorithm>
#include <array>
#include <string>

namespace korvo::content {
namespace {

constexpr std::size_t longestCode = 128'000;

constexpr std::string_view keywords[] = {
    "let",    "var",    "func",  "class", "struct",   "if",     "else", "for",  "while", "return", "import",
    "from",   "def",    "async", "await", "try",      "throw",  "const", "function", "export", "true", "false",
    "null",   "nil",    "echo",  "cd",    "sudo",     "git",    "npm",  "swift", "then",  "fi",     "do",   "done"};

bool isKeyword(std::string_view word)
{
    // The longest keyword, "function", has 8 letters, so longer words skip the search. A longer
    // keyword would need a higher limit.
    return word.size() <= 8 && std::ranges::find(keywords, word) != std::end(keywords);
}

enum Part : std::uint8_t { other, letter, digit, quote, slash, hash, lineEnd };

// Letters of other alphabets count as letters.
constexpr auto parts = [] {
    // Bytes from 0x80 on belong to UTF-8 sequences, and counting them as letters keeps a word with
    // such characters in one piece.
    std::array<Part, 256> table{};
    for (int character = 0; character < 256; ++character)
        table[character] = character >= '0' && character <= '9'  ? digit
            : (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z') || character == '_'
                || character >= 0x80                             ? letter
            : character == '"' || character == '\''              ? quote
            : character == '/'                                   ? slash
            : character == '#'                                   ? hash
            : character == '\n'                                  ? lineEnd
                                                                 : other;
    return table;
}();

class Scanner {
public:
    explicit Scanner(std::string_view code) : code_(code) {}

    std::vector<CodeToken> scan()
    {
        startLine();
        // Each branch moves at_ forward, which is what ends the loop.
        while (at_ < code_.size()) {
            switch (part(at_)) {
            case lineEnd:
                ++at_;
                startLine();
                break;
            case quote: string(); break;
            case slash:
                if (code_.substr(at_, 2) == "//")
                    comment(at_);
                else
                    ++at_;
                break;
            case letter:
            case digit: word(); break;
            default: ++at_;
            }
        }
        return std::move(tokens_);
    }

private:
    // A char may be negative, so the cast is needed to reach the upper half of the table.
    Part part(std::size_t place) const { return parts[static_cast<unsigned char>(code_[place])]; }
    bool isWordPart(std::size_t place) const { return place < code_.size() && (part(place) == letter || part(place) == digit); }

    void add(std::size_t to, CodeToken::Kind kind)
    {
        // The casts lose nothing, as codeTokens() turns down code longer than longestCode.
        tokens_.push_back({static_cast<std::uint32_t>(at_), static_cast<std::uint32_t>(to), kind});
        at_ = to;
    }

    // Stops before the line break, so that scan() meets it and calls startLine() for the next
    // line. The token begins at at_, not at from, which is how the indent gets into it.
    void comment(std::size_t from) { add(std::min(code_.find('\n', from), code_.size()), CodeToken::Kind::Comment); }

    // A line whose first character is "#" is a comment, with its indent.
    void startLine()
    {
        std::size_t first = at_;
        while (first < code_.size() && (code_[first] == ' ' || code_[first] == '\t'))
            ++first;
        if (first < code_.size() && code_[first] == '#')
            comment(first);
        else
            at_ = first;
    }

    void string()
    {
        const char mark = code_[at_];
        std::size_t& unclosed = unclosed_[mark == '"'];
        if (at_ >= unclosed) { // else it's known that nothing closes it: many lone quotes cost no more than one
            std::size_t end = at_ + 1;
            while (end < code_.size() && code_[end] != mark) {
                // A backslash takes the next character with it, so "a\"b" is one string. Before a
                // line break or the end of the code it stops the search. A bare line break
                // doesn't, so a string may cover several lines.
                if (code_[end] != '\\')
                    ++end;
                else if (end + 1 < code_.size() && code_[end + 1] != '\n')
                    end += 2;
                else
                    break;
            }
            if (end < code_.size() && code_[end] == mark)
                return add(end + 1, CodeToken::Kind::String);
            // Before this place a quote of the same kind can only be an escaped one, and a search
            // from there would stop at the same end.
            unclosed = end;
        }
        ++at_;
    }

    void word()
    {
        std::size_t end = at_;
        const bool isNumber = part(at_) == digit;
        bool hasOnlyDigits = true;
        while (isWordPart(end))
            hasOnlyDigits &= part(end++) == digit;
        // A word that begins with a letter may have digits in it: "x1" is passed as a whole, and
        // its 1 is no number.
        if (!isNumber) {
            const std::string_view word = code_.substr(at_, end - at_);
            return isKeyword(word) ? add(end, CodeToken::Kind::Keyword) : void(at_ = end);
        }
        // Digits with letters behind them, as in "3px" or "0x1F", stay plain.
        if (!hasOnlyDigits)
            return void(at_ = end);
        std::size_t fraction = end + 1;
        while (fraction < code_.size() && part(fraction) == digit)
            ++fraction;
        // The point needs digits behind it and no letter after those. "3.14" is one number, "3."
        // gives just "3", and of "1.5em" only the "1" is marked. The test of end comes first,
        // since fraction may lie past the end of the code.
        const bool hasFraction = end < code_.size() && code_[end] == '.' && fraction > end + 1 && !isWordPart(fraction);
        add(hasFraction ? fraction : end, CodeToken::Kind::Number);
    }

    std::string_view code_;
    std::size_t at_ = 0;
    std::vector<CodeToken> tokens_;
    std::array<std::size_t, 2> unclosed_{}; // up to where ' and " are known to stand alone
};

struct Label {
    std::string_view language;
    std::string_view label;
};
constexpr Label labels[] = {
    {"ts", "TypeScript"}, {"typescript", "TypeScript"}, {"tsx", "TSX"},         {"js", "JavaScript"}, {"javascript", "JavaScript"},
    {"jsx", "JSX"},       {"swift", "Swift"},           {"zig", "Zig"},         {"rust", "Rust"},     {"rs", "Rust"},
    {"py", "Python"},     {"python", "Python"},         {"c", "C"},             {"md", "Markdown"},   {"kotlin", "Kotlin"},
    {"ruby", "Ruby"},     {"sh", "Shell"},              {"bash", "Shell"},      {"zsh", "Shell"},     {"shell", "Shell"},
    {"json", "JSON"},     {"yaml", "YAML"},             {"yml", "YAML"},        {"toml", "TOML"},     {"html", "HTML"},
    {"css", "CSS"},       {"sql", "SQL"},               {"go", "Go"},           {"cpp", "C++"},       {"markdown", "Markdown"},
    {"java", "Java"},     {"rb", "Ruby"}};

} // namespace

std::vector<CodeToken> codeTokens(std::string_view code, std::string_view language)
{
    // The language only has to be given; it doesn't change how the code is scanned.
    if (language.empty() || code.size() > longestCode)
        return {};
    return Scanner(code).scan();
}

std::string_view languageLabel(std::string_view language)
{
    const std::size_t first = language.find_first_not_of(" \t");
    if (first == language.npos)
        return {};
    const std::string_view name = language.substr(first, language.find_last_not_of(" \t") + 1 - first);
    const auto found = std::ranges::find_if(labels, [&](const Label& row) { return equalsIgnoringCase(row.language, name); });
    // An unknown language comes back as a view of the argument, with its spaces, so the result
    // must not outlive the text passed in.
    return found != std::end(labels) ? found->label : language;
}

} // namespace korvo::content
