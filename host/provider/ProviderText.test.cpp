/*
 * Checks sanitizeProviderText on small texts, one concern to a row, and on long ones that must
 * lose their beginning.
 */
#include "host/provider/ProviderText.h"

#include "base/Text.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(ProviderText, IsFitToBeShown)
{
    const std::pair<std::string_view, std::string_view> cases[]{
        {"\r\n\n  plain\ttext \r\n\r\nmore\n", "plain text \nmore"},
        {"\x1b[1;31mred\x1b[0m \x1b]0;title\aafter \x1b]8;;x\x1b\\link \x1b(B", "red after link B"},
        {"\x1b[31", ""},
        {"\x1b]never ended", ""},
        {"a\x01\x7f\xc2\x85z \xff\xe2\x82", "az \xef\xbf\xbd\xef\xbf\xbd\xef\xbf\xbd"},
        {" \n ", ""},
    };
    for (const auto& [text, shown] : cases)
        EXPECT_EQ(sanitizeProviderText(text), shown);
}

TEST(ProviderText, KeepsTheEndOfALongText)
{
    std::string text;
    for (int i = 0; i < 100; ++i)
        text += fmt::format("line {} {}\n", i, std::string(90, '.'));
    // Each of these lines has 99 bytes with its feed, so eight of them come to 791 without the
    // last one. It is the number of lines that limits here, not the bytes.
    const std::string shown = sanitizeProviderText(text);
    EXPECT_TRUE(shown.starts_with("line 92 "));
    EXPECT_TRUE(shown.ends_with('.'));

    std::string euros;
    while (euros.size() < 3000)
        euros += "€";
    const std::string end = sanitizeProviderText(euros);
    // A euro sign has three bytes, and 1,024 isn't a multiple of three: 341 whole signs make
    // 1,023.
    EXPECT_EQ(end.size(), 1023u);
    EXPECT_TRUE(isUtf8(end));
}

} // namespace
} // namespace korvo::host
