/*
 * Compares the texts of all languages with the English ones, which serve as the measure, and
 * checks two finished sentences word for word. The comparison works on the raw texts, before
 * values are put in, since a missing or foreign place would only show when that message is said.
 */
#include "host/entry/Texts.h"

#include "base/Text.h"

#include <gtest/gtest.h>
#include <regex>
#include <set>

namespace korvo::host {
namespace {

// Gives the places as they are written, such as "{0s}". As a set it forgets their order and
// repetition, in which languages may differ.
std::set<std::string> placesIn(const std::string& text)
{
    static const std::regex place(R"(\{[^}]*\})");
    std::set<std::string> places;
    for (std::sregex_iterator found(text.begin(), text.end(), place), end; found != end; ++found)
        places.insert(found->str());
    return places;
}

TEST(Texts, HaveTheSamePlacesForValuesInEachLanguage)
{
    const Texts english(Language::english);
    for (std::size_t language = 0; language < languageCount; ++language) {
        const Texts texts(static_cast<Language>(language));
        for (std::size_t number = 0; number < messageCount; ++number) {
            const auto message = static_cast<Message>(number);
            const std::string text(texts[message]);
            const std::string original(english[message]);
            SCOPED_TRACE(text);
            EXPECT_EQ(placesIn(text), placesIn(original));
            // An opening brace that is never closed isn't a place to the expression above, so it
            // is caught by counting.
            EXPECT_EQ(std::ranges::count(text, '{'), std::ranges::count(text, '}'));
            // Those of the usage and the help go into places of their own, and each notice is a line.
            EXPECT_EQ(std::ranges::count(text, '\n'), std::ranges::count(original, '\n'));
            EXPECT_TRUE(isUtf8(text));
        }
    }
}

TEST(Texts, PutValuesWhereTheLanguageWantsThem)
{
    // The Chinese sentence names the second value first: the number in a place decides, not its
    // position.
    EXPECT_EQ(Texts(Language::simplifiedChinese).say(Message::storeKeyFileMissing, {"/a", "/b"}),
              "未在 /b 找到 /a 的存储密钥。未作更改，也未生成新密钥。请恢复原始密钥文件，或用 --state-dir 指定新目录。");
    // The directory is given twice, once for itself and once for the path of its socket.
    EXPECT_EQ(Texts(Language::english).say(Message::servingAt, {"0.1.5", "/d", "/d", "::1", 4711}),
              "korvo-host 0.1.5: serving /d, listening on /d/host.sock and ::1 port 4711, no Relay\n");
}

} // namespace
} // namespace korvo::host
