/*
 * Carries one question at a time to a host over a Unix stream socket, each way in an envelope. ask
 * blocks until the whole answer is there: it reads the head, learns the full size from it, reads
 * the rest and returns the body alone.
 */
#pragma once

#include "core/korvo_core.h"
#include "tests/records/client/Database.h"

#include <cstring>
#include <string_view>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

// A connection to a host on this computer. Whatever fails ends the program.
class HostSocket {
public:
    using Bytes = Database::Bytes;

    explicit HostSocket(std::string_view path) : socket_(::socket(AF_UNIX, SOCK_STREAM, 0))
    {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        // One byte stays zero to end the path.
        path.copy(address.sun_path, sizeof address.sun_path - 1);
        check(::connect(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0);
    }
    ~HostSocket() { ::close(socket_); }
    HostSocket(const HostSocket&) = delete;

    // The answer, of whichever form.
    Bytes ask(std::string_view request)
    {
        const korvo_envelope question{1, {1}, reinterpret_cast<const std::uint8_t*>(request.data()), request.size()};
        Bytes bytes(head + request.size());
        std::size_t size = 0;
        check(korvo_envelope_encode(&question, bytes.data(), bytes.size(), &size) == KORVO_SUCCESS);
        // With MSG_NOSIGNAL a host that has gone away gives an error to report, where SIGPIPE
        // would end the program without a word.
        check(::send(socket_, bytes.data(), size, MSG_NOSIGNAL) == static_cast<ssize_t>(size));

        bytes.resize(head);
        receive(bytes, 0);
        check(korvo_envelope_size(bytes.data(), bytes.size(), &size) == KORVO_SUCCESS);
        // The head stays in front, as decoding takes the envelope as a whole.
        bytes.resize(size);
        receive(bytes, head);
        korvo_envelope answer;
        check(korvo_envelope_decode(bytes.data(), bytes.size(), &answer) == KORVO_SUCCESS);
        return {answer.body, answer.body + answer.body_length};
    }

private:
    static constexpr std::size_t head = 32; // of each envelope

    void receive(Bytes& bytes, std::size_t from)
    {
        const std::size_t rest = bytes.size() - from;
        // A stream may deliver in pieces; MSG_WAITALL gathers them, and a count that is still
        // short means that the connection ended.
        check(rest == 0 || ::recv(socket_, bytes.data() + from, rest, MSG_WAITALL) == static_cast<ssize_t>(rest));
    }

    static void check(bool isWell)
    {
        if (isWell)
            return;
        std::perror("the host can't be talked to");
        std::exit(1);
    }

    int socket_;
};
