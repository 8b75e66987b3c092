#pragma once

#include "base/Result.h"
#include "host/platform/Processes.h"

#include <string>

// Who is at the other end of a local socket, as the system says it, not the peer.
namespace korvo::host {

struct Peer {
    ProcessIdentity process;
    uid_t user;
};

// Nothing unless the socket is connected and the process that connected it still lives.
std::optional<Peer> korvo_host_peer_open(int socket);
bool korvo_host_peer_current(int socket, const Peer& peer); // the same process, not one that got its id

// Whether the peer is the app of this computer's owner: it runs the file that `ownerApp` names, whose content has the
// SHA-256 there ("DIGEST PATH", one line that only root can write), nobody traces it, and no library was slipped into
// it. Without that file nobody is.
bool korvo_host_peer_signed(const Peer& peer, const std::string& ownerApp = "/etc/korvo/owner-app");

std::optional<ProcessIdentity> korvo_host_self_identity();

// The control group of a process: what the service manager started together. Empty for the root group, which means
// nothing.
std::string controlGroupOf(pid_t process);

// Remembers the host's own group. True when the service manager started the host in a group of its own, in which nothing
// runs but hosts and what descends from them.
bool korvo_host_origin_begin();

enum class Coalition { unknown = -1, foreign = 0, own = 1 };
Coalition korvo_host_peer_coalition(pid_t process); // `unknown` before `korvo_host_origin_begin`

// A process of the group, for the rule of `korvo_host_origin_begin`.
struct GroupMember {
    pid_t id;
    pid_t parent;
    bool isHost; // runs the host's program
};
bool descendFromHosts(const std::vector<GroupMember>& members, pid_t self);

// A file that proves access to this computer, once: it belongs to `owner`, nobody else can write it, and it holds `text`
// (1 to 65 bytes) and a newline. It's removed by that. False for any other file, which stays. `StorageFailed` when it
// changed meanwhile or can't be looked at.
Result<bool> korvo_host_consume_recovery(int directory, const std::string& name, uid_t owner, std::string_view text);

} // namespace korvo::host
