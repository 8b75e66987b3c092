#include "host/serve/LocalPeers.h"

#include "host/platform/Ancestry.h"
#include "host/platform/Peers.h"
#include "host/request/Requester.h"
#include "host/session/SessionProcesses.h"

#include <algorithm>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::size_t mostAncestors = 16;

struct Origin {
    enum class Kind : std::uint8_t {
        unknown,
        owner,
        agent,
        limited,      // may come from an agent
        limitedGroup, // known by the host's control group alone, which the owner's programs can share
    };
    Kind kind = Kind::unknown;
    std::optional<AgentIdentity> agent = {};
};

Origin ofAgent(const AgentIdentity& agent)
{
    return {Origin::Kind::agent, agent};
}

// For a process whose ancestors don't settle it: the host started it at some time, or never. Leaving a login session
// and a parent is easy, leaving a control group isn't.
Origin originByGroup(const ProcessSnapshot& peer, const HostOrigin& host, const SessionProcesses& sessions,
                     bool isBelowOwner)
{
    if (const AgentIdentity* agent = sessions.findLeader(peer.session))
        return ofAgent(*agent);
    if (isBelowOwner)
        return {Origin::Kind::owner};
    switch (korvo_host_peer_coalition(peer.identity.id)) {
    case Coalition::foreign:
        if (!sessions.haveRunIn(controlGroupOf(peer.identity.id)))
            return {Origin::Kind::owner};
        [[fallthrough]]; // an earlier daemon was started elsewhere, and its agents with it
    case Coalition::own:
        return {host.hasOwnGroup ? Origin::Kind::limited : Origin::Kind::limitedGroup};
    case Coalition::unknown:
        break;
    }
    return {Origin::Kind::limited};
}

Origin findOrigin(const ProcessSnapshot& peer, const HostOrigin& host, const SessionProcesses& sessions)
{
    Ancestry ancestry(peer);
    for (int level = 0; level < Ancestry::longest; ++level) {
        const ProcessSnapshot& process = ancestry.process();
        if (process.identity == host.self)
            return {Origin::Kind::limited};
        if (const AgentIdentity* agent = sessions.find(process.identity))
            return ofAgent(*agent);
        if (std::ranges::find(host.ancestors, process.identity) != host.ancestors.end())
            return originByGroup(peer, host, sessions, true);
        const bool isBelowHost = process.parent == host.self.id; // which then is the system's first process itself
        if (process.identity.id == 1 || (process.parent == 1 && !isBelowHost))
            return originByGroup(peer, host, sessions, false);
        if (process.parent < 1)
            return {Origin::Kind::limited};
        if (!ancestry.up())
            return {};
    }
    return {};
}

} // namespace

HostOrigin HostOrigin::find()
{
    HostOrigin origin{.hasOwnGroup = korvo_host_origin_begin()};
    const auto self = korvo_host_process_snapshot(::getpid());
    if (!self)
        return origin;
    origin.self = self->identity;
    Ancestry ancestry(*self);
    while (origin.ancestors.size() < mostAncestors && ancestry.process().parent > 1 && ancestry.up() &&
           !isServiceManager(ancestry.process()))
        origin.ancestors.push_back(ancestry.process().identity);
    return origin;
}

void identifyLocalPeer(int socket, const HostOrigin& origin, const SessionProcesses& sessions, Requester& requester)
{
    requester.limited = true;
    const auto peer = korvo_host_peer_open(socket);
    const auto process = peer ? korvo_host_process_snapshot(peer->process.id) : std::nullopt;
    if (!process || process->identity != peer->process)
        return;
    const Origin found = findOrigin(*process, origin, sessions);
    // All of that was about the peer only if it is still there.
    if (found.kind == Origin::Kind::unknown || !korvo_host_peer_current(socket, *peer))
        return;
    requester.process = peer->process.id;
    requester.processStart = peer->process.started;
    requester.agent = found.agent;
    requester.limited = found.kind != Origin::Kind::owner;
    requester.originDetached = found.kind == Origin::Kind::limitedGroup;
}

} // namespace korvo::host
