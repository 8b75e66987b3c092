/*
 * Finds a member that a request carries though its method has no use for it, or whose text has the
 * wrong form. A table pairs each restricted member with two checks, one for whether it is given
 * and one for whether it is allowed, and the first row that is given but not allowed supplies the
 * answer.
 */
#include "host/request/MisplacedMember.h"

#include "base/Text.h"
#include "core/protocol/HostRequest.h"

namespace korvo::host {
namespace {

using enum Method;

using Check = bool (*)(const HostRequest&);

// An optional counts as given once it holds a value, even an empty or false one; a plain bool
// counts only when true, so a default spelled out does no harm.
template <auto member>
bool has(const HostRequest& request)
{
    return static_cast<bool>(request.*member);
}

template <Method... methods>
bool isFor(const HostRequest& request)
{
    return ((request.op == methods) || ...);
}

constexpr Check isForGateway = isFor<GatewayIssue, GatewayList, GatewayRevoke, GatewayDecide>;
constexpr Check isForHome = isFor<HomeShow, HomeSet>;
constexpr Check isForDecision = isFor<SessionAnswer, SessionApprove, SessionDeny>;

// Reads the path without testing for it, which holds because a rule's isAllowed runs only after
// its isGiven. The path must be absolute, which also rules out an empty one, and at most 4096
// bytes long.
bool mayAdopt(const HostRequest& request)
{
    const std::string_view path = *request.adoptFrom;
    return request.op == HostAccountsLogin && !request.deviceCode && path.starts_with('/') && path.size() <= 4096 &&
           !path.contains('\0');
}

// A request that names no provider still has one by default, so being given is judged by the value
// here, and other providers pass for any method.
bool asksForGrok(const HostRequest& request)
{
    return request.provider == ProviderKind::Grok;
}

bool mayAskForGrok(const HostRequest& request)
{
    return request.op == SessionStart || (request.op == AgentA2a && request.fleetHost);
}

// The rule for fleet_origin stands earlier in the table, so by the time this one is reached a
// fleetOrigin can only belong to one of the methods allowed there.
bool mayNameSession(const HostRequest& request)
{
    return isFor<GatewayIssue, ContactApprove, ContactTrust, ContactAsk, HomeShow, HomeSet>(request) ||
           request.fleetOrigin;
}

bool mayNameLogin(const HostRequest& request)
{
    return isFor<HostAccountsCode, HostAccountsCancel>(request) && isSafeName(*request.loginAttempt);
}

// The order of rows decides which member is named when several are misplaced.
constexpr struct {
    std::string_view member;
    Check isGiven;
    Check isAllowed;
} rules[] = {
    {"adopt_from", has<&HostRequest::adoptFrom>, mayAdopt},
    {"veto_only", has<&HostRequest::vetoOnly>, isFor<SessionDeny>},
    {"fleet_host", has<&HostRequest::fleetHost>, isFor<AgentA2a>},
    {"fleet_origin", has<&HostRequest::fleetOrigin>, isFor<SessionStart, FleetTask, SessionStatus>},
    {"provider", asksForGrok, mayAskForGrok},
    {"gateway_days", has<&HostRequest::gatewayDays>, isForGateway},
    {"gateway_address", has<&HostRequest::gatewayAddress>, isForGateway},
    {"gateway_item", has<&HostRequest::gatewayItem>, isForGateway},
    {"gateway_decision", has<&HostRequest::gatewayDecision>, isForGateway},
    {"session", has<&HostRequest::session>, mayNameSession},
    {"role_name", has<&HostRequest::roleName>, isForHome},
    {"description", has<&HostRequest::description>, isForHome},
    {"instructions", has<&HostRequest::instructions>, isForHome},
    {"memory", has<&HostRequest::memory>, isForHome},
    {"append_memory", has<&HostRequest::appendMemory>, isForHome},
    {"resume_provider", has<&HostRequest::resumeProvider>, isFor<SessionResume>},
    {"login_attempt", has<&HostRequest::loginAttempt>, mayNameLogin},
    {"watch_priority", has<&HostRequest::watchPriority>, isFor<TerminalWatch>},
    {"binary", has<&HostRequest::binary>, isFor<TerminalHistory>},
    {"shown", has<&HostRequest::shown>, isForDecision},
    {"surface", has<&HostRequest::surface>, isForDecision},
};

} // namespace

std::string_view misplacedMember(const HostRequest& request)
{
    // isGiven has to come first: mayAdopt and mayNameLogin dereference the member they judge.
    for (const auto& rule : rules)
        if (rule.isGiven(request) && !rule.isAllowed(request))
            return rule.member;
    return {};
}

} // namespace korvo::host
