/*
 * Prepares the daemon's dispatcher: what watches requests, what may refuse them, and the handlers
 * for the host's own methods. Methods for sessions get theirs in `RunningSessions::addRoutes`.
 * Hello and `checkNegotiation` work together through `needsNegotiation` in the requester's memory,
 * which the one sets and the other reads. The handlers hold `this` and the store's connection, so
 * both have to last as long as the dispatcher may call them.
 */
#include "core/protocol/HostRequest.h"
#include "host/request/ApiDescription.h"
#include "host/request/HostEvent.h"
#include "host/request/HostSettings.h"
#include "host/serve/Daemon.h"
#include "host/session/AgentToken.h"
#include "host/view/CommandReceipt.h"
#include "host/view/HostStatus.h"
#include "host/view/OwnerConfirmationRequests.h"
#include "host/view/Stats.h"

// Which code serves which method. A method that isn't named here is refused as unknown.
namespace korvo::host {
namespace {

// A client that couldn't agree with the host on a version has nothing else to say.
Outcome checkNegotiation(const Call& call)
{
    // Hello itself stays open, so that a client whose offer failed can make another one.
    const bool mustAgree = call.requester.memory.needsNegotiation && call.request.op != Method::Hello;
    return mustAgree ? Error::NegotiationRequired : Outcome();
}

} // namespace

// One command at a time under one id, whoever sends it. Those for sessions look after that themselves: whoever repeats
// one gets the answer of the first.
Outcome Daemon::checkConflict(const Call& call) const
{
    if (RunningSessions::serves(call.request.op))
        return {};
    const auto id = call.request.commandId;
    // Only a command with an id can conflict. A query passes even if its id equals that of a
    // command in flight.
    const bool isTaken = id && isCommand(call.request.op) && clients_->isInFlight(*id);
    return isTaken ? Error::CommandConflict : Outcome();
}

void Daemon::addRoutes()
{
    Dispatcher& on = *dispatcher_;
    on.observe({.begins = [this](const Call& call) { requestFigures_.begin(call); },
                .came = [this](const ServedRequest& request) {
                    requestFigures_.add(request);
                    logRequest(request);
                }});
    // Wider than `checkConflict`: it also counts the session commands that are under way. The
    // handler for receipts below is given this one.
    on.isInFlight = [this](std::string_view command) {
        return clients_->isInFlight(command) || running_->isUnderWay(command);
    };
    on.guard([this](Call& call) { return access_->check(call); });
    on.guard(checkNegotiation);
    on.guard([this](Call& call) { return checkConflict(call); });

    Store& store = *store_->connection;
    on.serve(Method::Hello, [this, &store](Call& call) -> Result<Answer> {
        // Comes before the flag is touched, so a token that is refused leaves an earlier agreement
        // as it was.
        if (call.request.agentToken)
            TRY(checkAgentToken(call, store));
        // Set before the steps that can fail, since `TRY` leaves the handler at once. If the
        // versions don't match, the flag stays true and `checkNegotiation` refuses whatever
        // follows; only a hello that gets to the end clears it. So a client that had agreed before
        // loses that with a later hello that fails.
        call.requester.memory.needsNegotiation = true;
        // Read anew for every hello, so the greeting doesn't keep a name from the start of the
        // daemon.
        greeting_.name = TRY(readComputerName(store));
        const Answer greeting = TRY(replyHello(call, greeting_));
        call.requester.memory.needsNegotiation = false;
        return greeting;
    });
    on.serve(Method::Stats, [this](Call& call) { return replyStats(call, *stats_); });
    on.serve(Method::ApiList, listApi);
    on.serve(Method::ApiDescribe, describeApi);
    // Put together on each call, so that the number of running sessions is the present one.
    on.serve(Method::HostStatus, [this, &store](Call& call) {
        return replyHostStatus(call, store,
                               {.host = greeting_.host,
                                .resetAt = greeting_.resetAt,
                                .replaces = greeting_.replaces,
                                .runningSessions = sessions_.countSessions(),
                                .storeKey = store_->keyStatus,
                                .stateDirectory = state_.folder().path()});
    });
    on.serve(Method::HostCatalog, [this](Call& call) { return providers_->catalogue(call); });
    on.serve(Method::HostProvider, [this](Call& call) { return providers_->installation(call); });
    on.serve(Method::HostModels, [this](Call& call) { return providers_->models(call); });
    on.serve(Method::HostRename, [this](Call& call) { return renameHost(call, *commands_); });
    on.serve(Method::HostPause, [this](Call& call) { return pauseHost(call, *commands_); });
    on.serve(Method::CommandReceipt, [this, &store](Call& call) {
        return replyCommandReceipt(call, store, *commands_, dispatcher_->isInFlight);
    });
    on.serve(Method::OwnerAppProve, [this](Call& call) { return ownerAppProof_->prove(call); });
    // These four share `confirmations_`. Listing, confirming and declining are also given
    // `access_`, waiting isn't.
    on.serve(Method::OwnerConfirmationList,
             [this](Call& call) { return listOwnerConfirmations(call, confirmations_, *access_); });
    on.serve(Method::OwnerConfirmationWait,
             [this](Call& call) { return awaitOwnerConfirmation(call, confirmations_); });
    on.serve(Method::OwnerConfirmationConfirm,
             [this](Call& call) { return confirmForOwner(call, confirmations_, *access_); });
    on.serve(Method::OwnerConfirmationDecline,
             [this](Call& call) { return declineOwnerConfirmation(call, confirmations_, *access_); });
}

} // namespace korvo::host
