/*
 * Reads two records through the members table, a plain one and one in the looser forms that the
 * options admit, and checks the fields and the text written back.
 */
#include "core/records/provider/ProviderRecord.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

// The table also serves the lenient reading of what a host has stored itself.
TEST(ProviderRecord, IsReadLenientlyFromItsTable)
{
    // Has to outlive the records, whose texts and lists are views.
    Arena arena;
    const auto records = json::read<std::span<const ProviderRecord>>(
        R"([{"provider":"claude","kind":"message"},{"provider":1,"kind":"12","later":{},"version":7,
             "truncated_values":[{"start":1,"end":2,"decoded_bytes":3,"kept_bytes":3}],"name":[104,105]}])",
        arena,
        {.accept = Accept::UnknownMembers | Accept::EnumerationNumbers | Accept::NumbersAsText | Accept::BytesAsText});
    ASSERT_TRUE(records) << errorName(records.error());
    // Only the provider and kind were given: plain fields appear with their defaults, empty
    // optional ones not at all.
    EXPECT_EQ(json::toText(records->front()).value(),
              R"({"version":1,"provider":"claude","kind":"message","session_id":"","scope":"turn","server_side":false,)"
              R"("mode":"complete","data":null})");
    const ProviderRecord& control = records->back();
    // The provider came as the number 1, the kind as the text "12".
    EXPECT_EQ(control.provider, AgentKind::Acp);
    EXPECT_EQ(control.kind, ProviderRecordKind::Control);
    EXPECT_EQ(control.version, 7);
    // Bytes 104 and 105 read as text.
    EXPECT_EQ(control.name, "hi");
    EXPECT_EQ(control.truncatedValues->front().keptBytes, 3u);
}

} // namespace
} // namespace korvo
