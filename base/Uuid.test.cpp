/*
 * Checks both spellings of an identifier, the texts that must be refused, and the version mark of
 * a drawn one.
 */
#include "base/Uuid.h"

#include "base/testing/SeededRandom.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

TEST(Uuid, IsWrittenInGroups)
{
    const Uuid id = Uuid::read("1b4e28ba-2FA1-41d2-883f-b9a761bde3fb").value();
    EXPECT_EQ(id.value[0], 0x1b);
    EXPECT_EQ(id.value[15], 0xfb);
    EXPECT_EQ(id.upperText(), "1B4E28BA-2FA1-41D2-883F-B9A761BDE3FB");
    EXPECT_EQ(Uuid::read(id.lowerText()), id);

    // Empty, no hyphens, a digit short, a hyphen out of place, and a letter beyond f.
    for (const char* text : {"", "1b4e28ba2fa141d2883fb9a761bde3fb", "1b4e28ba-2fa1-41d2-883f-b9a761bde3f",
                             "1b4e28ba-2fa1-41d2-883fb-9a761bde3fb", "1b4e28ba-2fa1-41d2-883f-b9a761bde3fg"})
        EXPECT_EQ(Uuid::read(text).error(), Error::InvalidIdentifier) << text;
}

TEST(Uuid, SaysThatItIsRandom)
{
    testing::SeededRandom random("uuid");
    const Uuid id = Uuid::draw(random).value();
    // Byte 6 begins at digit 12, and two hyphens stand before it.
    EXPECT_EQ(id.lowerText()[14], '4');
    EXPECT_NE(id, Uuid::draw(random).value());
}

} // namespace
} // namespace korvo
