/*
 * Pins down where labels and names are cut, and which characters are replaced or lead to the
 * fallback.
 */
#include "host/request/DisplayText.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(DisplayText, ShortensWithoutHidingAnything)
{
    // Each text is shortened to 10 bytes. Of four accents in a row the last two become blanks, and
    // a text of blanks alone gives the fallback.
    const struct {
        std::string_view text;
        std::string_view label;
    } cases[] = {
        {"0123456789", "0123456789"},
        {"0123456789a", "0123456789…"},
        {"123456789é", "123456789…"},
        {"a\nb\u202ec", "a b c"},
        {"a\u0301\u0301\u0301\u0301b", "a\u0301\u0301  b"},
        {" \n ", "none"},
        {"\xff", "none"},
    };
    for (const auto& [text, label] : cases)
        EXPECT_EQ(shortenLabel(text, 10, "none"), label) << text;
}

TEST(DisplayText, CutsNamesBetweenCharacters)
{
    // 63 bytes and a two-byte "é" make 65, so the cut falls before the "é".
    EXPECT_EQ(cutLabel(std::string(63, 'x') + "éé", "none"), std::string(63, 'x'));
    EXPECT_EQ(cutLabel("a\tb", "none"), "a b");
    EXPECT_EQ(cutLabel("a\u200bb", "none"), "none");
    EXPECT_EQ(cutLabel("", "none"), "none");
}

} // namespace
} // namespace korvo::host
