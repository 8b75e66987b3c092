#include "host/ingest/ProviderLimits.h"

#include "base/JsonRecord.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr std::string_view waitPrefix = "provider-wait/v1/";
constexpr std::string_view failurePrefix = "turn-failure/v1/";
constexpr Sql deleteRecord = "DELETE FROM meta WHERE key=?";

constexpr std::int64_t usualWait = 300; // seconds

struct WaitRecord {
    core::IncarnationId incarnation;
    ProviderWait wait;
};

constexpr auto members(Record<WaitRecord>)
{
    return record(required("incarnation", &WaitRecord::incarnation), required("wait", &WaitRecord::wait));
}

struct FailureRecord {
    core::IncarnationId incarnation;
    TurnFailure failure;
};

constexpr auto members(Record<FailureRecord>)
{
    return record(required("incarnation", &FailureRecord::incarnation), required("failure", &FailureRecord::failure));
}

std::string keyOf(std::string_view prefix, const core::SessionTarget& session)
{
    return std::string(prefix) + session.session.text();
}

template <class Stored, class Value>
Result<std::optional<Value>> readOfRun(Store& store, std::string_view prefix, const core::SessionTarget& session,
                                       Value Stored::*value, Arena& arena)
{
    const auto text = TRY(readMetaText(store, keyOf(prefix, session)));
    if (!text)
        return std::nullopt;
    const Stored stored = TRY(json::read<Stored>(TRY(arena.copy(*text)), arena));
    return stored.incarnation == session.incarnation ? std::optional(stored.*value) : std::nullopt;
}

} // namespace

Result<std::optional<ProviderWait>> readProviderWait(Store& store, const core::SessionTarget& session, Arena& arena)
{
    return readOfRun(store, waitPrefix, session, &WaitRecord::wait, arena);
}

Result<std::optional<TurnFailure>> readTurnFailure(Store& store, const core::SessionTarget& session, Arena& arena)
{
    return readOfRun(store, failurePrefix, session, &FailureRecord::failure, arena);
}

Outcome writeProviderWait(Store& store, const core::SessionTarget& session, const ProviderNotice& notice,
                          std::int64_t milliseconds)
{
    const std::int64_t now = milliseconds / 1000;
    std::int64_t end = now + usualWait;
    if (notice.resetsAt)
        end = *notice.resetsAt;
    else if (notice.retryDelay)
        end = (milliseconds + *notice.retryDelay + 999) / 1000;
    if (end <= now)
        return {};
    const WaitRecord stored{session.incarnation, {.reason = notice.reason, .resetsAt = end, .since = now}};
    return writeMetaText(store, keyOf(waitPrefix, session), TRY(json::toText(stored)));
}

Outcome writeTurnFailure(Store& store, const core::SessionTarget& session, const ProviderNotice& notice)
{
    const FailureRecord stored{session.incarnation, {.reason = notice.reason, .resetsAt = notice.resetsAt}};
    return writeMetaText(store, keyOf(failurePrefix, session), TRY(json::toText(stored)));
}

Outcome forgetTurnFailure(Store& store, const core::SessionTarget& session)
{
    TRY(store.execute(deleteRecord, keyOf(failurePrefix, session)));
    return {};
}

} // namespace korvo::host
