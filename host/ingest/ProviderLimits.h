#pragma once

#include "base/Record.h"
#include "core/SessionTarget.h"
#include "core/records/provider/ProviderRecord.h"

// Why an agent waits for its provider, and why its last turn failed, as people are told with the session's status. Both
// are records in `meta`, one for each session.
namespace korvo::host {

class Store;

// Times are seconds since 1970.
struct ProviderWait {
    ProviderLimitReason reason{};
    std::optional<std::int64_t> resetsAt;
    std::int64_t since = 0;
};

constexpr auto members(Record<ProviderWait>)
{
    return record(required("reason", &ProviderWait::reason), optional("resets_at", &ProviderWait::resetsAt),
                  required("since", &ProviderWait::since));
}

struct TurnFailure {
    ProviderLimitReason reason{};
    std::optional<std::string_view> accountCode; // what was wrong with the agent's account
    std::optional<std::int64_t> resetsAt;
    std::optional<std::int64_t> retryAt;
};

constexpr auto members(Record<TurnFailure>)
{
    return record(required("reason", &TurnFailure::reason), optional("account_code", &TurnFailure::accountCode),
                  optional("resets_at", &TurnFailure::resetsAt), optional("retry_at", &TurnFailure::retryAt));
}

// None when there is none of this very run. The texts lie in the arena.
Result<std::optional<ProviderWait>> readProviderWait(Store& store, const core::SessionTarget& session, Arena& arena);
Result<std::optional<TurnFailure>> readTurnFailure(Store& store, const core::SessionTarget& session, Arena& arena);

// From what the agent said. A wait that nobody can tell the end of is taken for five minutes, one that is over already
// isn't noted.
Outcome writeProviderWait(Store& store, const core::SessionTarget& session, const ProviderNotice& notice,
                          std::int64_t milliseconds);
Outcome writeTurnFailure(Store& store, const core::SessionTarget& session, const ProviderNotice& notice);
Outcome forgetTurnFailure(Store& store, const core::SessionTarget& session);

} // namespace korvo::host
