/*
 * Writes a sealed publication to a temporary state directory, reads the file back and opens it
 * under the right and a wrong operation, then checks the JSON form of a policy seal and its limit.
 */
#include "host/store/SealedTrustFile.h"

#include "base/PrivateFile.h"
#include "base/testing/SeededRandom.h"
#include "base/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(SealedTrustFile, OpensForItsOperationOnly)
{
    const korvo::testing::TemporaryFolder folder;
    korvo::testing::SeededRandom random;
    const StateFolder state = StateFolder::open(folder / "state").value();
    const StoreKeyMaterial keys = deriveStoreKeyMaterial(MasterKey());
    constexpr std::array<Byte, 16> operation = {0xab};
    constexpr std::array<Byte, trustPublicationSize> publication = {1, 2, 3};
    ASSERT_TRUE(writeSealedTrustFile(state, keys, operation, "publication", publication, random));

    // The file is the sealed record alone: 192 + 61 = 253 bytes.
    const SecretBytes record = readPrivateStateFile(state.folder(), "publication", 253).value().value();
    std::array<Byte, trustPublicationSize> opened;
    // The operation's 16 bytes, 0xab and fifteen zeros, give the 32 digits of the context.
    ASSERT_TRUE(openSealedValue(opened, keys, "trust/ab000000000000000000000000000000", record));
    EXPECT_EQ(opened, publication);
    EXPECT_FALSE(openSealedValue(opened, keys, "trust/ac000000000000000000000000000000", record));
}

TEST(PolicySeal, IsOneObjectOfTwoTexts)
{
    EXPECT_EQ(encodePolicySeal("say \"no\"", "ab").value(), R"({"body":"say \"no\"","seal":"ab"})");
    // The body alone fills the limit, so the names and quotes around it exceed it.
    EXPECT_EQ(encodePolicySeal(std::string(2'101'248, 'x'), "").error(), Error::ResponseTooLarge);
}

} // namespace
} // namespace korvo::host
