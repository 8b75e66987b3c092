#pragma once

#include "core/records/provider/ProviderRecord.h"

namespace korvo::host::opencode {

// What a message of the assistant has used, from the `info` that OpenCode gives of it. None for the person's messages,
// and while nothing is counted. `InvalidTokenUsage` and those of Members.h for figures that can't be right.
Result<std::optional<TokenUsage>> readUsage(const json::Value& info);

// In millionths of a dollar; none for what is no price.
std::optional<std::uint64_t> readCost(const json::Value& info);

} // namespace korvo::host::opencode
