/*
 * Seals values with fixed keys and seeded random numbers, then opens them under the right and the
 * wrong circumstances and tries the limit on length.
 */
#include "host/session/RuntimeRecords.h"

#include "base/testing/SeededRandom.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

struct RuntimeRecords : ::testing::Test {
    const core::SessionTarget session{{}, {{1}}, {{2}}};
    const StoreKeyMaterial keys = deriveStoreKeyMaterial(MasterKey());
    korvo::testing::SeededRandom random;
};

TEST_F(RuntimeRecords, OpenOnlyForTheirRunAndPurpose)
{
    const std::string_view value = "value";
    const ByteVector record =
        sealCheckpointValue(keys, session, RuntimePurpose::Handoff, asBytes(value), random).value();
    // Five bytes of value become a record of 66.
    EXPECT_EQ(record.size(), value.size() + 61);
    EXPECT_EQ(openRuntimeRecord(keys, session, RuntimePurpose::Handoff, record).value().text(), value);
    EXPECT_FALSE(openRuntimeRecord(keys, session, RuntimePurpose::Parser, record));
    // The same session in another incarnation, so a restarted run can't open what an earlier one
    // sealed.
    EXPECT_FALSE(openRuntimeRecord(keys, {{}, session.session, {{3}}}, RuntimePurpose::Handoff, record));
    // One byte less than the overhead of 61, so the length alone rules it out.
    EXPECT_EQ(openRuntimeRecord(keys, session, RuntimePurpose::Handoff, Bytes(record).first(60)).error(),
              Error::CorruptStorage);
}

TEST_F(RuntimeRecords, HaveALimit)
{
    ByteVector value(longestRuntimeRecord);
    EXPECT_TRUE(sealCheckpointValue(keys, session, RuntimePurpose::Partial, value, random));
    // One byte past the longest value allowed.
    value.push_back(0);
    EXPECT_EQ(sealCheckpointValue(keys, session, RuntimePurpose::Partial, value, random).error(),
              Error::CheckpointLimit);
}

} // namespace
} // namespace korvo::host
