#include "core/protocol/Attention.h"

#include "base/JsonRecord.h"

#include <gtest/gtest.h>

namespace korvo::protocol {
namespace {

TEST(ClearedAttention, TellsWhoSettledItEvenWhenNobodyKnows)
{
    ClearedAttention cleared{.attention = 7,
                             .target = {"h", "s", "i"},
                             .resolution = "approved",
                             .by = {},
                             .at = 1'800'000'000,
                             .sequence = 9};
    EXPECT_EQ(json::toText(cleared).value(),
              R"({"attention_id":7,"target":{"host":"h","session":"s","incarnation":"i"},"resolution":"approved",)"
              R"("by":null,"at":1800000000,"sequence":9})");
    cleared.by = "phone";
    cleared.at = (std::int64_t{1} << 53) + 1;
    EXPECT_TRUE(json::toText(cleared).value().ends_with(R"("by":"phone","at":"9007199254740993","sequence":9})"));
}

} // namespace
} // namespace korvo::protocol
