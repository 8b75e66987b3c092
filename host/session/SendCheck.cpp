/*
 * Decides whether a session may send to another one. The sender's grants are asked first, then the
 * rules for a person's session apply, and last the receiver's own grants are asked. Verdicts come
 * from the `evaluate` callback, for which `evaluateWithoutGrants` gives the answers when no grant
 * applies. A verdict that isn't `Covered` is written to the store and copied into `detail`, while
 * an error from the callback is passed on without a note.
 */
#include "host/session/SendCheck.h"

#include "core/protocol/ErrorDetail.h"
#include "database/Store.h"
#include "host/request/GrantDecisions.h"
#include "host/session/QueuedTasks.h"

namespace korvo::host {
namespace {

// Walks from the session up through its parents; UNION drops sessions already seen, so that a
// cycle ends. The session's own grants count with whatever scope, those of its ancestors only with
// 'tree'.
constexpr Sql selectCoveringGrant =
    "WITH RECURSIVE up(id) AS (SELECT ?1 UNION SELECT p.parent FROM session_parents p JOIN up ON p.child=up.id) "
    "SELECT 1 FROM up JOIN agent_grants g ON g.session=up.id WHERE (g.scope='tree' OR up.id=?1) AND g.revoked=0 AND "
    "json_extract(g.policy,'$.crossing') IS NULL LIMIT 1";
// The outer join keeps sessions without an origin, which then count as not started by a person.
constexpr Sql selectReceiver =
    "SELECT s.project,s.provider,COALESCE(o.origin='human',0) FROM sessions s LEFT JOIN session_origins o ON "
    "o.session=s.id WHERE s.id=?";

constexpr std::string_view ownAgents = "own-agents";

struct Receiver {
    std::string project; // empty for a session that doesn't exist
    bool isPersons = false;
    bool isTerminal = false;
};

Result<Receiver> readReceiver(Store& store, const SessionId& session)
{
    const std::string id = session.text();
    auto row = TRY(store.prepare(selectReceiver, id));
    if (!TRY(row.step()))
        return Receiver();
    return Receiver{std::string(row.columnText(0)), row.columnInteger(2) != 0, row.columnText(1) == "terminal"};
}

Error refuse(Store& store, const SessionId& acting, std::string_view request, const GrantVerdict& verdict,
             ErrorDetail& detail)
{
    const Outcome noted =
        addGrantDecision(store, {acting.text(), request, verdict.grant, verdict.rule, nameOf(verdict.outcome)});
    if (!noted)
        return noted.error();
    detail = {};
    detail.grant = verdict.grant;
    detail.rule = verdict.rule;
    // `Approved` ends as a refusal here too: only `Covered` lets a request go on.
    return verdict.outcome == GrantOutcome::Held ? Error::GrantInputRequired : Error::GrantRefused;
}

} // namespace

Result<GrantVerdict> evaluateWithoutGrants(Store& store, const SessionId& acting, const GrantRequest& request)
{
    const std::string session = acting.text();
    auto grant = TRY(store.prepare(selectCoveringGrant, session));
    if (TRY(grant.step()))
        return Error::GrantRefused;
    if (request.humanTarget)
        return GrantVerdict{std::string(ownAgents), "human session requires a send grant", GrantOutcome::Refused};
    return GrantVerdict{std::string(ownAgents), "own tree", GrantOutcome::Covered};
}

Result<GrantVerdict> decideGrant(Store& store, const EvaluateGrants& evaluate, const SessionId& acting,
                                 std::string_view requestId, const GrantRequest& request, ErrorDetail& detail)
{
    GrantVerdict verdict = TRY(evaluate(acting, request));
    if (verdict.outcome != GrantOutcome::Covered)
        return refuse(store, acting, requestId, verdict, detail);
    return verdict;
}

Result<GrantVerdict> decideSendGrant(Store& store, const EvaluateGrants& evaluate, const SendRequest& request,
                                     ErrorDetail& detail)
{
    const Receiver receiver = TRY(readReceiver(store, request.receiver));
    // The stored origin counts even if the sender didn't address a person, so the limits below
    // can't be avoided by leaving the flag out.
    const bool toPerson = receiver.isPersons || request.toPerson;
    GrantRequest asked{.verb = "send",
                       .project = receiver.project,
                       .target = request.receiver.text(),
                       .humanTarget = toPerson,
                       .richContent = request.richContent};
    GrantVerdict verdict = TRY(decideGrant(store, evaluate, request.sender, request.id, asked, detail));

    // Comes after the sender's grants, so a sender without one hears of the grant and not of what
    // kind of session this is.
    if (request.toPerson && (!receiver.isPersons || receiver.isTerminal))
        return Error::AgentOutOfTree;
    if (toPerson && (request.richContent || request.deferred))
        return refuse(store, request.sender, request.id,
                      {verdict.grant, "send grant covers immediate text messages", GrantOutcome::Refused}, detail);

    // The receiver's owner has a say too. The verdict is noted with the sender, whose request it was.
    if (request.sender != request.receiver) {
        // The receiver is now the one acting, so nobody is addressed. If `humanTarget` stayed set,
        // `evaluateWithoutGrants` would refuse a person's session here even though the sender's
        // grant covers it.
        asked.target.reset();
        asked.humanTarget = false;
        const GrantVerdict receiving = TRY(evaluate(request.receiver, asked));
        if (receiving.outcome != GrantOutcome::Covered)
            return refuse(store, request.sender, request.id, receiving, detail);
    }
    return verdict;
}

Outcome checkQueuedTask(Store& store, const EvaluateGrants& evaluate, const core::SessionTarget& target,
                        const QueuedTask& task, ErrorDetail& detail)
{
    if (task.sender.empty())
        return {};
    const auto sender = SessionId::fromHex(task.sender);
    if (!sender)
        return Error::CorruptStorage;
    // The other flags stay false: a queued task counts as plain and immediate, and whether it goes
    // to a person depends on the stored origin alone.
    TRY(decideSendGrant(store, evaluate, {.sender = *sender, .id = task.command, .receiver = target.session}, detail));
    return {};
}

} // namespace korvo::host
