/*
 * Records verdicts on grants, leaving out repeats.
 */
#include "host/request/GrantDecisions.h"

#include "database/Store.h"

namespace korvo::host {
namespace {

// Only the latest row of the same session and request is compared: "held", "held", "approved",
// "held" leaves three rows. Check and insertion are one statement, so nothing can come between
// them.
constexpr Sql insertDecision =
    "INSERT INTO grant_decisions(session,request,grant_id,rule,outcome) SELECT ?1,?2,?3,?4,?5 WHERE NOT EXISTS(SELECT "
    "1 FROM (SELECT * FROM grant_decisions WHERE session=?1 AND request=?2 ORDER BY sequence DESC LIMIT 1) WHERE "
    "grant_id=?3 AND rule=?4 AND outcome=?5)";

} // namespace

Outcome addGrantDecision(Store& store, const GrantDecision& decision)
{
    TRY(store.execute(insertDecision, decision.session, decision.request, decision.grant, decision.rule,
                      decision.outcome));
    return {};
}

} // namespace korvo::host
