/*
 * Answers a client that asks for what it missed: a session's events, the pages that followers get,
 * or the attentions settled since some entry. For a session, the target is checked first, then the
 * cursor is held against the bounds of the history that is still stored. A cursor within the
 * pruned part gets an answer that says where to begin anew, rather than a page with a silent gap.
 */
#include "host/view/follow/HistoryRequests.h"

#include "core/protocol/HostRequest.h"
#include "core/protocol/SessionPages.h"
#include "core/records/fleet/FleetWriter.h"
#include "database/Store.h"
#include "host/request/Reply.h"
#include "host/session/SessionTargets.h"
#include "host/view/SessionTexts.h"
#include "host/view/follow/ClearedLog.h"
#include "host/view/follow/EventPages.h"

namespace korvo::host {
namespace {

// Descending, so that the limit keeps the 32 events nearest to the cursor and not the oldest of
// the session. The caller has to turn them round.
constexpr Sql selectOlder = "SELECT sequence,kind,data FROM events WHERE session=? AND incarnation=? AND sequence<? "
                            "ORDER BY sequence DESC LIMIT 32";
// Takes the same three parameters in the same order as selectOlder, so that one call can choose
// between them.
constexpr Sql selectNewer = "SELECT sequence,kind,data FROM events WHERE session=? AND incarnation=? AND sequence>? "
                            "ORDER BY sequence LIMIT 32";

Result<std::vector<StoredEvent>> readEvents(StoreStatement rows)
{
    std::vector<StoredEvent> events;
    while (TRY(rows.step())) {
        // Must come before the cast below, where -1 would become a huge sequence. One bad row
        // fails the whole read.
        if (rows.columnInteger(0) <= 0)
            return Error::CorruptStorage;
        // The texts are copied, because the events outlive the statement, which ends with this
        // function.
        events.push_back({static_cast<std::uint64_t>(rows.columnInteger(0)), std::string(rows.columnText(1)),
                          std::string(rows.columnText(2))});
    }
    return events;
}

struct PrunedBefore {
    CurrentSession target;
    std::uint64_t requestedBefore;
    std::uint64_t firstRetained;
    std::uint64_t resetAfter;
};

constexpr auto members(Record<PrunedBefore>)
{
    return record(required("target", &PrunedBefore::target),
                  required("requested_before", &PrunedBefore::requestedBefore),
                  required("first_retained", &PrunedBefore::firstRetained),
                  required("reset_after", &PrunedBefore::resetAfter));
}

Result<Answer> refusePrunedBefore(const Call& call, const core::SessionTarget& session, std::uint64_t before,
                                  const HistoryBounds& history)
{
    json::Writer writer(call.arena);
    writer.beginObject().member("id", call.request.id).member("ok", false);
    writer.member("error", errorName(Error::HistoryPruned));
    // These join the object that is already open. With 10 events pruned, first_retained is 11 and
    // reset_after 10: asking for what comes after 10 begins with 11.
    json::writeMembers(writer, PrunedBefore{.target = textsOf(session),
                                            .requestedBefore = before,
                                            .firstRetained = history.pruned + 1,
                                            .resetAfter = history.pruned});
    return Answer(TRY(writer.endObject().finish()));
}

} // namespace

Result<Answer> replySessionEvents(Call& call, Store& store, const HostId& host)
{
    const core::SessionTarget session = TRY(checkSessionTarget(call, store, host));
    const std::uint64_t after = call.request.after;
    const auto before = call.request.before;
    const HistoryBounds history = TRY(readHistoryBounds(store, session, after));
    // A request pages one way: an after of 0 counts as not given, but 5 together with a before is
    // refused.
    if (before && (after != 0 || *before < 1))
        return Error::InvalidCursor;
    // With 10 pruned, before 11 could give only events that are gone, while before 12 still has 11
    // to give. When nothing was pruned, before 1 is no refusal but an empty list.
    if (before && history.pruned > 0 && static_cast<std::uint64_t>(*before) <= history.pruned + 1)
        return refusePrunedBefore(call, session, static_cast<std::uint64_t>(*before), history);
    if (!before && history.arePruned(after))
        return Answer(TRY(writeHistoryPruned(call.arena, call.request.id, session, after, history)));

    const std::string id = session.session.text();
    const std::string run = session.incarnation.text();
    // An after beyond the signed range must have been refused by now: 9223372036854775808 would
    // turn negative here and select from the very beginning.
    const std::int64_t from = before.value_or(static_cast<std::int64_t>(after));
    auto events = TRY(readEvents(TRY(before ? store.prepare(selectOlder, id, run, from)
                                            : store.prepare(selectNewer, id, run, from))));
    // Both ways answer in ascending order, and the two cursors below rely on it.
    if (before)
        std::ranges::reverse(events);

    // Events are left before this page unless it begins right behind the pruned part. After 2 of
    // 40 events, the page is 3 to 34, so older_before is 3 and newer_after 34.
    std::optional<std::uint64_t> olderBefore;
    if (!events.empty() && events.front().sequence > history.pruned + 1)
        olderBefore = events.front().sequence;
    std::optional<std::uint64_t> newerAfter;
    if (!events.empty() && events.back().sequence < history.newest)
        newerAfter = events.back().sequence;
    // The events are moved away here, so both cursors have to be taken from them before.
    return Reply(call)
        .members(EventList{.target = textsOf(session),
                           .events = std::move(events),
                           .olderBefore = olderBefore,
                           .newerAfter = newerAfter})
        .finish();
}

Result<Answer> replySessionSync(Call& call, Store& store, const HostId& host, const EventPages& pages)
{
    const core::SessionTarget session = TRY(checkSessionTarget(call, store, host));
    const std::uint64_t after = call.request.after;
    const EventPage page = TRY(pages.read(session, after, call.arena));
    // The page is read even when the cursor is pruned, since the bounds come with it. The two
    // forms then tell of it differently.
    const bool isPruned = page.history.arePruned(after);
    if (call.request.binarySync) {
        ByteVector record;
        // A pruned record has the end of the pruned part as its cursor, from which the client can
        // go on. After 4 with 5 pruned, that is 5.
        TRY(core::writeFleetPage(record, session, after,
                                 {.batch = page.batch,
                                  .cursor = isPruned ? page.history.pruned : page.cursor,
                                  .pruned = isPruned}));
        // The record is local to this block, so the answer gets a copy from the arena.
        return Answer(TRY(call.arena.copy(asText(record))));
    }
    if (isPruned)
        return Answer(TRY(writeHistoryPruned(call.arena, call.request.id, session, after, page.history)));
    // The batch is binary, which JSON can't hold as it is, hence base64.
    return Reply(call, {.quoteLargeIntegers = true})
        .members(SyncPage{.target = textsOf(session),
                          .batch = base64Text(page.batch),
                          .cursor = page.cursor,
                          .hasMore = page.hasMore()})
        .finish();
}

Result<Answer> replyClearedAttention(Call& call, Store& store, const HostId& host)
{
    const std::string hostText = host.text();
    // Without since, the client is told from the first entry on.
    const ClearedList list = TRY(readClearings(store, hostText, call.request.since.value_or(0), call.arena));
    return Reply(call, {.quoteLargeIntegers = true}).members(list).finish();
}

} // namespace korvo::host
