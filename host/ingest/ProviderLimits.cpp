/*
 * Keeps two JSON records for a session in `meta`, each with the incarnation of the run that wrote
 * it. The keys name only the session, so a new run overwrites what an older one left. Until then
 * the readers compare incarnations and treat the old record as absent.
 */
#include "host/ingest/ProviderLimits.h"

#include "base/JsonRecord.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr Sql deleteRecord = "DELETE FROM meta WHERE key=?";
constexpr std::int64_t usualWait = 300; // seconds

// What stands under a session's key belongs to one run of it.
template <class Detail>
struct OfRun {
    std::string_view incarnation;
    Detail detail;
};

constexpr auto members(Record<OfRun<TurnFailure>>)
{
    return record(required("incarnation", &OfRun<TurnFailure>::incarnation),
                  required("failure", &OfRun<TurnFailure>::detail));
}

// The shared `detail` field has another name in JSON for each type: "wait" here, "failure" above.
constexpr auto members(Record<OfRun<ProviderWait>>)
{
    return record(required("incarnation", &OfRun<ProviderWait>::incarnation),
                  required("wait", &OfRun<ProviderWait>::detail));
}

std::string failureKey(const core::SessionTarget& run)
{
    return "turn-failure/v1/" + run.session.text();
}

std::string waitKey(const core::SessionTarget& run)
{
    return "provider-wait/v1/" + run.session.text();
}

// A missing record and one of another run both give none, but text that can't be read as JSON is
// an error.
template <class Detail>
Result<std::optional<Detail>> readOfRun(Store& store, const std::string& key, const core::SessionTarget& run)
{
    const auto stored = TRY(readMetaText(store, key));
    if (!stored)
        return std::nullopt;
    Arena arena;
    const auto found = TRY(json::read<OfRun<Detail>>(*stored, arena));
    return found.incarnation == run.incarnation.text() ? std::optional(found.detail) : std::nullopt;
}

template <class Detail>
Outcome writeOfRun(Store& store, const std::string& key, const core::SessionTarget& run, const Detail& detail)
{
    // `OfRun` only views the incarnation, so the string has to last until the JSON is made.
    const std::string incarnation = run.incarnation.text();
    return writeMetaText(store, key, TRY(json::toText(OfRun<Detail>{incarnation, detail})));
}

} // namespace

Result<std::optional<TurnFailure>> readTurnFailure(Store& store, const core::SessionTarget& run)
{
    return readOfRun<TurnFailure>(store, failureKey(run), run);
}

Result<std::optional<ProviderWait>> readProviderWait(Store& store, const core::SessionTarget& run)
{
    return readOfRun<ProviderWait>(store, waitKey(run), run);
}

// A reset time from the provider goes before a retry delay, and that before the usual wait. The
// delay is in milliseconds and is rounded up, so that the wait never ends too early: at 10,500
// with a delay of 2,000, `now` is 10 and `end` is 13. When the end isn't after `now`, an earlier
// record stays as it is.
Outcome writeProviderWait(Store& store, const core::SessionTarget& run, const ProviderNotice& notice,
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
    return writeOfRun(store, waitKey(run), run, ProviderWait{.reason = notice.reason, .resetsAt = end, .since = now});
}

// Unlike a wait, a failure may have no reset time, and none is made up.
Outcome writeTurnFailure(Store& store, const core::SessionTarget& run, const ProviderNotice& notice)
{
    return writeOfRun(store, failureKey(run), run,
                      TurnFailure{.reason = notice.reason, .resetsAt = notice.resetsAt});
}

// Goes by the session's key alone, so it also removes the failure of an earlier run.
Outcome forgetTurnFailure(Store& store, const core::SessionTarget& run)
{
    TRY(store.execute(deleteRecord, failureKey(run)));
    return {};
}

} // namespace korvo::host
