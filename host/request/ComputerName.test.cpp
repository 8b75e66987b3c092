/*
 * Checks names on both sides of each rule, then the trimming by itself.
 */
#include "host/request/ComputerName.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(ComputerName, ShowsAsWhatItIs)
{
    // 64 bytes are just allowed, and so are two accents on each letter, since the next letter
    // starts the count anew.
    for (const std::string& name :
         {std::string("Studio"), std::string(64, 'a'), std::string("  desk "), std::string("this computer 2"),
          std::string("日本 \U0001f4bb"), std::string("e\u0301\u0301e\u0301\u0301")})
        EXPECT_TRUE(isAcceptableComputerName(name)) << name;
    // The reserved names are refused in any case and with spaces around them.
    for (const std::string& name :
         {std::string(), std::string("   "), std::string(65, 'a'), std::string("a\nb"), std::string("a\u200bb"),
          std::string("\u202eevil"), std::string("a\u0085"), std::string("e\u0301\u0301\u0301"), std::string("a\xff"),
          std::string("This Computer"), std::string(" ANOTHER device  ")})
        EXPECT_FALSE(isAcceptableComputerName(name)) << name;
    EXPECT_EQ(withoutOuterSpaces("  a b "), "a b");
    EXPECT_EQ(withoutOuterSpaces("  "), "");
}

} // namespace
} // namespace korvo::host
