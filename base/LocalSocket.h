#pragma once

#include "base/FileDescriptor.h"

#include <optional>
#include <string>

// Programs of this computer that listen at the path of a socket.
namespace korvo {

// See /proc/self/fd for folders that lie deeper.
inline constexpr std::size_t longestSocketPath = 103;

// A connection that never blocks. Empty when there is none, with the reason in errno: EAGAIN while the listener has no
// place for another, ENAMETOOLONG.
FileDescriptor connectLocalSocket(const std::string& path);

// Who is at the other end, as the system says it, not the peer.
struct SocketPeer {
    pid_t process = 0;
    uid_t user = 0;
};
std::optional<SocketPeer> peerOf(int socket);

} // namespace korvo
