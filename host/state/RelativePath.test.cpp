/*
 * Tries accepted and refused paths on both sides of each rule, including lengths 128 and 129.
 */
#include "host/state/RelativePath.h"

#include <gtest/gtest.h>
#include <string>

namespace korvo::host {
namespace {

TEST(RelativePath, StaysInsideItsDirectory)
{
    // Dots within a longer name are fine: "..a" isn't "..".
    for (const std::string& path : {std::string("assets/a-1.bin"), std::string("..a/a.."), std::string(128, 'a')})
        EXPECT_TRUE(isSafeRelativePath(path)) << path;
    // The explicit length 2 keeps the null byte in the string.
    for (const std::string& path :
         {std::string(), std::string("/assets"), std::string("assets/"), std::string("a//b"), std::string("./a"),
          std::string("a/../b"), std::string("a b"), std::string("ä"), std::string("a\0", 2), std::string(129, 'a')})
        EXPECT_FALSE(isSafeRelativePath(path)) << path;
}

} // namespace
} // namespace korvo::host
