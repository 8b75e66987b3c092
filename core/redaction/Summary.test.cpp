/*
 * Checks one-line summaries, mostly by tables of a line and the text expected from it. A helper
 * gives summarizeLine a buffer of the chosen capacity and returns the filled part, or nothing when
 * the line is turned down. The cases cover decoration, links, secrets and the edge of the buffer.
 */
#include "core/redaction/Summary.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

std::optional<std::string> summary(std::string_view line, SummaryRules rules = {}, std::size_t capacity = 160)
{
    std::string output(capacity, '\0');
    const auto length = summarizeLine(line, output, rules);
    if (!length)
        return std::nullopt;
    output.resize(*length);
    return output;
}

constexpr SummaryRules withLinks{.keepLinks = true};

TEST(Summary, LeavesThePlainText)
{
    // `12. ` goes as a list number, while 3.5 stays because no blank follows its dot. A dropped
    // link takes its parentheses along.
    const std::pair<std::string, std::string> cases[] = {
        {"- ## > * ", ""},
        {"", ""},
        {"> * 12. **Fix** the `parser`", "Fix the parser"},
        {"3) done", "done"},
        {"3.5 times", "3.5 times"},
        {"a \t\u00a0 b\u200b\u202ec\u00ad", "a bc"},
        {"done -", "done"},
        {"see (https://a.b/c), then", "see, then"},
        {"see https://a.b/c now", "see now"},
        {"https://a.b/c", ""},
        {"HTTP://A.B: more", "more"},
        {"read https://a.b/c.", "read ."},
    };
    for (const auto& [line, text] : cases)
        EXPECT_EQ(summary(line), text) << line;
    // A stray byte, a sequence cut short, an overlong zero and a surrogate: one of them is enough
    // to give up the whole line.
    for (const std::string line : {"a\xff", "a\xe2\x82", "\xc0\x80", "\xed\xa0\x80"})
        EXPECT_EQ(summary(line), std::nullopt);
}

TEST(Summary, KeepsOnlyLinksThatTellNothing)
{
    const std::pair<std::string, std::string> cases[] = {
        {"see https://a.b/c?page=2&limit=50.", "see https://a.b/c?page=2&limit=50."},
        {"https://a.b/invite", "https://a.b/invite"},
        {"https://a.b/Invite/x", "[redacted]"},
        {"https://a.b/magic-link/x, ok", "[redacted], ok"},
        {"https://a.b/c#d", "[redacted]"},
        {"https://a.b/%20", "[redacted]"},
        {"https://me:x@a.b/", "[redacted]"},
        {"https://a.b/c?", "[redacted]"},
        {"https://a.b/c?page=x", "[redacted]"},
        {"https://a.b/c?q=1", "[redacted]"},
        {"https://a.b/c\u200bd", "[redacted]"},
        {"https://a.b/a1b2c3d4e5f6g7", "[redacted]"},
        {"ht**tps://a.b/invite/x**", "[redacted]"}, // whole only in the summary
    };
    for (const auto& [line, text] : cases)
        EXPECT_EQ(summary(line, withLinks), text) << line;
}

TEST(Summary, HoldsNoSecrets)
{
    // `- token:` counts only because its list mark is dropped first: behind a hyphen it would pass
    // for prose. The hyphens of a key block must not be dropped as such marks.
    const std::pair<std::string, std::string> cases[] = {
        {"I set password=hunter2 there", "I set password=[redacted] there"},
        {"**password:** hunter2", "password: [redacted]"},
        {"- token: `abc`", "token: [redacted]"},
        {"run --token abc", "run --token [redacted]"},
        {"pass\u200bword=hunter2", "password=[redacted]"},
        {"key sk" "-abcdefabcdef", "key [redacted]"},
        {"Bearer abcdefgh1 works", "Bearer [redacted] works"},
        {"the code K7 9Q 2X 4M B8 1Z", "the code [redacted]"},
        {"- -----BEGIN KEY----- abc", "[redacted]"},
    };
    for (const auto& [line, text] : cases) {
        EXPECT_EQ(summary(line), text) << line;
        EXPECT_EQ(summary(line, withLinks), text) << line;
    }
    // One that begins in a link and goes on behind it.
    EXPECT_EQ(summary("see https://a.b/c?page=2 9Q 2X 4M B8 1Z 3K", withLinks), "see [redacted]");
}

TEST(Summary, FitsOrEndsInAnEllipsis)
{
    const SummaryRules cut{.ellipsis = true, .keepLinks = true};
    EXPECT_EQ(summary("0123456789", {}, 10), "0123456789");
    EXPECT_EQ(summary("0123456789a", {}, 10), std::nullopt);
    EXPECT_EQ(summary("0123456789a", cut, 10), "0123456…");
    EXPECT_EQ(summary("0123 (, 6789", cut, 10), "0123…");
    EXPECT_EQ(summary("01234éééé", cut, 10), "01234é…");
    // The cut at 7 would split the first 漢, which begins at 6, so it moves back there.
    EXPECT_EQ(summary("012345漢漢", cut, 10), "012345…");
    // Up to the link's end it takes 1 + 1 + 10 bytes, and 3 more stay free for an ellipsis. So 15
    // suffice and 14 don't, though the whole text has just 14.
    EXPECT_EQ(summary("a http://b.c d", cut, 15), "a http://b.c d");
    EXPECT_EQ(summary("a http://b.c d", cut, 14), "a…"); // a link is there whole or not at all
    EXPECT_EQ(summary("secret=x secret=x", cut, 30), "secret=[redacted] secret=…");
    // The clean text stops at 4096 bytes and then goes back to its last space, which leaves the
    // password whole. The 5000 letters below have no space, so nothing is left of them.
    EXPECT_EQ(summary("password=" + std::string(3000, 'x') + " " + std::string(3000, 'y'), cut),
              "password=[redacted]…");
    EXPECT_EQ(summary(std::string(5000, 'x'), cut), "…");
}

} // namespace
} // namespace korvo::core
