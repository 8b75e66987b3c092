#include "host/session/BudgetHolds.h"

#include "database/Store.h"
#include "host/session/SessionSlot.h"

namespace korvo::host {
namespace {

// CROSS keeps the order: the few open attentions first.
constexpr Sql selectQuestions =
    "SELECT a.key FROM attention a CROSS JOIN attention_request_ids r ON r.key=a.key WHERE a.session=?1 AND "
    "a.incarnation=?2 AND a.kind='question' AND a.handled=0 AND r.request_id='budget'";

// Adds the time since the clock was started, until ?3. ?2 is 1 when the clock stops and 0 when it starts again.
constexpr Sql setClock =
    "UPDATE grant_usage SET elapsed=elapsed+MAX(0,?3-COALESCE(started,?3)),started=CASE WHEN ?2=0 THEN unixepoch() "
    "END WHERE session=?1";

Result<std::optional<AttentionKey>> findQuestion(Store& store, const SessionSlot& slot)
{
    const std::string session = slot.target.session.text();
    const std::string incarnation = slot.target.incarnation.text();
    std::optional<AttentionKey> question;
    auto rows = TRY(store.prepare(selectQuestions, session, incarnation));
    while (TRY(rows.step())) {
        const auto key = AttentionKey::from(rows.columnBlob(0));
        if (!key)
            return Error::CorruptStorage;
        if (slot.agent && slot.agent->tracker.tracks(*key))
            continue; // the agent's own, which happens to have this name
        if (question)
            return Error::CorruptStorage;
        question = *key;
    }
    return question;
}

} // namespace

Outcome reconcileBudgetHold(Store& store, SessionSlot& slot, bool restartClock, std::int64_t monotonicNow)
{
    slot.budget.question = TRY(findQuestion(store, slot));
    if (slot.budget.question) {
        slot.budget.since = slot.budget.since.value_or(monotonicNow);
    } else if (restartClock) {
        TRY(restartGrantClock(store, slot.target.session, slot.budget.sinceSeconds));
        slot.budget.since.reset(); // or the end of the session would stop the clock at the time of this old hold
    }
    return {};
}

Outcome stopGrantClock(Store& store, const SessionId& session, std::int64_t at)
{
    TRY(store.execute(setClock, session.text(), 1, at));
    return {};
}

Outcome restartGrantClock(Store& store, const SessionId& session, std::int64_t at)
{
    TRY(store.execute(setClock, session.text(), 0, at));
    return {};
}

} // namespace korvo::host
