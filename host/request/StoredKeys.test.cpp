/*
 * Holds two derived names to their exact text. A change in how their parts are joined or digested
 * would leave keys that are already stored out of reach, and it fails here first.
 */
#include "host/request/StoredKeys.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// Digests computed with another program.
TEST(StoredKeys, PrintsAndKeyNamesStayTheSame)
{
    const SessionId session = SessionId::fromHex("00112233445566778899aabbccddeeff").value();
    const auto incarnation = core::IncarnationId::fromHex("ffeeddccbbaa99887766554433221100").value();
    EXPECT_EQ(requestPrintKey(session, incarnation, "ls"),
              "request-print/v1/3bb9a9266e02224affe81f56b092dccf95a793c8844d5d999740e16898fa944d");
    EXPECT_EQ(agentKeyId(std::vector<Byte>(32, 7), "build", 3), "key-83de9eacb27ad63841a63d012cfaf7c1");
    // Empty parts are allowed and still give all 32 digits.
    EXPECT_EQ(agentKeyId({}, "", 0), "key-be7141ddcc25badb7cf6ba90e0d68376");
}

} // namespace
} // namespace korvo::host
