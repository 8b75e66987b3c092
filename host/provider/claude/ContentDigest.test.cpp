/*
 * Compares the digests of fixed inputs with hexadecimal texts written out in full, so a change to
 * a label, a length or the order of the parts makes the test fail.
 */
#include "host/provider/claude/ContentDigest.h"

#include "base/Text.h"

#include <gtest/gtest.h>

namespace korvo::host::claude {
namespace {

std::string keyText(std::string_view message, std::uint32_t index)
{
    const auto key = contentKey(message, index);
    // The key has no null at its end, so the string is made from its bounds.
    return {key.begin(), key.end()};
}

// Stored records have them, so they never change. Worked out with another program.
TEST(ContentDigest, StaysTheSame)
{
    EXPECT_EQ(keyText("", 0), "20eb8d6a1d0331b2d1a92dbe46c7a1347b22b9f5d4d89a186294f7b5f9fe1ba0");
    EXPECT_EQ(keyText("msg_1", 7), "18662d74108cba47ee043f4d4fae8076b77bce295b926dc5311b5e30fb80fefb");
    // The inputs are those of the content key above; only the label in front makes the digest
    // another.
    EXPECT_EQ(hexText(deliveryDigest("msg_1", 7)), "fc5ffc1c676884811f89c145b2277afd86be74b4d655bcb4d1248cf1962ee827");
    EXPECT_EQ(hexText(messageDigest("s1", "", "msg_1")),
              "ffba1557273cfc412b73dd81ed9812ef00beabadc3b9bbf113991de2a39282fd");
}

} // namespace
} // namespace korvo::host::claude
