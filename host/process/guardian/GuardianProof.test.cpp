#include "host/process/guardian/GuardianProof.h"

#include "base/Text.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// Another key, and a later host would never find the agents of an earlier one again.
TEST(GuardianProof, KeysStayTheSame)
{
    EXPECT_EQ(hexText(guardianIncarnationKey(Secret<32>(), core::IncarnationId()).bytes()),
              "22c07c01f6c28c3f08d2f6e8f50efedd3362d18421a93c7edd1b4cbed1a146f3");
}

TEST(GuardianProof, ProvesOneThingOnly)
{
    const std::array<Byte, 32> nonce{};
    const ProofSubject subject{
        .purpose = ProofPurpose::challenge, .value = 1, .first = 2, .second = 3, .data = nonce};
    const auto proof = guardianProof(GuardianKey(), subject);
    EXPECT_EQ(guardianProof(GuardianKey(), subject), proof);
    ProofSubject swapped = subject;
    std::swap(swapped.first, swapped.second);
    ProofSubject answer = subject;
    answer.purpose = ProofPurpose::answer;
    EXPECT_NE(guardianProof(GuardianKey(), swapped), proof);
    EXPECT_NE(guardianProof(GuardianKey(), answer), proof);
}

} // namespace
} // namespace korvo::host
