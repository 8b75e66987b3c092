#include "base/Random.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace korvo {
namespace {

TEST(Random, TheSystemFillsAllThatItIsGiven)
{
    // More than the system gives in one go.
    ByteVector drawn(40'000'000);
    ASSERT_TRUE(systemRandom().fill(drawn).has_value());
    EXPECT_TRUE(std::ranges::any_of(Bytes(drawn).last(16), [](Byte byte) { return byte != 0; }));
    EXPECT_NE(systemRandom().draw<16>().value(), systemRandom().draw<16>().value());
}

} // namespace
} // namespace korvo
