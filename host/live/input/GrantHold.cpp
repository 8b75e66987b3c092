/*
 * Looks through the grants that bear on a session and stops at the first with a used-up limit. How
 * much is used is not known here: the caller passes an `AskBudget` that tells. A hold is noted in
 * the store and handed back as an error with its details.
 */
#include "host/live/input/GrantHold.h"

#include "base/Arena.h"
#include "core/protocol/ErrorDetail.h"
#include "database/Store.h"
#include "host/request/GrantDecisions.h"

namespace korvo::host {
namespace {

// A grant for what crosses to other people's agents limits nothing here.
constexpr Sql selectGrants =
    "WITH RECURSIVE up(id) AS (SELECT ?1 UNION SELECT p.parent FROM session_parents p JOIN up ON p.child=up.id) SELECT "
    "g.id,g.policy,g.session FROM up JOIN agent_grants g ON g.session=up.id WHERE g.revoked=0 AND (g.scope='tree' OR "
    "up.id=?1) AND json_extract(g.policy,'$.crossing') IS NULL ORDER BY g.rowid";

} // namespace

Result<std::optional<std::string>> budgetsUnmeasured(const SessionId&, const GrantBudgets&)
{
    return std::optional<std::string>("budget");
}

// The query climbs from the session through its parents; UNION drops ids already met, so even a
// loop of parents ends. The session's own grants count whatever their scope, those above only with
// scope 'tree'. They are asked in the order of their rowid.
Result<std::optional<GrantHold>> findApplicableGrant(Store& store, const AskBudget& ask, const SessionId& session)
{
    const std::string id = session.text();
    auto grants = TRY(store.prepare(selectGrants, id));
    while (TRY(grants.step())) {
        Arena arena;
        const GrantBudgets budgets = TRY(parseGrantJson(grants.columnText(1), arena)).budgets;
        if (!budgets.isLimited())
            continue;
        const auto owner = SessionId::fromHex(grants.columnText(2));
        if (!owner)
            return Error::CorruptStorage;
        // The question is put for the owner of the grant, which may be a session further up, and
        // not for the one that is spoken to.
        if (auto rule = TRY(ask(*owner, budgets)))
            return GrantHold{std::string(grants.columnText(0)), std::move(*rule)};
    }
    return std::nullopt;
}

Outcome recordGrantDecision(Store& store, const AskBudget& ask, const SessionId& session, std::string_view request,
                            ErrorDetail& detail)
{
    auto hold = TRY(findApplicableGrant(store, ask, session));
    if (!hold)
        return {};
    // Has to come before the moves below, which take the texts out of `hold`.
    TRY(addGrantDecision(store, {session.text(), request, hold->grant, hold->rule, "held"}));
    detail = {};
    detail.grant = std::move(hold->grant);
    detail.rule = std::move(hold->rule);
    return Error::GrantInputRequired;
}

} // namespace korvo::host
