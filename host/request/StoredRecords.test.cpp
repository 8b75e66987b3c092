/*
 * Compares the JSON text of stored records with literal strings, so a renamed member, another
 * order or a default that is no longer written fails at once. Each record is built with few
 * members set, which also shows what the others turn into.
 */
#include "base/JsonRecord.h"
#include "core/protocol/SessionParts.h"
#include "host/request/AccountRecords.h"
#include "host/request/CommandDetails.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// Apps that are older than the host read these.
TEST(StoredRecords, KeepTheirForm)
{
    const DailyTokens days[] = {{"2026-01-31", 7}};
    // The -1 has to come out as it is, as a signed number and not as a missing one.
    const TokenHistoryReply history{.history = TokenHistory{.daily = days, .observedAt = -1, .dailyAvailable = true},
                                    .refreshStatus = TokenSourceStatus::ContractChanged,
                                    .checkedAt = 5};
    EXPECT_EQ(json::toText(history),
              R"({"history":{"status":"available","daily":[{"date":"2026-01-31","tokens":7}],"observed_at":-1,)"
              R"("daily_available":true},"refresh_status":"contract_changed","checked_at":5})");
    // The policy revision isn't set here, yet it is written as 0.
    EXPECT_EQ(json::toText(ProviderBinding{.account = "a", .adapter = "b", .identity = "c"}),
              R"({"account":"a","adapter":"b","identity":"c","policy_revision":0})");
    // The source isn't set either and comes out as "session".
    EXPECT_EQ(json::toText(AttentionRequest{.id = "r", .kind = AttentionKind::Question, .sourceId = "s"}),
              R"({"id":"r","kind":"question","source":"session","source_id":"s"})");
    EXPECT_EQ(json::toText(SessionOrigin{.from = "a", .sourceRun = "b", .reason = "c", .queuedTask = "d"}),
              R"({"from":"a","source_run":"b","reason":"c","queued_task":"d"})");
    EXPECT_EQ(json::toText(ExitFailure{.reason = "limit"}), R"({"reason":"limit"})");
}

} // namespace
} // namespace korvo::host
