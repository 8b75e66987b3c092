#pragma once

#include "core/records/provider/ProviderRecord.h"

namespace korvo::host::claude {

// The tokens that one message of an assistant took; none when it doesn't say. `day` is "2026-12-31" or empty.
Result<std::optional<TokenUsage>> readMessageUsage(const json::Value& message, std::string_view nativeSession,
                                                   std::string_view day);

// The cost and the tokens of each model that a "result" line tells, both running totals of the session. Usage in a form
// that isn't known marks the record and refuses nothing.
Outcome readResultUsage(ProviderRecord& turn, const json::Value& line, Arena& arena);

} // namespace korvo::host::claude
