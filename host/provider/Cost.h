#pragma once

#include "core/records/provider/ProviderRecord.h"

namespace korvo::host {

// A number of dollars in millionths, halves rounded up; none for what is no such number, negative or too large.
std::optional<std::uint64_t> costInMicrodollars(const json::Value& dollars);

// Agents tell what the whole session has cost so far.
inline void setSessionCost(ProviderRecord& record, std::uint64_t microdollars)
{
    record.costMicrousd = microdollars;
    record.costBasis = CostBasis::SessionSnapshot;
}

} // namespace korvo::host
