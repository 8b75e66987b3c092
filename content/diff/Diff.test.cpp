/*
 * Feeds small diffs to the reader and compares hunks, files, totals, patches and spoken sentences
 * with what is expected. Most of the structure is checked through describe(), which flattens a
 * Diff into one string, so that a case is just an input and an output.
 */
#include "content/diff/Diff.h"
#include "content/diff/SpokenLine.h"

#include <gtest/gtest.h>

namespace korvo::content {
namespace {

// A hunk as "file|range|context", its lines as "old new mark text".
std::string describe(const Diff& diff)
{
    std::string text;
    for (const Hunk& hunk : diff.hunks) {
        text += fmt::format("{}|{}|{}\n", hunk.file, hunk.range, hunk.context);
        // The mark is looked up by the value of the kind, so the characters must stay in the order
        // Added, Removed, Context, Note.
        for (std::size_t line = hunk.first; line < hunk.first + hunk.count; ++line)
            text += fmt::format("{} {} {}{}\n", diff.lines[line].oldLine, diff.lines[line].newLine,
                                "+- \\"[static_cast<int>(diff.lines[line].kind)], diff.lines[line].text);
    }
    return text;
}

TEST(Diff, ReadsWhateverCallsItselfADiff)
{
    struct Case { const char* text; const char* hunks; };
    for (const auto& [text, hunks] : std::initializer_list<Case>{
             {"diff --git a/x.c b/x.c\nindex 1a2b..3c4d 100644\n--- a/x.c\n+++ b/x.c\n@@ -1,2 +1,3 @@ func main() {\n a\n-- b\n+c\n+\n"
              "\\ No newline at end of file\n",
              "x.c|@@ -1,2 +1,3 @@|func main() {\n1 1  a\n2 0 -- b\n0 2 +c\n0 3 +\n0 0 \\\\ No newline at end of file\n"},
             {"@@ -2,2 +2 @@\n--- x\n a\nloose\n+y", "|@@ -2,2 +2 @@|\n2 0 --- x\n3 2  a\n0 0  loose\n0 0 +y\n"},
             {"+a\n-b", "||\n0 0 +a\n0 0 -b\n"},
             {"", ""},
             {"a commit\n\nwith words\n--- a/x\n+++ b/x\n@@ -0,0 +1 @@\n+n", "||\n0 0  a commit\n0 0  \n0 0  with words\n"
              "x|@@ -0,0 +1 @@|\n0 1 +n\n"},
             {"@@ -3,x +3,2 @@\n+a\n+b\n+c\n@@ open\n z", "|@@ -3,x +3,2 @@|\n0 3 +a\n0 4 +b\n0 5 +c\n|@@ open|\n0 0  z\n"},
             {"diff --git a/i.png b/i.png\nBinary files differ", "i.png||\n0 0  Binary files differ\n"},
             {"--- a/x\n+++ b/x\n@@ -1 +1 @@\n-a\n+b\n--- a/y\t2026\n+++ b/y\t2026\n@@ -1 +1 @@\n-a\n+b",
              "x|@@ -1 +1 @@|\n1 0 -a\n0 1 +b\ny|@@ -1 +1 @@|\n1 0 -a\n0 1 +b\n"},
         })
        EXPECT_EQ(describe(*Diff::read(text)), hunks) << text;
}

TEST(Diff, NamesFilesInTheOrderOfTheirHeaders)
{
    // The "diff --git " line gives what follows its last space, "file.txt", and "+++ " then adds
    // the full name. In the second part "rename to " repeats "y", which isn't added twice.
    const auto diff = Diff::read("diff --git a/my file.txt b/my file.txt\n--- a/my file.txt\n+++ b/my file.txt\n@@ -1 +1 @@\n-a\n+b\n"
                                 "diff --git a/x b/y\nrename from x\nrename to y\n+++ /dev/null\n");
    EXPECT_EQ(diff->files, (std::vector<std::string_view>{"file.txt", "my file.txt", "y"}));
}

TEST(Diff, CountsChangedLinesThatLookLikeHeaders)
{
    // With two lines announced on each side, "--- sql comment" and "+++ c" fall inside the hunk
    // and count as changes.
    EXPECT_EQ(diffTotals("--- a/x\n+++ b/x\n@@ -1,2 +1,2 @@\n--- sql comment\n-b\n+++ c\n+d\n"), (DiffTotals{2, 2}));
}

TEST(Diff, StopsAfterTheLinesItMayRead)
{
    EXPECT_EQ(Diff::read("a\nb\nc", 2)->lines.size(), 2);
    EXPECT_TRUE(Diff::read("a\nb\nc", 0)->hunks.empty());
}

TEST(Diff, NumbersPlainText)
{
    EXPECT_EQ(describe(*Diff::plain("a\n\n")), "||\n0 1  a\n0 2  \n");
    EXPECT_EQ(describe(*Diff::plain("")), "||\n0 1  \n");
    // 99 line breaks and a letter make 100 lines, the first number with three digits.
    EXPECT_EQ(Diff::plain(std::string(99, '\n') + "a")->numberDigits(), 3);
}

TEST(Diff, GivesBackThePatchWithTheBlankLinesThatWereCutOff)
{
    // The header leaves two context lines open on each side: one line break ends " b" and two more
    // stand for them.
    EXPECT_EQ(Diff::read("@@ -1,3 +1,4 @@\n+a\n b")->patch(), "@@ -1,3 +1,4 @@\n+a\n b\n\n\n");
    EXPECT_EQ(Diff::read("@@ -1 +1 @@\n-a\n+b\n")->patch(), "@@ -1 +1 @@\n-a\n+b\n");
}

TEST(Diff, SpeaksALineInOneSentence)
{
    // The three lines of each side end with "b", so "+c" behind the note has no number to be
    // spoken.
    const auto diff = Diff::read("@@ -7,3 +7,3 @@\n-a\n+\t\n \u00a0\n b\n\\ No newline at end of file\n+c");
    std::vector<std::string> said;
    for (const DiffLine& line : diff->lines)
        said.push_back(spoken(line));
    EXPECT_EQ(said, (std::vector<std::string>{"Removed, line 7: a", "Added, line 7: blank", "Line 8: blank", "Line 9: b",
                                              "\\ No newline at end of file", "Added, line unknown: c"}));
}

} // namespace
} // namespace korvo::content
