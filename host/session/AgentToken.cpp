/*
 * Checks the token of an agent's "hello" against the digest stored for its session and
 * incarnation. The refusal is noted in the requester's memory first and taken back only after a
 * match, so an error on the way leaves it standing.
 */
#include "host/session/AgentToken.h"

#include "base/Hash.h"
#include "core/protocol/HostRequest.h"
#include "database/Store.h"
#include "host/request/Requester.h"

namespace korvo::host {
namespace {

constexpr Sql selectCredential = "SELECT digest FROM agent_credentials WHERE session=? AND incarnation=?";

Result<bool> isTokenOf(Store& store, const AgentIdentity& agent, std::string_view text)
{
    Secret<32> token;
    if (!readHex(text, token.mutableBytes()))
        return false;
    const std::string session = agent.session.text();
    const std::string incarnation = agent.incarnation.text();
    auto row = TRY(store.prepare(selectCredential, session, incarnation));
    // Without a row there is nothing to compare. The comparison takes the same time wherever the
    // digests differ, so its duration tells nothing about them.
    return TRY(row.step()) && equalInConstantTime(row.columnBlob(0), digest<Sha256>(token.bytes()));
}

} // namespace

Outcome checkAgentToken(Call& call, Store& store)
{
    call.dispatched = false;
    const Requester& requester = call.requester;
    requester.memory.agentRefused = true; // also when it can't be looked up
    // The request must have a token by now, as it is read without a check.
    if (!requester.agent || !TRY(isTokenOf(store, *requester.agent, *call.request.agentToken)))
        return Error::AgentRefused;
    requester.memory.agentRefused = false;
    return {};
}

} // namespace korvo::host
