/*
 * Decides for every call whether its requester may make it. `check` asks `judge`, which sends the
 * call to the rules for remote devices, agents or local processes, according to how the requester
 * came and who it proved to be. Some calls end in `askOwner` or `askOwnerToRemoveDevice`, which
 * refuse until the owner has confirmed the very request, recognised by its digest. The requester's
 * `memory` carries results from one call to the next, and a call marked `onlyJudged` gets its
 * verdict without noting visits, asking the owner or using up a confirmation.
 */
#include "host/session/Access.h"

#include "base/Hash.h"
#include "core/protocol/HostRequest.h"
#include "database/Store.h"
#include "host/platform/Ancestry.h"
#include "host/platform/Peers.h"
#include "host/request/CommandDigest.h"
#include "host/request/OwnerConfirmations.h"
#include "host/request/TrustedDevices.h"
#include "host/session/OwnerPhrase.h"
#include "host/session/QueuedTasks.h"
#include "host/session/SessionFamily.h"
#include "host/session/SessionProcesses.h"

#include <unistd.h>

namespace korvo::host {
namespace {

constexpr Sql selectStored = "SELECT 1 FROM commands WHERE id=?";
constexpr Sql selectOwner = "SELECT owner_device FROM admin_results WHERE command=?";

template <std::size_t size>
constexpr bool isAmong(const Method (&methods)[size], Method method)
{
    return std::ranges::find(methods, method) != std::end(methods);
}

// What every agent may ask for.
constexpr Method ofAnyAgent[] = {
    Method::Hello,        Method::HostCatalog,          Method::HostProvider, Method::HostModels,
    Method::ModelPlan,    Method::CommandReceipt,       Method::SessionList,  Method::SessionStart,
    Method::AttentionAck, Method::AttentionUnsubscribe, Method::ApiList,      Method::SessionUnsubscribe,
    Method::ApiDescribe,  Method::AgentA2a,             Method::CardList,     Method::CardSet,
};

// What an agent may do with its own session and those below it.
constexpr Method ofOwnTree[] = {
    Method::SessionStatus,    Method::SessionEvents,  Method::SessionSync,     Method::TerminalSnapshot,
    Method::SessionInput,     Method::SessionAnswer,  Method::SessionActivity, Method::SessionConfigure,
    Method::SessionInterrupt, Method::SessionStop,    Method::SessionKill,     Method::SessionResize,
    Method::SessionSubscribe, Method::SessionUnqueue, Method::GrantNarrow,     Method::GrantExplain,
    Method::PolicyShow,
};

constexpr Method pairing[] = {Method::DeviceInvite, Method::DeviceInviteRevoke, Method::DeviceApprove};

// Refusals that say nothing about commands, since the requester isn't known well enough or has no business with any.
bool isRefusedUnheard(Error error)
{
    return error == Error::AgentSocket || error == Error::AgentRefused || error == Error::AuthenticationRequired ||
           error == Error::RemoteConnectionRequired;
}

// A requester that may come from an agent can still wait for the owner's word on what it asked itself, and give up.
bool concernsOwnConfirmation(const HostRequest& request)
{
    return (request.op == Method::OwnerConfirmationWait || request.op == Method::OwnerConfirmationDecline) &&
           request.ownerConfirmation && !request.confirmationId;
}

Outcome checkOwnHome(const SessionId& agent, const HostRequest& request)
{
    const auto home = request.session ? SessionId::fromHex(*request.session) : Result<SessionId>(Error::InvalidTarget);
    // The session must be named directly; a target or a fleet origin is refused even if it would
    // lead to the same one.
    if (!home || request.target || request.fleetOrigin)
        return Error::InvalidTarget;
    if (*home != agent)
        return Error::AgentPermissionDenied;
    if (request.op == Method::HomeShow)
        return {};
    const bool role = request.roleName || request.description;
    // Name and description count as one part, so both together give 1, while a description with
    // new memory gives 2 and is refused. One request changes one thing.
    const int parts =
        role + request.instructions.has_value() + request.memory.has_value() + request.appendMemory.has_value();
    if (parts != 1 || !request.commandId)
        return Error::InvalidRequest;
    // Who it is and what it is told is the person's to say.
    return request.memory || request.appendMemory ? Outcome() : Error::AgentPermissionDenied;
}

// An agent takes back what it has sent itself, and nothing that the person, the host or others have. What doesn't wait
// any more is for the command to tell.
Outcome checkTakesBackOwn(Store& store, const SessionId& agent, const HostRequest& request)
{
    const auto target = request.target->target();
    const OptionalText asked = request.queued ? request.queued : request.data;
    // Without a readable target or a task there's nothing to compare, so the command itself gets
    // to refuse it.
    if (!target || !asked)
        return {};
    const auto tasks = TRY(readQueuedTasks(store, *target));
    const auto task = std::ranges::find(tasks, *asked, &QueuedTask::request);
    return task == tasks.end() || task->sender == agent.text() ? Outcome() : Error::AgentPermissionDenied;
}

// Binds the owner's word to the very device and name that they read.
CommandDigest removalDigest(const RemoteDevice& by, std::string_view removedName, const CommandDigest& request)
{
    // A device without a generation gets a fixed word in its place, so that the digest differs
    // from that of a device which has one.
    const std::string generation = by.generation ? "generation" + generationText(*by.generation) : "legacy";
    return digest<Sha256>("korvo.owner-confirmation.remote-removal.v1", request, by.key, generation, removedName);
}

} // namespace

bool OwnerAppRule::isSignedOwnerApp(const Requester& requester)
{
    // The start time goes along with the process number, since the system gives numbers out again
    // after a process has ended.
    return requester.process > 0 &&
           korvo_host_peer_signed({.process = {requester.process, requester.processStart}, .user = 0});
}

bool OwnerAppRule::hasNoParentHere(const Requester& requester)
{
    const auto peer = requester.process > 0 ? korvo_host_process_snapshot(requester.process) : std::nullopt;
    // Same number but another start time: the requester has gone, and this is a different process.
    if (!peer || peer->identity.started != requester.processStart)
        return false;
    Ancestry ancestry(*peer);
    // The climb is bounded, and a chain that is still going on at the end counts as having a
    // parent here.
    for (int level = 0; level < Ancestry::longest; ++level) {
        const ProcessSnapshot& process = ancestry.process();
        // The host may have come from outside itself, but not what it runs: a project's or an agent's programs.
        if (process.identity.id == ::getpid())
            return false;
        // In a Linux container, a process that was started from outside shows 0 as its parent. A
        // shell entered that way, say process 57 with parent 0, gives true; a chain that ends at
        // process 1 began inside and gives false.
        if (process.parent < 1)
            return process.identity.id != 1;
        if (!ancestry.up())
            return false;
    }
    return false;
}

Outcome Access::check(Call& call)
{
    const Outcome verdict = judge(call);
    if (verdict)
        return {};
    // Along with the refusal, tells whether the command is already in the store, so that a retry
    // of one that was taken before isn't mistaken for one that never arrived. For refusals that
    // must say nothing about commands, the store isn't even asked.
    call.dispatched = !isRefusedUnheard(verdict.error()) && TRY(wasStored(call));
    return verdict;
}

Result<bool> Access::wasStored(const Call& call)
{
    if (!call.request.commandId)
        return false;
    auto row = TRY(services_.store.prepare(selectStored, *call.request.commandId));
    return row.step();
}

Outcome Access::judge(Call& call)
{
    const Requester& requester = call.requester;
    // A refusal once remembered for this requester holds for whatever it asks later.
    if (requester.memory.agentRefused)
        return Error::AgentRefused;
    // Comes before the local rules: whoever came over the remote road is judged as a device, even
    // when it has shown none, and is then refused for lack of authentication.
    if (requester.device || requester.road == Requester::Road::remote)
        return judgeDevice(call);
    const MethodClass access = methodClass(call.request.op);
    if (access == MethodClass::Agent && !requester.agent)
        return Error::AgentPermissionDenied;
    // These classes have a meaning only for a device on a remote connection, so a local requester
    // is told to use one.
    if (access == MethodClass::Status || access == MethodClass::Enroll || access == MethodClass::Preview)
        return Error::RemoteConnectionRequired;
    if (requester.agent)
        return judgeAgent(call);
    if (requester.road == Requester::Road::agent) {
        // Until an agent has shown its token, its socket serves for nothing else.
        if (!call.request.agentToken)
            return Error::AgentSocket;
        return call.request.op == Method::Hello ? Outcome() : Error::AgentRefused;
    }
    return judgeLocal(call);
}

Outcome Access::judgeLocal(Call& call)
{
    const Requester& requester = call.requester;
    const Method method = call.request.op;
    if (requester.limited) {
        // Even a limited requester may use what is open to detached ones, and may wait for or give
        // up its own confirmation. Without that it could ask the owner but never learn the answer.
        if (isOpenToDetached(method) || concernsOwnConfirmation(call.request))
            return {};
        // A detached origin is refused outright; other limited requesters can still go on with the
        // owner's word.
        return requester.originDetached ? Outcome(Error::DetachedPeerOrigin) : askOwner(call);
    }
    if (!needsOwnerApp(method) || judgeOwnerApp(requester))
        return {};
    return askOwner(call);
}

// Keeps its answer in the requester's memory together with the key revision that it was given for.
// When the revision moves from 3 to 4, an answer given for 3 no longer counts and the rule is
// asked again.
Outcome Access::judgeOwnerApp(const Requester& requester) const
{
    const OwnerAppRule& rule = services_.ownerApp;
    if (!rule.isEnforced)
        return {};
    AccessMemory& memory = requester.memory;
    if (!memory.isOwnerApp || memory.judgedForKey != rule.keyRevision) {
        // Where a key exists, being the right program isn't enough: the requester must also have
        // proved the key in its present revision.
        const bool isProven = !rule.hasKey || memory.provenKey == rule.keyRevision;
        memory.isOwnerApp = isProven && rule.isOwnerApp(requester);
        memory.judgedForKey = rule.keyRevision;
    }
    return *memory.isOwnerApp ? Outcome() : Error::OwnerProofRequired;
}

// A device counts as the owner when it is authenticated by its own credential and stored with the
// right to control. A local requester counts when it is neither an agent nor limited. If the
// device can't be read from the store, the answer is no.
bool Access::isOwner(const Requester& requester) const
{
    if (requester.device) {
        const auto device =
            readTrustedDevice(services_.store, requester.device->generation, hexText(requester.device->key));
        return requester.device->isAuthenticated && requester.device->credential == RemoteDevice::Credential::device &&
               device && device->mayControl();
    }
    return requester.road == Requester::Road::local && !requester.agent && !requester.limited;
}

bool Access::mayDecide(const Requester& requester) const
{
    // A device has been measured by its stored permission already, so only local requesters must
    // also pass as the owner's app.
    return isOwner(requester) && (requester.device || judgeOwnerApp(requester));
}

// Goes from the general to the particular: is the agent still running, may every agent do this, is
// it about its own home, and only then whether the target lies in its tree. The order matters, as
// the first lists need no target while the later checks read it.
Outcome Access::judgeAgent(Call& call)
{
    const HostRequest& request = call.request;
    const AgentIdentity& agent = *call.requester.agent;
    // The token belongs to `Hello` alone; sent with anything else, it makes the request invalid
    // for an agent that is known already.
    if (request.agentToken && request.op != Method::Hello)
        return Error::AgentRefused;
    if (!services_.sessions.runs(agent))
        return Error::AgentEnded;
    if (isAmong(ofAnyAgent, request.op))
        return {};
    if (request.op == Method::HomeShow || request.op == Method::HomeSet)
        return checkOwnHome(agent.session, request);

    const bool isSubscription = request.op == Method::AttentionSubscribe;
    const bool isMessage = request.op == Method::SessionMessage; // grants decide whom it may reach
    if (!isSubscription && !isMessage && !isAmong(ofOwnTree, request.op))
        return Error::AgentPermissionDenied;
    // A subscription without a target is let through; every other method that gets this far needs
    // one. A subscription with a target has to pass the tree check like the rest.
    if (!request.target)
        return isSubscription ? Outcome() : Error::InvalidTarget;
    if (isMessage)
        return {};
    const auto session = SessionId::fromHex(request.target->session);
    // A malformed session and one outside the tree get the same answer. A failing store gives its
    // own error and doesn't pass for either.
    if (!session || !TRY(isInTreeOf(services_.store, agent.session, *session)))
        return Error::AgentOutOfTree;
    // What an agent asks is for others to answer: the person, or an agent above it.
    if (request.op == Method::SessionAnswer && *session == agent.session)
        return Error::AgentPermissionDenied;
    return request.op == Method::SessionUnqueue ? checkTakesBackOwn(services_.store, agent.session, request)
                                                : Outcome();
}

// First settles what the credential and the method's class decide by themselves, and reads the
// device from the store only for the rest. Receipts branch off before the checks for revoked and
// unknown devices, since such devices may still ask about their own enrolment.
Outcome Access::judgeDevice(Call& call)
{
    using Credential = RemoteDevice::Credential;
    const HostRequest& request = call.request;
    MethodClass access = methodClass(request.op);
    if (access == MethodClass::Agent)
        return Error::AgentPermissionDenied;
    if (request.agentToken)
        return Error::RemoteConnectionRequired;
    if (!call.requester.device || !call.requester.device->isAuthenticated)
        return Error::AuthenticationRequired;
    const RemoteDevice& device = *call.requester.device;
    if (request.trustGeneration)
        return Error::InvalidRequest; // the channel's own is the only one
    // With a generation, asking for the host's identity counts as viewing, so below it takes an
    // approved device.
    if (device.generation && request.op == Method::HostIdentity)
        access = MethodClass::View;
    // A preview grant opens previews and nothing else, and the switch below refuses previews to
    // every other credential.
    if (device.credential == Credential::previewGrant)
        return access == MethodClass::Preview ? Outcome() : Error::PermissionDenied;

    // Each class named here gets its verdict at once; what falls to the default depends on the
    // stored device.
    switch (access) {
    case MethodClass::Enroll:
        return device.credential == Credential::invitation ? Outcome() : Error::InvitationRequired;
    case MethodClass::Preview:
        return Error::PreviewRequired;
    case MethodClass::Admin:
        return Error::LocalAdminRequired;
    case MethodClass::Status:
        return {};
    default:
        break;
    }
    const TrustedDevice known = TRY(readTrustedDevice(services_.store, device.generation, hexText(device.key)));
    const bool isApproved = known.state == DeviceState::Approved && device.credential == Credential::device;
    if (access == MethodClass::Receipt && !isApproved)
        return judgeDeviceReceipt(call, device);
    if (known.state == DeviceState::Revoked)
        return Error::DeviceRevoked;
    if (known.state == DeviceState::NotFound)
        return Error::UnknownDevice;
    if (!isApproved)
        return Error::DeviceNotApproved;
    if (access == MethodClass::Control && known.permission != SessionPermission::Control)
        return Error::PermissionDenied;
    // A visit that can't be noted down now is with the next request: no reason to refuse this one.
    if (bool& wasSeen = call.requester.memory.wasSeen; !wasSeen && !call.onlyJudged)
        wasSeen = recordDeviceSeen(services_.store, device, call.now.seconds()).has_value();
    return request.op == Method::DeviceRevoke ? askOwnerToRemoveDevice(call) : Outcome();
}

// A device that isn't approved yet, or not any more, may still learn what became of its own enrolment.
Outcome Access::judgeDeviceReceipt(Call& call, const RemoteDevice& device)
{
    if (!call.request.commandId)
        return Error::MissingCommandID;
    // If an owner is recorded for the command, only that same device may see the receipt. If none
    // is, a command that is in the store is refused as somebody else's, while an unknown one
    // passes, so that the device can be told it isn't there.
    auto owner = TRY(services_.store.prepare(selectOwner, *call.request.commandId));
    if (TRY(owner.step()))
        return owner.columnText(0) == principalOf(device) ? Outcome() : Error::PermissionDenied;
    return TRY(wasStored(call)) ? Error::PermissionDenied : Outcome();
}

// In a container nobody is known as the owner, and who enters it can do there what they like. Somebody has to pair a
// device before there's an app in which the owner could agree to anything.
bool Access::mayPairUnasked(const Call& call) const
{
    const OwnerAppRule& rule = services_.ownerApp;
    return isAmong(pairing, call.request.op) && !rule.hasKey && !rule.isEnforced &&
           rule.isFromOutside(call.requester);
}

// Lets the call through only with a confirmation that the owner has given for this very request.
// The requester chooses the confirmation's id itself and sends it along; without one, it's told
// that proof is needed.
Outcome Access::askOwner(Call& call)
{
    if (mayPairUnasked(call))
        return {};
    // The owner's word can't be given by whoever needs it.
    const bool canAsk = call.requester.process > 0 && call.request.op != Method::OwnerConfirmationConfirm;
    if (!canAsk || !call.request.ownerConfirmation)
        return Error::OwnerProofRequired;
    if (!isConfirmationId(*call.request.ownerConfirmation))
        return Error::InvalidRequest;
    // The confirmation is tied to a digest of the request, so an id that was confirmed for one
    // request doesn't open another.
    return passOnce(call, TRY(digestOf(call.request, services_.store, services_.host)));
}

// A device may remove itself unasked, whatever the case of the hex digits it names itself with. To
// remove another one takes the owner's word, and the checks on that device come first, so the
// owner isn't asked about one that is unknown or already revoked.
Outcome Access::askOwnerToRemoveDevice(Call& call)
{
    const RemoteDevice& by = *call.requester.device;
    const auto& named = call.request.device;
    if (named && equalsIgnoringCase(*named, hexText(by.key)))
        return {};
    std::array<Byte, 32> key;
    if (!named || !readHex(*named, key))
        return Error::InvalidDevice;
    // Looked up under the generation of the device that asks, not one named in the request.
    const TrustedDevice removed = TRY(readTrustedDevice(services_.store, by.generation, *named));
    if (removed.state == DeviceState::NotFound)
        return Error::UnknownDevice;
    if (removed.state == DeviceState::Revoked)
        return Error::DeviceAlreadyRevoked;
    if (!call.request.ownerConfirmation)
        return Error::OwnerProofRequired;
    if (!isConfirmationId(*call.request.ownerConfirmation))
        return Error::InvalidRequest;
    // The name is part of what the owner agrees to and goes into the digest, so without one
    // there's nothing to confirm.
    if (removed.name.empty())
        return Error::CorruptStorage;
    return passOnce(call,
                    removalDigest(by, removed.name, TRY(digestOf(call.request, services_.store, services_.host))));
}

// Takes a request through its confirmation. The first time the id is unknown, so the owner is
// asked and the call fails with `OwnerConfirmationRequired`. Sent again after the owner agreed, it
// finds `confirmed`, passes, and the id is used up. From then on the id works only where the
// memory holds the same digest.
Outcome Access::passOnce(Call& call, const CommandDigest& digest)
{
    OwnerConfirmations& confirmations = services_.confirmations;
    const std::string_view id = *call.request.ownerConfirmation;
    const std::int64_t now = call.now.monotonic;
    // A call that is only judged leaves the confirmations as they are; below, it neither uses one
    // up nor asks for one.
    if (!call.onlyJudged)
        confirmations.sweep(now);
    switch (TRY(confirmations.check(id, digest, now))) {
    case OwnerConfirmations::Standing::confirmed:
        if (!call.onlyJudged) {
            confirmations.use(id);
            // Remembered so that this requester can be served the same request again under a used
            // id.
            call.requester.memory.confirmed = digest;
        }
        return {};
    case OwnerConfirmations::Standing::used:
        // The same request, served again because something kept it waiting.
        return call.requester.memory.confirmed == digest ? Outcome() : Error::OwnerConfirmationUsed;
    case OwnerConfirmations::Standing::unknown:
        break;
    }
    if (call.onlyJudged)
        return Error::OwnerProofRequired;

    std::string phrase = TRY(describeForOwner(call, services_.store, services_.host));
    // A phrase is never shortened to fit, as the owner would then agree to something they couldn't
    // read in full. Only the approval of a single request, not one for the whole session, gets an
    // error that names the length as the reason.
    if (phrase.size() > OwnerConfirmations::longestPhrase) {
        const bool isApproval = call.request.op == Method::SessionApprove && !call.request.forSession.value_or(false);
        return isApproval ? Error::OwnerConfirmationTooLarge : Error::OwnerProofRequired;
    }
    auto requester = findConfirmationRequester(call.requester);
    if (!requester)
        return Error::OwnerProofRequired;
    OwnerConfirmation confirmation{.id = std::string(id),
                                   .request = digest,
                                   .operation = call.request.op,
                                   .phrase = std::move(phrase),
                                   .requester = *std::move(requester),
                                   .permission = call.request.permission};
    // Target and device are extras: if one is missing or can't be read, the confirmation is asked
    // for without it.
    if (const auto target = call.request.target ? call.request.target->target() : Error::InvalidTarget)
        confirmation.target = *target;
    std::array<Byte, 32> device;
    // Kept only if it is the hex form of exactly 32 bytes.
    if (call.request.device && readHex(*call.request.device, device))
        confirmation.namedDevice = *call.request.device;
    TRY(confirmations.ask(std::move(confirmation), now, call.detail));
    // Asking went well, but the call is refused all the same: it has to come again with the same
    // id once the owner has agreed.
    return Error::OwnerConfirmationRequired;
}

} // namespace korvo::host
