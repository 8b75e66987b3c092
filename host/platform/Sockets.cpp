/*
 * Makes the host's listeners and connections, moves bytes through them and tells the service
 * manager how the host is doing. Listeners and loopback connections don't block: a connection is
 * only begun, and korvo_host_connect_result tells later what came of it. The local socket is kept
 * to one user twice, by the mode of its file and by the peer's user at each accept. Failures leave
 * their reason in errno, so helpers read it before any other call can change it.
 */
#include "host/platform/Sockets.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// Set as the socket is made, so no program started by another thread in between can inherit it.
constexpr int streamType = SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK;
// Strictly less, to leave a byte for the ending zero.
static_assert(longestSocketPath < sizeof(sockaddr_un::sun_path));

// Empty when the path is too long, with errno set.
std::optional<sockaddr_un> unixAddress(std::string_view path)
{
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    if (path.empty() || path.size() > longestSocketPath) {
        errno = ENAMETOOLONG;
        return std::nullopt;
    }
    std::ranges::copy(path, address.sun_path);
    return address;
}

template <class Address>
int bindTo(int socket, const Address& address)
{
    // The whole structure is passed, which suits a path because it ends at its first zero. An
    // abstract name would take in the zeros after it.
    return ::bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
}

template <class Address>
int connectTo(int socket, const Address& address)
{
    return ::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
}

// True when nothing is at the path any more. Only a socket of this user is removed; lstat looks at
// a symbolic link itself, so one is refused and not followed.
bool makeWayAt(const std::string& path)
{
    struct stat entry;
    if (::lstat(path.c_str(), &entry) != 0)
        return errno == ENOENT;
    if (!S_ISSOCK(entry.st_mode) || entry.st_uid != ::getuid()) {
        errno = EEXIST;
        return false;
    }
    return ::unlink(path.c_str()) == 0;
}

void setOn(int socket, int level, int option)
{
    const int on = 1;
    ::setsockopt(socket, level, option, &on, sizeof on);
}

template <class Address>
Result<TcpListener> listenAt(const Address& address, int family)
{
    FileDescriptor socket(::socket(family, streamType, 0));
    if (!socket)
        return Error::ListenerFailed;
    // Lets a restarted host take its port again while old connections are still winding down.
    setOn(socket.get(), SOL_SOCKET, SO_REUSEADDR);
    // Otherwise a listener on "::" could take IPv4 clients too and clash with an IPv4 listener on
    // the same port.
    if (family == AF_INET6)
        setOn(socket.get(), IPPROTO_IPV6, IPV6_V6ONLY);

    sockaddr_storage bound{};
    socklen_t length = sizeof bound;
    // Asked for after bind, since only then does port 0 have its real number.
    if (bindTo(socket.get(), address) != 0 || ::listen(socket.get(), 16) != 0 ||
        ::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&bound), &length) != 0)
        return Error::ListenerFailed;
    // The port stands at the same place in both kinds of address.
    return TcpListener{std::move(socket), ntohs(reinterpret_cast<const sockaddr_in&>(bound).sin_port)};
}

template <class Address>
Result<FileDescriptor> beginConnection(const Address& address, int family)
{
    FileDescriptor socket(::socket(family, streamType, 0));
    // EINPROGRESS is the usual answer of a socket that doesn't block, and after EINTR the
    // connection goes on being made as well.
    if (!socket || (connectTo(socket.get(), address) != 0 && errno != EINPROGRESS && errno != EINTR))
        return Error::Disconnected;
    return socket;
}

std::int64_t monotonicNow()
{
    timespec now{};
    ::clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1'000'000'000 + now.tv_nsec;
}

// Milliseconds for `poll`: -1 without a deadline, 0 when it has passed.
int timeLeft(std::optional<std::int64_t> deadline)
{
    if (!deadline)
        return -1;
    const std::int64_t left = std::max<std::int64_t>(0, *deadline - monotonicNow());
    // Rounded up, so 1 nanosecond left gives 1 millisecond and 1,000,001 give 2. Rounding down
    // would give 0, which callers take for a deadline that has passed. The cap keeps a far
    // deadline within an int.
    return static_cast<int>(std::min<std::int64_t>((left + 999'999) / 1'000'000, 2'147'483'647));
}

// Call it directly on the result of recv or send, as it reads errno.
Moved moved(ssize_t count)
{
    if (count > 0)
        return {Moved::State::moved, static_cast<std::size_t>(count)};
    // An empty buffer counts 0 too and would look like the end, so callers pass at least one byte.
    if (count == 0)
        return {Moved::State::ended};
    return {errno == EAGAIN || errno == EINTR ? Moved::State::tryAgain : Moved::State::failed};
}

} // namespace

Result<FileDescriptor> korvo_host_listen(const std::string& path)
{
    const auto address = unixAddress(path);
    // The path is checked first, so one that is too long removes nothing.
    if (!address || !makeWayAt(path))
        return Error::ListenerFailed;
    FileDescriptor socket(::socket(AF_UNIX, streamType, 0));
    if (!socket || bindTo(socket.get(), *address) != 0)
        return Error::ListenerFailed;
    // The mode is set before listen: until then connections are refused, so nobody gets in while
    // the file still has its first mode.
    if (::chmod(path.c_str(), 0600) != 0 || ::listen(socket.get(), 128) != 0)
        return Error::ListenerFailed;
    return socket;
}

