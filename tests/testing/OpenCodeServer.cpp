/*
 * Plays an HTTP server with one thread that accepts and one for each connection. A request for
 * events turns its connection into a stream that `tell` writes to; others are kept for `request`
 * and answered at once, with the test's own answer if one is set. `mutex_` guards the kept
 * requests and the streams, and `changed_` wakes a test that waits for either. Sockets stay open
 * until the server is destroyed, so a number in `streams_` can't come to mean another connection.
 */
#include "tests/testing/OpenCodeServer.h"

#include "base/Text.h"
#include "base/testing/StandInAgent.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <stdexcept>
#include <sys/socket.h>

namespace korvo::testing {
namespace {

// Bounds the waits in `tellRaw` and `request`, so that a test fails with a message instead of
// hanging.
constexpr std::chrono::seconds patience(20);

void send(int socket, std::string_view bytes)
{
    ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
}

std::string readRequest(int socket)
{
    std::string request;
    // Stands for "not known yet": the loop goes on reading until the head is complete and gives
    // the real size.
    std::size_t size = std::string::npos;
    std::array<char, 4096> piece;
    while (request.size() < size) {
        const ssize_t got = ::recv(socket, piece.data(), piece.size(), 0);
        if (got <= 0)
            return {};
        request.append(piece.data(), static_cast<std::size_t>(got));
        const std::size_t end = request.find("\r\n\r\n");
        if (end == std::string::npos || size != std::string::npos)
            continue;
        constexpr std::string_view name = "Content-Length: ";
        const std::size_t length = request.find(name);
        // Head, blank line and body: a head that ends at 100 with a length of 12 gives 116. A
        // missing header is found at `npos`, which isn't below `end`, and counts as no body.
        size = end + 4 + (length < end ? std::strtoull(request.c_str() + length + name.size(), nullptr, 10) : 0);
    }
    return request;
}

std::string response(std::string_view body)
{
    return fmt::format("HTTP/1.1 200 OK\r\nContent-Type: application/json\r\nContent-Length: {}\r\n\r\n{}", body.size(),
                       body);
}

} // namespace

OpenCodeServer::OpenCodeServer() : listener_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    // The port stays 0, so the system picks a free one, which `putProgram` asks the socket for.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = ::htonl(INADDR_LOOPBACK);
    if (::bind(listener_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        ::listen(listener_.get(), 16) != 0)
        throw std::runtime_error("no port for a stand-in of OpenCode");
    listening_ = std::jthread([this] { listen(); });
}

OpenCodeServer::~OpenCodeServer()
{
    ::shutdown(listener_.get(), SHUT_RDWR);
    // Joined first: after that nobody adds to `connections_`, and the loop below can walk it
    // without the lock.
    listening_.join();
    // Wakes the threads that still read. They are joined when `connections_` is destroyed, which
    // happens before the mutex and the streams go, as those are declared earlier.
    for (const Connection& connection : connections_)
        ::shutdown(connection.socket.get(), SHUT_RDWR);
}

void OpenCodeServer::putProgram(const std::string& path) const
{
    sockaddr_in address{};
    socklen_t size = sizeof address;
    ::getsockname(listener_.get(), reinterpret_cast<sockaddr*>(&address), &size);
    putStandInAgent(path, fmt::format("> opencode server listening on http://127.0.0.1:{}\n"
                                      "[--version]\n> 1.18.34\n"
                                      "[--help]\n> opencode serve\n> --hostname  --port\n",
                                      ::ntohs(address.sin_port)));
}

void OpenCodeServer::tell(std::string_view members)
{
    tellRaw(fmt::format("data: {{{}}}\n\n", members));
}

void OpenCodeServer::tellRaw(std::string_view bytes)
{
    std::unique_lock lock(mutex_);
    if (!changed_.wait_for(lock, patience, [&] { return !streams_.empty(); }))
        throw std::runtime_error("nobody listens to the stand-in of OpenCode");
    // One chunk with its size in hexadecimal: 26 bytes go out under "1a". Sending under the lock
    // keeps the chunks of two callers apart.
    for (const int stream : streams_)
        send(stream, fmt::format("{:x}\r\n{}\r\n", bytes.size(), bytes));
}

std::string OpenCodeServer::request(std::string_view part)
{
    std::unique_lock lock(mutex_);
    const auto find = [&] {
        return std::ranges::find_if(requests_, [&](const std::string& request) { return request.contains(part); });
    };
    if (!changed_.wait_for(lock, patience, [&] { return find() != requests_.end(); }))
        throw std::runtime_error(fmt::format("no request with {}", part));
    const auto found = find();
    std::string request = std::move(*found);
    // Drops the earlier requests as well: of A, B and C, asking for B leaves C. Tests must
    // therefore ask in the order of arrival.
    requests_.erase(requests_.begin(), found + 1);
    return request;
}

void OpenCodeServer::hangUp()
{
    const std::lock_guard lock(mutex_);
    for (const int stream : streams_)
        ::shutdown(stream, SHUT_RDWR);
    // Emptied here rather than by the threads that serve them, so that the next `tell` waits for a
    // new listener.
    streams_.clear();
}

void OpenCodeServer::listen()
{
    for (;;) {
        const int socket = ::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC);
        if (socket < 0)
            return;
        Connection& connection = connections_.emplace_back();
        connection.socket = FileDescriptor(socket);
        connection.thread = std::jthread([this, socket] { serve(socket); });
    }
}

void OpenCodeServer::serve(int socket)
{
    const std::string request = readRequest(socket);
    if (request.empty())
        return;
    if (!request.contains("\r\nAuthorization: Basic "))
        return send(socket, "HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\n\r\n");
    if (request.starts_with("GET /event?")) {
        // The head goes out before the socket joins `streams_`; otherwise an event could overtake
        // it.
        send(socket, "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\nTransfer-Encoding: chunked\r\n\r\n");
        {
            const std::lock_guard lock(mutex_);
            streams_.push_back(socket);
        }
        changed_.notify_all();
        readRequest(socket); // returns when either end hangs up
        const std::lock_guard lock(mutex_);
        std::erase(streams_, socket);
        return;
    }
    send(socket, answerTo(request));
    ::shutdown(socket, SHUT_RDWR);
}

std::string OpenCodeServer::answerTo(std::string_view request)
{
    // Method and path, cut at the query: "POST /session?a=b HTTP/1.1" becomes "POST /session". The
    // comparisons below count on there being a query.
    const std::string_view path = request.substr(0, request.find('?'));
    const std::string body(request.substr(request.find("\r\n\r\n") + 4));
    std::string answer;
    {
        const std::lock_guard lock(mutex_);
        // Kept before the answer is sent, so a client that has its answer has its request here
        // too.
        requests_.push_back(fmt::format("{} {}", path, body));
        answer = std::exchange(nextAnswer_, {});
    }
    changed_.notify_all();
    if (!answer.empty())
        return answer;
    if (path.ends_with("/prompt_async"))
        return "HTTP/1.1 204 No Content\r\n\r\n";
    const bool isSession =
        path == "POST /session" || path.starts_with("PATCH /session/") || path == "GET /session/ses_1";
    // A session echoes the members it was sent: {"title":"a"} gives {"id":"ses_1","title":"a"}. A
    // body of two bytes or fewer, such as {}, adds nothing.
    return response(isSession ? R"({"id":"ses_1")" + (body.size() > 2 ? "," + body.substr(1) : "}") : "true");
}

} // namespace korvo::testing
