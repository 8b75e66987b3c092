/*
 * Connects to a Unix socket by its path, and asks the kernel which process and user hold the other
 * end of a connection.
 */
#include "base/LocalSocket.h"

#include <cerrno>
#include <sys/socket.h>
#include <sys/un.h>

namespace korvo {

FileDescriptor connectLocalSocket(const std::string& path)
{
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    // The address is zeroed and sun_path has 108 bytes on Linux, so 103 copied ones leave a
    // terminator. A NUL inside would cut the path short.
    if (path.empty() || path.size() > longestSocketPath || path.contains('\0')) {
        errno = ENAMETOOLONG;
        return {};
    }
    path.copy(address.sun_path, path.size());
    FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (socket && ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        socket.reset();
    return socket;
}

std::optional<SocketPeer> peerOf(int socket)
{
    ucred credentials{};
    socklen_t length = sizeof credentials;
    if (::getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &credentials, &length) != 0 || credentials.pid <= 0)
        return std::nullopt;
    return SocketPeer{credentials.pid, credentials.uid};
}

} // namespace korvo
