/*
 * Checks how replies are read and grown, what a selection copies out of them and which tokens are
 * found in code. The describe functions write blocks as short lines of text, so that a case is a
 * pair of strings. The growing tests also compare the pointers to blocks, since whoever shows a
 * reply tells by them what is new.
 */
#include "content/reply/Reply.h"
#include "content/reply/CodeTokens.h"
#include "content/reply/Selection.h"
#include "content/reply/SteadyText.h"

#include <gtest/gtest.h>

namespace korvo::content {
namespace {

using Kind = Block::Kind;

// One block a line: kind, depth, rule of its quote, label, text; what stands out is written between marks.
std::string describe(const Block& block)
{
    // Indexed by the value of the kind, so the order has to be that of Block::Kind.
    static constexpr std::string_view kinds[] = {"prose", "heading", "item", "code", "table", "divider", "picture"};
    std::string text = fmt::format("{}{}", kinds[static_cast<int>(block.kind)], block.depth);
    if (block.quote >= 0)
        text += fmt::format(" quote{}", block.quote);
    if (!block.label.empty())
        text += " " + block.label;
    text += ": ";
    // Copies the plain text between the runs as it goes, which needs runs in ascending order that
    // don't overlap.
    std::size_t at = 0;
    for (const Run& run : block.runs) {
        text += block.text.substr(at, run.from - at);
        // The first match wins, so a link that is also strong shows only "@". Strong and emphasis
        // together have a mark of their own, and what is left at the end is emphasis.
        const char* mark = run.looks & link ? "@" : run.looks & image ? "!" : run.looks & monospace ? "`"
            : run.looks & struck ? "~" : run.looks == (strong | emphasis) ? "#" : run.looks & strong ? "*" : "/";
        text += mark + block.text.substr(run.from, run.to - run.from) + mark;
        at = run.to;
    }
    return text + block.text.substr(at);
}

std::string describe(const Reply& reply)
{
    std::string text;
    for (const auto& block : reply.blocks())
        text += (text.empty() ? "" : "\n") + describe(*block);
    return text;
}

// The list that starts with 3 shows that only its first number counts: 3, 3, 4 are drawn as 3, 4,
// 5. Its "d" is a second paragraph of the inner item, so it stands at depth 2 while the item
// itself is at 1.
TEST(Reply, ReadsEachKindOfBlock)
{
    struct Case { const char* markdown; const char* blocks; };
    for (const auto& [markdown, blocks] : std::initializer_list<Case>{
             {"plain", "prose0: plain"},
             {"one\ntwo  \nthree", "prose0: one two\nthree"},
             {"## A `b`", "heading0: A `b`"},
             {"a **b *c*** `d  e` ~~f~~", "prose0: a *b *#c# `d  e` ~f~"},
             {"- [x] done\n- [ ] open", "item0 ☑: done\nitem0 ☐: open"},
             {"3. a\n3. b\n   - c\n\n     d\n4. e", "item0 3.: a\nitem0 4.: b\nitem1 •: c\nprose2: d\nitem0 5.: e"},
             {"- a\n\n      code", "item0 •: a\ncode1: code"},
             {"-     code", "code1: code"},
             {"> a\n>\n> - b\n> > c", "prose0 quote0: a\nitem1 quote0 •: b\nprose1 quote1: c"},
             {"| a | b |\n|---|--:|\n| **c** | d |", "table0: a\tb\n*c*\td"},
             {"***", "divider0: "},
             {"<div>\n a\n</div>", "code0 html: <div>\n a\n</div>"},
             {"a <b>c</b>", "prose0: a <b>c</b>"},
             {"[a](https://x.org) [b](javascript:x) [c](file:///etc/passwd) www.x.org", "prose0: @a@ b c @www.x.org@"},
             {"![a](b.png)\n\n![b](https://x.org/b.png)", "picture0: !a!\nprose0: !b!"},
             {"![a](b.png) ![](c/d.png)", "prose0: !a! !d.png!"},
         })
        EXPECT_EQ(describe(Reply::read(markdown)), blocks) << markdown;
}

TEST(Reply, TakesLinesWithBulletsForItemsButLeavesCodeAlone)
{
    EXPECT_EQ(describe(Reply::read("So:\n• a\n  • **b**\n  c\n• d")), "prose0: So:\nitem0 •: a\nitem1 •: *b* c\nitem0 •: d");
    // Bullets, tabs, a no-break space and the blank at the very end all have to come through a
    // code block. Only the line breaks before the closing fence are cut.
    const std::string code = "    • first\t \n\u00a0• x  \n\n\n\tlast ";
    const Reply reply = Reply::read("```\n" + code + "\n\n```\n");
    EXPECT_EQ(reply.blocks().at(0)->text, code);
}

TEST(Reply, LooksTheSameGrownWordByWordAndShowsNoHalfWrittenMarks)
{
    const std::string markdown = "Some **bold words** and `code`.\n\n- one\n- two *three*\n\n7. a\n7. b\n8. c\n\n> quote\n\n"
                                 "| head | two |\n|---|---|\n| x | `y` |\n\n```cpp\nint a = 1;\n\nint b;\n```\n\nTitle\n===\n\n"
                                 "See [there](https://example.org/long_path), then **end**.\n\n---\n\nLast ~~word~~";
    Reply reply;
    for (std::size_t size = 1; size <= markdown.size(); ++size) {
        const Reply longer = reply.grown(markdown.substr(0, size));
        // Compares pointers, not contents: a finished block has to be the very same object after
        // each further byte. The last two are left out, as they may still change.
        for (std::size_t block = 0; block + 2 < reply.blocks().size(); ++block) // all that is finished stays
            ASSERT_EQ(longer.blocks().at(block), reply.blocks()[block]) << markdown.substr(0, size);
        reply = longer;
        const std::string& last = reply.blocks().empty() ? std::string() : reply.blocks().back()->text;
        // No mark in this text is meant to be read as a character except within code, so one that
        // shows up elsewhere is half-written Markdown.
        if (!reply.blocks().empty() && reply.blocks().back()->kind != Kind::Code) {
            EXPECT_EQ(last.find_first_of("*`|=#~("), std::string::npos) << markdown.substr(0, size) << "\n-> " << last;
        }
    }
    EXPECT_EQ(describe(reply.finished()), describe(Reply::read(markdown)));
    // The reply that grew has to match even without finished, as nothing in this text reaches back
    // to a settled block.
    EXPECT_EQ(describe(reply), describe(Reply::read(markdown)));
}

// The address comes after "More.", where reading had settled, so growing doesn't touch the first
// paragraph. finished reads the whole text and mends it. "More." is equal in both and keeps its
// pointer, which share finds from the end although the first block differs.
TEST(Reply, MendsLinksWhoseAddressesStandAtItsEnd)
{
    const Reply growing = Reply().grown("See [it][1].\n\nMore.\n\n").grown("See [it][1].\n\nMore.\n\n[1]: https://x.org\n");
    EXPECT_EQ(describe(growing), "prose0: See [it][1].\nprose0: More.");
    const Reply whole = growing.finished();
    EXPECT_EQ(describe(whole), "prose0: See @it@.\nprose0: More.");
    EXPECT_EQ(whole.blocks()[1], growing.blocks()[1]);
}

// The settled part "a\n\nb\n\n" doesn't begin the new text, so nothing of the old reading is taken
// over.
TEST(Reply, StartsAnewWhenTheTextIsAnother)
{
    EXPECT_EQ(describe(Reply().grown("a\n\nb\n\nc").grown("x\n\ny")), "prose0: x\nprose0: y");
}

// Each text goes to an extreme: 10,000 quotes within each other, which recursion might not
// survive, 1,000 columns, one word of 2,000,000 letters, and brackets and backticks that never
// close. The last case shows that each byte that isn't UTF-8 becomes U+FFFD.
TEST(Reply, ReadsHostileTextInLinearTime)
{
    std::string quotes, columns = "|", row = "|", brackets;
    for (int time = 0; time < 10'000; ++time)
        quotes += "> ";
    for (int column = 0; column < 1'000; ++column)
        columns += "a|", row += "-|";
    EXPECT_EQ(Reply::read(quotes + "deep").blocks().at(0)->text, "deep");
    EXPECT_EQ(Reply::read(columns + "\n" + row).blocks().at(0)->cells.size(), 1'000);
    EXPECT_EQ(Reply::read(std::string(2'000'000, 'x')).blocks().at(0)->text.size(), 2'000'000);
    EXPECT_EQ(Reply().grown("a" + std::string(100'000, '[') + std::string(100'000, '`')).blocks().size(), 1);
    EXPECT_EQ(Reply::read("a\xff\xfe").blocks().at(0)->text, "a\ufffd\ufffd");
}

TEST(Selection, GivesTheCharactersThatTheAgentWrote)
{
    const Reply reply = Reply::read("One\u00a0two  \nthree\n\n1. a\n2. b\n\n```\n\tx  \n```\n\n| h |\n|--:|\n| c |\n\nlast words");
    EXPECT_EQ(textOf(wholeOf(reply), reply),
              "One\u00a0two\nthree\n1.\ta\n2.\tb\n\tx  \n| h |\n| ---: |\n| c |\nlast words");
    // An end is a block and a byte in its text. The no-break space takes bytes 3 and 4, so byte 5
    // is the "t" of "two".
    EXPECT_EQ(textOf({{0, 5}, {5, 4}}, reply), "two\nthree\n1.\ta\n2.\tb\n\tx  \n| h |\n| ---: |\n| c |\nlast");
    // Within a single item its number is left out, though it is copied when the selection spans
    // blocks. In the same way one cell comes without the bars of its table.
    EXPECT_EQ(textOf({{1, 0}, {1, 1}}, reply), "a");
    EXPECT_EQ(textOf({{4, 2}, {4, 3}}, reply), "c");
    EXPECT_EQ(textOf({{2, 0}, {2, 0}}, reply), "");
}

TEST(CodeTokens, FindsWhatStandsOutInAnyLanguage)
{
    const auto describe = [](std::string_view code) {
        std::string text;
        // Writes a token as the letter of its kind and its characters, so the letters have to
        // follow the order of the kinds.
        for (const CodeToken& token : codeTokens(code, "any"))
            text += fmt::format("{}<{}>", "SCKN"[static_cast<int>(token.kind)], code.substr(token.from, token.to - token.from));
        return text;
    };
    struct Case { std::string code; const char* tokens; };
    for (const auto& [code, tokens] : std::initializer_list<Case>{
             {"let x = 42 // answer", "K<let>N<42>C<// answer>"},
             {"  # note\necho a#b", "C<  # note>K<echo>"},
             {"1.5 x2 3s 1.5x 7.", "N<1.5>N<1>N<7>"},
             {R"(a = "b \" if" + 'c' + "open)", R"(S<"b \" if">S<'c'>)"},
             {"letter returned é2", ""},
             {"\"two\nlines\" if", "S<\"two\nlines\">K<if>"},
         })
        EXPECT_EQ(describe(code), tokens) << code;
    EXPECT_TRUE(codeTokens("let x", "").empty());
    // The limit is 128,000 bytes in all: 127,998 blanks and "if" just reach it and give a token,
    // one blank more gives none.
    EXPECT_EQ(codeTokens(std::string(127'998, ' ') + "if", "c").size(), 1);
    EXPECT_EQ(codeTokens(std::string(127'999, ' ') + "if", "c").size(), 0);
}

TEST(CodeTokens, NamesLanguages)
{
    EXPECT_EQ(languageLabel(" TS "), "TypeScript");
    EXPECT_EQ(languageLabel("Elixir"), "Elixir");
    EXPECT_EQ(languageLabel("  "), "");
}

} // namespace
} // namespace korvo::content