FileDescriptor korvo_host_accept(int listener)
{
    FileDescriptor client(::accept4(listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
    // A peer whose user can't be told is turned away like a stranger.
    const auto peer = client ? peerOf(client.get()) : std::nullopt;
    return peer && peer->user == ::getuid() ? std::move(client) : FileDescriptor();
}

Result<TcpListener> korvo_host_tcp_listen(const std::string& address, std::uint16_t port)
{
    sockaddr_in four{};
    // inet_pton takes numeric addresses only, so "localhost" fails here and below and ends in
    // EINVAL.
    if (::inet_pton(AF_INET, address.c_str(), &four.sin_addr) == 1) {
        four.sin_family = AF_INET;
        four.sin_port = htons(port);
        return listenAt(four, AF_INET);
    }
    sockaddr_in6 six{};
    if (::inet_pton(AF_INET6, address.c_str(), &six.sin6_addr) == 1) {
        six.sin6_family = AF_INET6;
        six.sin6_port = htons(port);
        return listenAt(six, AF_INET6);
    }
    errno = EINVAL;
    return Error::ListenerFailed;
}

FileDescriptor korvo_host_tcp_accept(int listener)
{
    FileDescriptor client(::accept4(listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
    // Small messages go out at once instead of waiting to be joined with later ones.
    if (client)
        setOn(client.get(), IPPROTO_TCP, TCP_NODELAY);
    return client;
}

Moved korvo_host_socket_read(int socket, MutableBytes into)
{
    return moved(::recv(socket, into.data(), into.size(), 0));
}

Moved korvo_host_socket_write(int socket, Bytes bytes)
{
    // Without the flag, writing to a peer that has gone would raise SIGPIPE, which kills the
    // process by default.
    return moved(::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL));
}

PeerState korvo_host_socket_peer_state(int socket)
{
    for (int attempt = 0; attempt < 4; ++attempt) {
        char next = 0;
        const ssize_t count = ::recv(socket, &next, 1, MSG_PEEK | MSG_DONTWAIT);
        // Waiting bytes count as open even if the peer has closed since; `ended` shows once they
        // are read.
        if (count > 0 || (count < 0 && errno == EAGAIN))
            return PeerState::open;
        if (count == 0)
            return PeerState::ended;
        if (errno != EINTR)
            break;
    }
    return PeerState::failed;
}

Result<FileDescriptor> korvo_host_connect_local(const std::string& path, std::optional<std::int64_t> deadline)
{
    while (true) {
        // Looked at before each attempt, the first included, so a deadline in the past fails
        // without connecting.
        if (timeLeft(deadline) == 0) {
            errno = ETIMEDOUT;
            return Error::Disconnected;
        }
        FileDescriptor socket = connectLocalSocket(path);
        // Clears O_NONBLOCK. Close-on-exec is a flag of the descriptor, not of the file, and
        // stays.
        if (socket && ::fcntl(socket.get(), F_SETFL, 0) == 0)
            return socket;
        // A socket at this point means that fcntl failed, which isn't tried again.
        if (socket || (errno != EAGAIN && errno != EINTR))
            return Error::Disconnected;
        ::poll(nullptr, 0, 1); // the listener has no place for another one just now, and will have one soon
    }
}

Result<FileDescriptor> korvo_host_connect_loopback(std::uint16_t port)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return beginConnection(address, AF_INET);
}

Result<FileDescriptor> korvo_host_connect_loopback6(std::uint16_t port)
{
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(port);
    address.sin6_addr = in6addr_loopback;
    return beginConnection(address, AF_INET6);
}

Outcome korvo_host_connect_result(int socket)
{
    int error = 0;
    socklen_t length = sizeof error;
    // Ask once, and only when the socket is writable: reading the error clears it, and an
    // unfinished connection shows 0 as well.
    if (::getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &length) != 0)
        return Error::Disconnected;
    if (error == 0)
        return {};
    errno = error;
    return Error::Disconnected;
}

bool korvo_host_notify(std::string_view message)
{
    const char* manager = std::getenv("NOTIFY_SOCKET");
    // No manager is waiting, so there is nobody to tell, and that is no failure.
    if (!manager || !*manager)
        return true;
    auto address = unixAddress(manager);
    if (!address)
        return false;
    if (address->sun_path[0] == '@')
        address->sun_path[0] = '\0'; // an abstract name, which has no file
    const FileDescriptor socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    // Every byte counts in an abstract name, so the length stops at its end. The '@' is counted
    // for the zero that replaced it: "@ab" has 3 bytes.
    const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + std::string_view(manager).size());
    const ssize_t sent = socket ? ::sendto(socket.get(), message.data(), message.size(), MSG_NOSIGNAL,
                                           reinterpret_cast<const sockaddr*>(&*address), length)
                                : -1;
    // A datagram goes out whole or not at all; -1 also stands for a socket that couldn't be made.
    return sent == static_cast<ssize_t>(message.size());
}

} // namespace korvo::host
