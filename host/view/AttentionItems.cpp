/*
 * Finds the ids of open attention first and reads the items one by one later, so an item can be
 * settled in between. The two find functions only collect ids. `AttentionItems::read` then joins
 * each item with its session, request, command, grant review and root, and `refuseUnreadable`
 * takes back the approval of requests that clients can't show. What it learns about a run is kept
 * in `readable_` for the items that follow.
 */
#include "host/view/AttentionItems.h"

#include "database/Store.h"
#include "host/ingest/requests/RequestRecords.h"
#include "host/view/SessionRequests.h"

namespace korvo::host {
namespace {

// The index holds what is open and nothing else; the table keeps all that ever was.
constexpr Sql selectOpen = "SELECT id FROM attention INDEXED BY attention_open WHERE handled=0 AND id>? ORDER BY id";
constexpr Sql selectOpenOfRun =
    "SELECT id FROM attention INDEXED BY attention_open WHERE handled=0 AND id>? AND session=? AND incarnation=? ORDER "
    "BY id";
// Starts at the root with depth 0 and follows children while the depth is below 9, so it reaches
// nine levels under the root, and a ring of parents ends as well. CROSS JOIN makes SQLite take the
// tree as the outer loop and look up attention for each session. The rows therefore don't come in
// the order of their ids.
constexpr Sql selectOpenOfTree =
    "WITH RECURSIVE tree(session,depth) AS (SELECT ?2,0 UNION ALL SELECT p.child,depth+1 FROM session_parents p JOIN "
    "tree ON p.parent=tree.session WHERE depth<9) SELECT a.id FROM tree CROSS JOIN attention a INDEXED BY "
    "attention_open ON a.session=tree.session WHERE a.handled=0 AND a.id>?1";

// An answer that is on its way isn't in doubt yet.
constexpr Sql selectItem =
    "SELECT a.session,a.incarnation,a.kind,MAX(a.sequence,1),COALESCE(s.provider,''),COALESCE(s.project,''),"
    "COALESCE(i.request_id,''),CASE WHEN r.state='uncertain' AND c.state IN ('pending','dispatched') THEN 'sending' "
    "ELSE COALESCE(r.state,'') END,COALESCE(NULLIF(r.summary,''),a.summary,''),COALESCE(r.risk,''),"
    "COALESCE(r.approvable,0),COALESCE(g.risk_reason,''),COALESCE(o.root,''),COALESCE(t.incarnation,'') FROM attention "
    "a LEFT JOIN sessions s ON s.id=a.session LEFT JOIN attention_request_ids i ON i.key=a.key LEFT JOIN "
    "provider_requests r ON r.session=a.session AND r.incarnation=a.incarnation AND r.id=i.request_id LEFT JOIN "
    "commands c ON c.id=r.command_id LEFT JOIN grant_reviews g ON g.session=a.session AND g.incarnation=a.incarnation "
    "AND g.request=i.request_id LEFT JOIN session_origins o ON o.session=a.session LEFT JOIN sessions t ON t.id=o.root "
    "WHERE a.id=? AND a.handled=0";

Result<std::vector<std::int64_t>> idsOf(StoreStatement rows)
{
    std::vector<std::int64_t> ids;
    while (TRY(rows.step()))
        ids.push_back(rows.columnInteger(0));
    return ids;
}

// The query turns what is missing into an empty text; here that becomes none.
AttentionItem::Text textIn(const StoreStatement& row, int column)
{
    const std::string_view text = row.columnText(column);
    return text.empty() ? AttentionItem::Text() : AttentionItem::Text(text);
}

} // namespace

Result<std::vector<std::int64_t>> findOpenAttention(Store& store, std::int64_t after,
                                                    const std::optional<core::SessionTarget>& scope)
{
    if (!scope)
        return idsOf(TRY(store.prepare(selectOpen, after)));
    const std::string session = scope->session.text();
    const std::string incarnation = scope->incarnation.text();
    return idsOf(TRY(store.prepare(selectOpenOfRun, after, session, incarnation)));
}

Result<std::vector<std::int64_t>> findOpenInTree(Store& store, std::int64_t after, const SessionId& root)
{
    const std::string session = root.text();
    std::vector<std::int64_t> ids = TRY(idsOf(TRY(store.prepare(selectOpenOfTree, after, session))));
    // Callers page by id, and the query goes session by session, so the order has to be made here.
    std::ranges::sort(ids);
    return ids;
}

Result<std::optional<AttentionItem>> AttentionItems::read(std::int64_t id)
{
    std::optional<AttentionItem> item;
    {
        // The statement ends with this block, before `refuseUnreadable` queries the store. The
        // item has its own copies of the texts, as the views into the row end with it.
        auto row = TRY(store_.prepare(selectItem, id));
        if (!TRY(row.step()))
            return item;
        item = AttentionItem{.id = id,
                             .target = {host_, std::string(row.columnText(0)), std::string(row.columnText(1))},
                             .kind = std::string(row.columnText(2)),
                             .sequence = row.columnInteger(3),
                             .provider = std::string(row.columnText(4)),
                             .project = std::string(row.columnText(5)),
                             .request = textIn(row, 6),
                             .requestState = textIn(row, 7),
                             .summary = textIn(row, 8),
                             .risk = textIn(row, 9)};
        // Without a risk both flags stay unset, which differs from false.
        if (item->risk) {
            const auto from = static_cast<Approvable>(row.columnInteger(10));
            item->approvable = from != Approvable::Nowhere;
            item->outsideApprovable = from == Approvable::FromOutside;
        }
        // An approval always gets a reason, if only the one that says it's unknown; other kinds
        // get none.
        if (item->kind == "approval")
            item->riskReason = textIn(row, 11).value_or(std::string(unknownRiskReason));
        const std::string_view root = row.columnText(12);
        // The root is named only if it's another session that is still in `sessions`, since a
        // target needs its incarnation.
        if (!root.empty() && !row.columnText(13).empty() && root != item->target.session)
            item->root = {host_, std::string(root), std::string(row.columnText(13))};
    }
    TRY(refuseUnreadable(*item));
    return item;
}

// Only ever withdraws approval: an item that can't be approved or has no request is left alone,
// without a query.
Outcome AttentionItems::refuseUnreadable(AttentionItem& item)
{
    if (!item.approvable.value_or(false) || !item.request)
        return {};
    // The first approvable item of a run fetches its waiting requests. A run with no readable ones
    // keeps an empty set, so it isn't asked again.
    const auto [known, isNew] = readable_.try_emplace(item.target.incarnation);
    if (isNew)
        for (const WaitingRequest& request :
             TRY(readWaitingRequests(store_, item.target.session, item.target.incarnation)))
            if (request.isReadable)
                known->second.insert(request.id);
    // This also covers a request that `readWaitingRequests` doesn't return at all.
    if (!known->second.contains(*item.request))
        item.approvable = item.outsideApprovable = false;
    return {};
}

} // namespace korvo::host
