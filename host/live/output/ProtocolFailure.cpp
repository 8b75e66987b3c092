/*
 * Ends one agent and says why. The incident goes into the store first, before anything about the
 * session changes, so that after storage trouble the caller can repeat the whole call. Then the
 * failure is logged, kept in the session and its slot, and the guardian is told to abandon the
 * agent.
 */
#include "host/live/output/ProtocolFailure.h"

#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/live/ProviderIncident.h"
#include "host/live/output/StorageTrouble.h"
#include "host/platform/Log.h"
#include "host/process/ProcessControl.h"
#include "host/request/HostEvent.h"

namespace korvo::host {
namespace {

// The order of the tests decides: lack of capacity outranks a closed output, and that outranks a
// limit. So a limit reached on a closed output counts as `Closed`. Other reasons on an open output
// keep the default kind.
AgentFailure endingOf(const ProviderFailure& failure, bool isClosed)
{
    AgentFailure ending{.error = failure.error, .observed = static_cast<std::int64_t>(failure.arrivedBytes)};
    if (failure.reason == FailureReason::Capacity)
        ending.kind = AgentFailure::Kind::Capacity;
    else if (isClosed)
        ending.kind = AgentFailure::Kind::Closed;
    else if (failure.reason == FailureReason::Limit)
        ending.kind = AgentFailure::Kind::Limit;
    return ending;
}

// The arena belongs to this call, so the record made in it can't be used after the return.
Outcome recordStop(LiveServices& services, LiveSession& session, const ProviderFailure& failure,
                   const FailureContext& context)
{
    Arena arena;
    return recordProviderIncident(services, session, "korvo-provider-protocol-failure",
                                  TRY(providerStopRecord(failure, context, arena)));
}

} // namespace

Outcome stopOnProtocolFailure(LiveServices& services, LiveSession& session, ProviderFailure failure, bool isClosed)
{
    const std::string correlation = session.slot.correlation.text();
    const FailureContext context{.provider = session.runtime.kind,
                                 .nativeSession = session.runtime.conversation,
                                 .phase = session.slot.agent->tracker.phase,
                                 .correlation = correlation,
                                 .sequence = static_cast<std::uint64_t>(session.slot.lastSequence),
                                 .isNewer = session.slot.agent->unqualified,
                                 .isClosed = isClosed};
    // The agent ends in any case, also when the store won't take this record for good.
    if (const Outcome recorded = recordStop(services, session, failure, context);
        !recorded && isStorageTrouble(recorded.error()))
        return recorded;

    korvo_host_log(providerFailureLine(failure, context));
    noteHostEventKind(HostEventKind::providerProtocolFailure);
    logHostEvent({.kind = HostEventKind::providerFailure,
                  .operation = Method::SessionMessage,
                  .correlation = session.slot.correlation,
                  .failure = FailureCategory::invalidRequest});
    // Reads `failure`, so it has to come before the next line moves it away.
    session.slot.agent->failure = endingOf(failure, isClosed);
    session.failure = std::move(failure);
    // Set before the guardian is called, and whatever that call gives: the session is stopping
    // even if the guardian can't be reached.
    session.runtime.isStopping = true;
    // One that can't be reached has ended, or is ended when its guardian finds no daemon.
    (void)korvo_host_guardian_abandon(session.guardian).has_value();
    return {};
}

} // namespace korvo::host
