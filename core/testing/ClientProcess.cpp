/*
 * Forks twice, so that a client of the host's socket runs as a grandchild of the test, and sends
 * it orders over a socket pair. An order is one packet whose first character tells its kind, and
 * one packet answers it before the next is sent. An empty read means that the other end is gone:
 * it ends the client's loop and makes `order` throw.
 */
#include "core/testing/ClientProcess.h"

#include "core/testing/LocalClient.h"

#include <csignal>
#include <cstdlib>
#include <memory>
#include <poll.h>
#include <stdexcept>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::testing {
namespace {

constexpr std::size_t largestOrder = 65'536;
// Sent by the kernel when the client's parent dies. The client blocks it from the start, so it
// stays pending until the order 'o' waits for it, even if it came earlier.
constexpr int orphaned = SIGUSR1;

void send(int socket, std::string_view text)
{
    if (::send(socket, text.data(), text.size(), MSG_NOSIGNAL) != static_cast<ssize_t>(text.size()))
        throw std::runtime_error("nobody is there to hear it");
}

// Nothing once the other end is gone.
std::string receive(int socket)
{
    std::string text(largestOrder, '\0');
    const ssize_t size = ::recv(socket, text.data(), text.size(), 0);
    text.resize(size > 0 ? static_cast<std::size_t>(size) : 0);
    return text;
}

void obey(int orders, const std::string& socketPath)
{
    std::unique_ptr<LocalClient> client;
    for (std::string order = receive(orders); !order.empty(); order = receive(orders)) {
        std::string reply = "done";
        if (order[0] == 'o') {
            sigset_t signals;
            ::sigemptyset(&signals);
            ::sigaddset(&signals, orphaned);
            int signal = 0;
            ::sigwait(&signals, &signal);
        } else {
            // 'c' replaces the connection; 'r' makes one only if there is none yet.
            if (order[0] == 'c' || !client)
                client = std::make_unique<LocalClient>(socketPath);
            if (order[0] == 'r')
                reply = client->call(std::string_view(order).substr(1));
        }
        send(orders, reply);
    }
}

[[noreturn]] void beClient(int orders, const std::string& socketPath, ClientProcess::Session session)
{
    int status = 0;
    try {
        // All this comes before the process id goes out. The constructor waits for that id, so the
        // test can't kill the parent before the signal is set up.
        sigset_t signals;
        ::sigemptyset(&signals);
        ::sigaddset(&signals, orphaned);
        ::sigprocmask(SIG_BLOCK, &signals, nullptr);
        ::prctl(PR_SET_PDEATHSIG, orphaned);
        if (session == ClientProcess::Session::own)
            ::setsid();
        send(orders, std::to_string(::getpid()));
        obey(orders, socketPath);
    } catch (const std::exception& error) {
        (void)!::write(STDERR_FILENO, error.what(), std::strlen(error.what()));
        status = 1;
    }
    ::_exit(status);
}

} // namespace

ClientProcess::ClientProcess(std::string socketPath, Session session)
{
    int pair[2];
    if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, pair) != 0)
        throw std::runtime_error("no socket pair");
    orders_ = FileDescriptor(pair[0]);
    FileDescriptor clients(pair[1]);
    parent_ = ::fork();
    if (parent_ == 0) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        ::setsid();
        // Closed before the second fork, so that the client doesn't hold the test's end as well.
        // Otherwise it would go on waiting after the test has closed it.
        orders_ = {};
        if (::fork() == 0)
            beClient(clients.get(), socketPath, session);
        clients = {};
        for (;;)
            ::pause();
    }
    clients = {};
    id_ = std::atoi(receive(orders_.get()).c_str());
    // The client is no child of the test, so waitpid can't wait for it; a pidfd becomes readable
    // when the process ends.
    process_ = FileDescriptor(static_cast<int>(::syscall(SYS_pidfd_open, id_, 0)));
}

ClientProcess::~ClientProcess()
{
    orders_ = {}; // which ends the client
    pollfd ended{.fd = process_.get(), .events = POLLIN, .revents = 0};
    ::poll(&ended, 1, -1);
    // It is -1 after `loseParent`, and kill(-1) would signal all processes that the test may
    // reach.
    if (parent_ > 0) {
        ::kill(parent_, SIGKILL);
        ::waitpid(parent_, nullptr, 0);
    }
}

void ClientProcess::loseParent()
{
    ::kill(parent_, SIGKILL);
    ::waitpid(parent_, nullptr, 0);
    parent_ = -1;
    order('o');
}

void ClientProcess::connect()
{
    order('c');
}

std::string ClientProcess::call(std::string_view request)
{
    return order('r', request);
}

std::string ClientProcess::order(char kind, std::string_view text)
{
    send(orders_.get(), std::string(1, kind) + std::string(text));
    std::string reply = receive(orders_.get());
    if (reply.empty())
        throw std::runtime_error("the client's process has ended");
    return reply;
}

} // namespace korvo::testing
