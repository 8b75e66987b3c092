/*
 * Tells one client how far the sessions are, one page for each request. At first next() walks the
 * sessions in the order of their ids, with `reached_` as its place; after that it looks up only
 * those gathered in `news_`. A request has to be open when next() has something to tell, and due()
 * says when to call it: at once during the walk, later when news have gathered.
 */
#include "host/view/follow/FleetFeed.h"

#include "core/records/fleet/FleetWriter.h"
#include "database/Store.h"

namespace korvo::host {
namespace {

// The limit has to match `maximumFleetHeads`, since next() takes fewer rows than that as the end
// of the walk.
constexpr Sql selectHeads = "SELECT id,incarnation,cursor FROM sessions WHERE id>? ORDER BY id LIMIT 128";
constexpr Sql selectHead = "SELECT id,incarnation,cursor FROM sessions WHERE id=?";

Result<core::FleetHead> readHead(const StoreStatement& row, const HostId& host)
{
    const auto session = SessionId::fromHex(row.columnText(0));
    const auto run = core::IncarnationId::fromHex(row.columnText(1));
    const std::int64_t cursor = row.columnInteger(2);
    if (!session || !run || cursor < 0)
        return Error::CorruptStorage;
    return core::FleetHead{{host, *session, *run}, static_cast<std::uint64_t>(cursor)};
}

} // namespace

Outcome FleetFeed::ask(Correlation correlation, std::uint64_t generation)
{
    if (asked_)
        return Error::AlreadySubscribed;
    asked_ = correlation;
    generation_ = generation;
    return {};
}

void FleetFeed::sessionChanged(const SessionId& session, std::int64_t now, std::uint64_t generation)
{
    generation_ = generation;
    if (!hasWalked_ && session.text() > reached_)
        return; // its turn is still to come
    // Only the first change sets the time, so a busy session can't put the answer off: changes at
    // 0 and 200 ms are both due at 250.
    if (news_.empty())
        gathered_ = now + gatheringTime;
    news_.insert(session);
}

std::int64_t FleetFeed::due() const
{
    if (!asked_)
        return never;
    if (!hasWalked_)
        return atOnce;
    return news_.empty() ? never : gathered_;
}

Result<std::optional<Push>> FleetFeed::next(Store& store, const HostId& host, Arena& arena)
{
    std::vector<core::FleetHead> heads;
    if (!hasWalked_) {
        auto rows = TRY(store.prepare(selectHeads, reached_));
        while (TRY(rows.step()))
            heads.push_back(TRY(readHead(rows, host)));
        hasWalked_ = heads.size() < core::maximumFleetHeads;
        if (!heads.empty())
            reached_ = heads.back().target.session.text();
    }
    while (hasWalked_ && heads.size() < core::maximumFleetHeads && !news_.empty()) {
        const std::string id = news_.begin()->text();
        auto row = TRY(store.prepare(selectHead, id));
        if (TRY(row.step()))
            heads.push_back(TRY(readHead(row, host)));
        news_.erase(news_.begin());
    }
    if (heads.empty())
        return std::optional<Push>();

    ByteVector list;
    TRY(core::writeFleetHeads(list, host, heads));
    // This uses up the request, so the client has to ask again for the next page.
    return Push{.kind = Push::Kind::answer,
                .correlation = *std::exchange(asked_, std::nullopt),
                .payload = TRY(arena.copy(asText(list))),
                .generation = generation_};
}

} // namespace korvo::host
