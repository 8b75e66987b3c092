/*
 * Decides whether a request that steers a session may go on. The op is looked up in a table of
 * verbs; if it's there and an agent asks, the target's project is read and, unless the agent
 * steers itself, verb, target and project go to decideGrant, whose error is passed on.
 */
#include "host/live/input/AgentControl.h"

#include "core/protocol/HostRequest.h"
#include "database/Store.h"
#include "host/request/Requester.h"

namespace korvo::host {
namespace {

constexpr Sql selectProject = "SELECT project FROM sessions WHERE id=?";

// As grants call what is done to a session.
struct ControlVerb {
    Method op;
    std::string_view verb;
};
// An op without a row here passes with no grant asked, so a new control needs one.
constexpr ControlVerb verbs[]{{Method::SessionInput, "type"},         {Method::SessionConfigure, "configure"},
                              {Method::SessionAnswer, "answer"},      {Method::SessionInterrupt, "interrupt"},
                              {Method::SessionStop, "stop"},          {Method::SessionKill, "kill"},
                              {Method::SessionResize, "resize"},      {Method::SessionUnqueue, "unqueue"}};

} // namespace

Outcome checkAgentControlGrant(Call& call, Store& store, const EvaluateGrants& evaluate,
                               const core::SessionTarget& target)
{
    const auto& agent = call.requester.agent;
    const auto control = std::ranges::find(verbs, call.request.op, &ControlVerb::op);
    if (!agent || control == std::end(verbs))
        return {};

    GrantRequest asked{.verb = control->verb, .target = target.session.text()};
    {
        auto row = TRY(store.prepare(selectProject, *asked.target));
        if (!TRY(row.step()))
            return Error::WrongTarget;
        asked.project = row.columnText(0);
    }
    // Comes after the lookup, so an agent's own session must have a row too, or the answer is
    // WrongTarget.
    if (agent->session == target.session)
        return {};
    TRY(decideGrant(store, evaluate, agent->session, call.request.commandId.value_or(""), asked, call.detail));
    return {};
}

} // namespace korvo::host
