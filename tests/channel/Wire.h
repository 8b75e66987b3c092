#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <span>
#include <vector>

// What the three programs of the channel's test agree on. It knows nothing of Korvo's own code, since the client may
// have that only through the C interface. Whatever goes wrong ends the program.
namespace wire {

using Byte = std::uint8_t;

constexpr std::array<Byte, 16> hostId{'h', 'o', 's', 't'};
constexpr std::array<Byte, 16> route{'r', 'o', 'u', 't', 'e'};
constexpr std::array<Byte, 32> invitationKey{'i', 'n', 'v', 'i', 't', 'e', 'd'};
constexpr char confidential[] = "what nobody in between may ever read ";

inline void require(bool condition, const char* what)
{
    if (!condition) {
        std::fprintf(stderr, "failed: %s\n", what);
        std::exit(1);
    }
}

class Connection {
public:
    explicit Connection(int socket) : socket_(socket) { require(socket >= 0, "a connection"); }
    ~Connection() { ::close(socket_); }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    // False when the other side has closed before the first byte.
    bool read(std::span<Byte> into)
    {
        for (std::size_t done = 0; done < into.size();) {
            const ssize_t count = ::recv(socket_, into.data() + done, into.size() - done, 0);
            if (count <= 0) {
                require(done == 0, "a whole message");
                return false;
            }
            done += static_cast<std::size_t>(count);
        }
        return true;
    }

    void write(std::span<const Byte> bytes)
    {
        while (!bytes.empty()) {
            const ssize_t count = ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            require(count > 0, "a connection that takes what is sent");
            bytes = bytes.subspan(static_cast<std::size_t>(count));
        }
    }

    // A message is its length, big-endian in four bytes, and its bytes. None once the other side has closed.
    bool readMessage(std::vector<Byte>& message)
    {
        std::array<Byte, 4> prefix;
        if (!read(prefix))
            return false;
        message.resize(std::uint32_t{prefix[0]} << 24 | std::uint32_t{prefix[1]} << 16 | std::uint32_t{prefix[2]} << 8 |
                       prefix[3]);
        return read(message);
    }

    void writeMessage(std::span<const Byte> message)
    {
        const std::uint32_t length = htonl(static_cast<std::uint32_t>(message.size()));
        write({reinterpret_cast<const Byte*>(&length), sizeof length});
        write(message);
    }

    void finishWriting() { ::shutdown(socket_, SHUT_WR); }

private:
    int socket_;
};

inline sockaddr_in loopback(int port)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    return address;
}

inline int connectTo(int port)
{
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = loopback(port);
    require(::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0, "a connection");
    return socket;
}

// Prints the port that it listens on, and whatever the one who connects has to know besides.
inline int acceptOne(const char* besides = "")
{
    const int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = loopback(0);
    socklen_t length = sizeof address;
    require(::bind(listener, reinterpret_cast<const sockaddr*>(&address), length) == 0 && ::listen(listener, 1) == 0 &&
                ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length) == 0,
            "a port");
    std::printf("%d %s\n", ntohs(address.sin_port), besides);
    std::fflush(stdout);
    const int socket = ::accept(listener, nullptr, nullptr);
    ::close(listener);
    return socket;
}

} // namespace wire
