/*
 * Checks that secrets are wiped, stay out of printed text and keep to their size. It looks at
 * memory after a move, a destruction and a shortening, where leftovers would show.
 */
#include "base/Secret.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

static_assert(!std::is_copy_constructible_v<Secret<32>> && !std::is_copy_constructible_v<SecretBytes>);

TEST(Secret, LeavesNothingBehindWhenItMovesOrGoes)
{
    constexpr std::array<Byte, 4> bytes = {1, 2, 3, 4};
    alignas(Secret<4>) std::array<Byte, sizeof(Secret<4>)> memory;
    // Built inside an array that outlives it, so the bytes can still be read once the destructor
    // has been called by hand.
    auto* const secret = new (memory.data()) Secret<4>(bytes);
    Secret<4> moved = std::move(*secret);
    EXPECT_TRUE(secret->isZero());
    EXPECT_TRUE(std::ranges::equal(moved.bytes(), bytes));

    *secret = moved.copy();
    EXPECT_EQ(*secret, moved);
    secret->~Secret();
    // Through a volatile pointer, as the compiler may think that a destroyed object's memory is never read.
    const volatile Byte* const left = memory.data();
    for (std::size_t i = 0; i < memory.size(); ++i)
        EXPECT_EQ(left[i], 0);
}

TEST(Secret, IsNeverPrinted)
{
    EXPECT_EQ(::testing::PrintToString(Secret<4>()), "(a secret)");
    EXPECT_EQ(::testing::PrintToString(SecretBytes(asBytes("hunter2"))), "(a secret)");
}

TEST(Secret, KnowsItsSize)
{
    EXPECT_EQ(Secret<4>::from(asBytes("12345")).error(), Error::InvalidKey);
    EXPECT_EQ(Secret<4>::from(asBytes("1234")).value(), Secret<4>(std::array<Byte, 4>{'1', '2', '3', '4'}));

    SecretBytes text(asBytes("word\r\n"));
    // Taken before the shortening, which keeps the buffer: `whole[4]` held the "\r" and must now
    // be 0.
    const Bytes whole = text.bytes();
    text.shorten(4);
    EXPECT_EQ(text.text(), "word");
    EXPECT_EQ(whole[4], 0);
    EXPECT_NE(text, SecretBytes(asBytes("worm")));
    // "worm" differs in its last byte, "wor" in length alone.
    EXPECT_NE(text, SecretBytes(asBytes("wor")));

    const SecretBytes moved = std::move(text);
    EXPECT_EQ(moved.text(), "word");
    EXPECT_TRUE(text.empty());
}

} // namespace
} // namespace korvo
