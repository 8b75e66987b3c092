#include "host/ingest/RecordLines.h"

#include <gtest/gtest.h>
#include <numeric>

namespace korvo::host {
namespace {

// One line of an agent can make 64 records, each with a list of all that was cut from it.
TEST(RecordLines, FitHoweverMuchWasCut)
{
    const std::string field(200, 'f');
    const std::vector<TruncatedValue> cuts(
        256, {.start = 1, .end = 2, .decodedBytes = 4, .keptBytes = 3, .field = field, .wireBytes = {}});
    ProviderRecord record{.provider = AgentKind::Claude, .kind = ProviderRecordKind::Status, .name = "cut"};
    record.truncatedValues = cuts;
    const std::vector<ProviderRecord> records(64, record);
    Arena arena;
    const auto lines = writeRecordLines(records, arena).value();
    const std::size_t size = std::accumulate(lines.begin(), lines.end(), lines.size(),
                                             [](std::size_t sum, const RecordLine& line) { return sum + line.text.size(); });
    EXPECT_LE(size, 2'097'152u);
    EXPECT_EQ(lines.front().record.name, truncatedRecordName);
    EXPECT_EQ(lines.back().record.name, "cut") << "only as many give way as must";
}

} // namespace
} // namespace korvo::host
