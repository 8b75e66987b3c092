#pragma once

#include "core/records/provider/ProviderRecord.h"

// What Claude Code says of trouble with its provider: failed answers, requests tried again, limits and failed turns.
namespace korvo::host::claude {

// The `error` of a failed answer; `message` may say more closely what it was.
ProviderNotice readAnswerError(std::string_view error, const json::Value* message);

// "api_retry"
Outcome readRetry(ProviderRecord& status, const json::Value& line, Arena& arena);

// "rate_limit_event"
Outcome readRateLimit(ProviderRecord& status, const json::Value& line);

// Why a turn failed, from its "result" line.
Outcome readTurnFailure(ProviderRecord& turn, const json::Value& line);

} // namespace korvo::host::claude
