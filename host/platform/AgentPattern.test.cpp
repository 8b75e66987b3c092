#include "host/platform/AgentPattern.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(AgentPattern, MatchesOnlyWithinTheText)
{
    const auto pattern = AgentPattern::compile("c(d|x)");
    ASSERT_TRUE(pattern);
    constexpr std::string_view text = "abcdef";
    EXPECT_FALSE(pattern->matches(text.substr(0, 3)));
    EXPECT_TRUE(pattern->matches(text.substr(0, 4)));
    EXPECT_FALSE(pattern->matches(""));
    EXPECT_EQ(AgentPattern::compile("(").error(), Error::InvalidArgument);
}

} // namespace
} // namespace korvo::host
