#pragma once

#include "base/LocalSocket.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Every socket of the host. None of them blocks, except the one that `korvo_host_connect_local` gives to the command
// line, and none is inherited by programs that the host starts. What a call failed with is in errno.
namespace korvo::host {

// Listens at `path`, which only this user may reach. Replaces a socket that an earlier run left, and nothing else.
// `ListenerFailed`.
Result<FileDescriptor> korvo_host_listen(const std::string& path);

// The next client, or empty: there is none, or it belongs to another user and was turned away.
FileDescriptor korvo_host_accept(int listener);

struct TcpListener {
    FileDescriptor socket;
    std::uint16_t port;
};

// `address` is a number, never a name; port 0 takes a free one. `ListenerFailed`.
Result<TcpListener> korvo_host_tcp_listen(const std::string& address, std::uint16_t port);
FileDescriptor korvo_host_tcp_accept(int listener);

// What came of reading or writing: bytes, or the reason why none moved.
struct Moved {
    enum class State : std::uint8_t { moved, tryAgain, ended, failed } state;
    std::size_t bytes = 0;
};
Moved korvo_host_socket_read(int socket, MutableBytes into);
Moved korvo_host_socket_write(int socket, Bytes bytes);

enum class PeerState : std::uint8_t { open, ended, failed };
PeerState korvo_host_socket_peer_state(int socket); // takes nothing out

// A blocking connection to a daemon's socket, made before `deadline` (monotonic nanoseconds). `Disconnected`, with
// ENAMETOOLONG, ETIMEDOUT or the system's reason.
Result<FileDescriptor> korvo_host_connect_local(const std::string& path, std::optional<std::int64_t> deadline);

// Begins a connection to a server on this computer. Once it can be written to, `korvo_host_connect_result` tells whether
// it stands. `Disconnected`.
Result<FileDescriptor> korvo_host_connect_loopback(std::uint16_t port);
Result<FileDescriptor> korvo_host_connect_loopback6(std::uint16_t port);
Outcome korvo_host_connect_result(int socket);

// Tells the service manager that started the host, if there is one that wants to know. False when it couldn't be told.
bool korvo_host_notify(std::string_view message);
inline bool korvo_host_notify_ready() { return korvo_host_notify("READY=1"); }

} // namespace korvo::host
