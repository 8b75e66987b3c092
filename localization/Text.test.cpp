/*
 * Checks how texts take their values, how a plural form is picked, how a translation replaces the
 * English for as long as a Speaking lives, and how a locale leads to a language. The constants are
 * sample texts that share their g. numbers with the Polish sample, which the fixture writes into a
 * temporary folder before each test. The last test rewrites the locale variables of the whole
 * process.
 */
#include "base/testing/TemporaryFolder.h"
#include "localization/Language.h"

#include <fstream>
#include <gtest/gtest.h>

namespace korvo {
namespace {

constexpr PluralForm sessionForms[] = {{"one", "%lld session on %@"}};
// A key has a word for each number in order, so {1, 1} takes "one one". {1, 12345} takes "one",
// which asks about the first number alone. {2, 1} fits neither and falls back to the general text,
// hence "2 files, 1 lines".
constexpr PluralForm changeForms[] = {{"one one", "%lld file, %lld line"}, {"one", "%lld file, %lld lines"}};

constexpr Text pane{"pane", "g.00000000000000000001", "", {"Unknown pane", {}}};
constexpr Text load{"load", "g.00000000000000000002", "", {"7.6% CPU · 0 hitches", {}}};
constexpr Text version{"version", "g.00000000000000000003", "@@", {"Version %@ (%@)", {}}};
constexpr Text sessions{"sessions", "g.00000000000000000004", "d@", {"%lld sessions on %@", sessionForms}};
constexpr Text changes{"changes", "g.00000000000000000005", "dd", {"%lld files, %lld lines", changeForms}};
constexpr Text quota{"quota", "g.00000000000000000006", "d", {"%lld% of 50%", {}}};

// In this raw string \n stays a backslash and an n; the reader has to turn it into the line break
// that the tests expect. The line for quota names a third value that it doesn't have, and load has
// no lines at all.
constexpr std::string_view polish = R"(# A translation needs no names.
g.00000000000000000001
Nieznany\npanel

version g.00000000000000000003
(%2$@) wersja %1$@
# The number comes first here.

g.00000000000000000004
Na %2$@: %1$lld sesji
[one] Na %2$@: %1$lld sesja
[few] Na %2$@: %1$lld sesje

g.00000000000000000006
%3$lld, 100%
)";

std::string saying(const Text& text, std::vector<TextValue> values = {})
{
    return say(text, values);
}

class TextTest : public ::testing::Test {
protected:
    TextTest()
    {
        // Just pl gets a text file; for the choice of a language an empty folder is enough.
        for (const char* name : {"de", "pl", "pt-BR", "pt-PT", "zh-Hans", "zh-Hant"})
            std::filesystem::create_directory(folder.path() / name);
        std::ofstream(folder.path() / "pl/workspace.txt") << polish;
    }

    std::string chosen(std::vector<std::string> locales) { return Languages(folder.path()).choose(locales).name(); }

    testing::TemporaryFolder folder;
};

TEST_F(TextTest, PutsValuesIntoTheirPlaces)
{
    EXPECT_EQ(saying(pane), "Unknown pane");
    EXPECT_EQ(saying(load), "7.6% CPU · 0 hitches");
    EXPECT_EQ(saying(quota, {7}), "7% of 50%");
    // A value that looks like a placeholder is put in as it is and isn't filled again.
    EXPECT_EQ(saying(version, {"%@ %lld", "b"}), "Version %@ %lld (b)");
    EXPECT_EQ(saying(sessions, {1, "laptop"}), "1 session on laptop");
    EXPECT_EQ(saying(sessions, {0, "laptop"}), "0 sessions on laptop");
    EXPECT_EQ(saying(changes, {1, 1}), "1 file, 1 line");
    EXPECT_EQ(saying(changes, {1, 12345}), "1 file, 12345 lines");
    EXPECT_EQ(saying(changes, {2, 1}), "2 files, 1 lines");
}

TEST_F(TextTest, SpeaksATranslationForOneOperation)
{
    const Language language(folder.path() / "pl");
    {
        const Speaking speaking(language);
        EXPECT_EQ(saying(pane), "Nieznany\npanel");
        EXPECT_EQ(saying(version, {"2", "b"}), "(b) wersja 2");
        EXPECT_EQ(saying(sessions, {1, "dom"}), "Na dom: 1 sesja");
        EXPECT_EQ(saying(sessions, {3, "dom"}), "Na dom: 3 sesje");
        EXPECT_EQ(saying(sessions, {5, "dom"}), "Na dom: 5 sesji");
        EXPECT_EQ(saying(quota, {7}), "%3$lld, 100%") << "a place without a value";
        EXPECT_EQ(saying(load), "7.6% CPU · 0 hitches") << "left out of the translation";
        {
            // The inner Speaking covers the outer one until its block ends, then Polish is back.
            const Language english;
            const Speaking inner(english);
            EXPECT_EQ(saying(pane), "Unknown pane");
        }
        EXPECT_EQ(saying(pane), "Nieznany\npanel");
    }
    EXPECT_EQ(saying(pane), "Unknown pane");
}

TEST_F(TextTest, ChoosesTheNearestLanguage)
{
    EXPECT_EQ(chosen({"de_DE.UTF-8@euro"}), "de");
    EXPECT_EQ(chosen({"xx", "pt_br"}), "pt-BR");
    EXPECT_EQ(chosen({"pt_AO"}), "pt-PT");
    EXPECT_EQ(chosen({"zh_TW.UTF-8"}), "zh-Hant");
    EXPECT_EQ(chosen({"en_GB"}), "en-US");
    EXPECT_EQ(chosen({"C"}), "en-US");
    EXPECT_EQ(chosen({}), "en-US");
    EXPECT_TRUE(Languages("/nowhere").choose(std::vector<std::string>{"de"}).isEnglish());

    const Languages languages(folder.path());
    EXPECT_EQ(languages.dictationHint("de-CH"), "de");
    EXPECT_EQ(languages.dictationHint("fr-FR"), std::nullopt);
    EXPECT_EQ(languages.dictationHint(""), std::nullopt);
}

TEST_F(TextTest, AsksTheEnvironmentForLocales)
{
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG", "LANGUAGE"})
        unsetenv(variable);
    EXPECT_EQ(preferredLocales(), std::vector<std::string>{});
    setenv("LANGUAGE", "pt_BR::de", 1);
    EXPECT_EQ(preferredLocales(), (std::vector<std::string>{"pt_BR", "de"}));
    // An empty LC_ALL counts as unset, so LANG is taken. LANGUAGE still holds its list but no
    // longer adds to the result.
    setenv("LC_ALL", "", 1);
    setenv("LANG", "fr_FR.UTF-8", 1);
    EXPECT_EQ(preferredLocales(), std::vector<std::string>{"fr_FR.UTF-8"});
}

} // namespace
} // namespace korvo
