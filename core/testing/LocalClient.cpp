/*
 * Speaks in envelopes over a stream socket, which has no message boundaries, so a frame is put
 * together from its header and the length found there. `call` finds its reply by the correlation
 * and queues what arrives before it; `receive` empties that queue before it reads the socket,
 * which keeps the order of arrival. Each send and receive waits in a poll with a time limit first.
 */
#include "core/testing/LocalClient.h"

#include <cerrno>
#include <poll.h>
#include <stdexcept>
#include <sys/socket.h>
#include <sys/un.h>

namespace korvo::testing {

LocalClient::LocalClient(const std::string& socketPath) : socket_(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    // A path that just fills the array is refused too, since a zero has to stay behind it.
    if (socketPath.size() >= sizeof address.sun_path)
        throw std::runtime_error("too long for a socket: " + socketPath);
    socketPath.copy(address.sun_path, socketPath.size());
    if (::connect(socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        throw std::runtime_error("nobody listens at " + socketPath + ": " + std::strerror(errno));
}

std::string LocalClient::call(std::string_view request)
{
    const RequestId correlation = send(request);
    while (auto message = read()) {
        if (message->correlation == correlation)
            return std::move(message->payload);
        kept_.push_back(std::move(*message));
    }
    throw std::runtime_error("the host closed the connection instead of answering " + std::string(request));
}

RequestId LocalClient::send(std::string_view payload, std::uint8_t kind)
{
    core::EnvelopeView envelope{.payload = asBytes(payload), .kind = kind};
    // Counted up before use, so the first request has the number 1 and the next one 2.
    storeBigEndian(envelope.correlation.value.data(), ++sent_);
    ByteVector bytes(core::envelopeHeaderLength + payload.size());
    sendBytes(core::encodeEnvelope(envelope, bytes).value());
    return envelope.correlation;
}

std::optional<LocalClient::Message> LocalClient::receive()
{
    if (kept_.empty())
        return read();
    Message message = std::move(kept_.front());
    kept_.pop_front();
    return message;
}

std::optional<LocalClient::Message> LocalClient::read()
{
    ByteVector bytes(core::envelopeHeaderLength);
    const std::size_t received = receiveBytes(bytes);
    if (received == 0)
        return std::nullopt;
    // The header tells the length of the whole frame: with a payload of 5 bytes the buffer grows
    // by 5, and those are read behind the header. An end before the first byte is a normal close;
    // after it, a message was broken off, which throws.
    if (received == bytes.size()) {
        bytes.resize(core::envelopeLength(bytes).value());
        const MutableBytes payload = MutableBytes(bytes).subspan(received);
        if (receiveBytes(payload) == payload.size()) {
            const core::EnvelopeView envelope = core::decodeEnvelopeFrame(bytes).value();
            return Message{envelope.kind, envelope.correlation, std::string(asText(envelope.payload))};
        }
    }
    throw std::runtime_error("the host closed the connection within a message");
}

void LocalClient::sendBytes(Bytes bytes)
{
    while (!bytes.empty()) {
        waitFor(POLLOUT);
        // Doesn't block, so the time limit of `waitFor` also holds for a host that stops reading.
        // A full buffer counts as nothing sent, and the loop waits again.
        const ssize_t size = ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        if (size < 0 && errno != EAGAIN)
            throw std::runtime_error("the host has closed the connection");
        bytes = bytes.subspan(size < 0 ? 0 : static_cast<std::size_t>(size));
    }
}

std::size_t LocalClient::receiveBytes(MutableBytes into)
{
    std::size_t received = 0;
    while (received < into.size()) {
        waitFor(POLLIN);
        const ssize_t size = ::recv(socket_.get(), into.data() + received, into.size() - received, 0);
        if (size <= 0) // The host may close while something of ours is unread, which resets the connection.
            break;
        received += static_cast<std::size_t>(size);
    }
    return received;
}

void LocalClient::waitFor(short events)
{
    // Milliseconds for one wait, not for a whole message: each piece that arrives starts the 30
    // seconds anew.
    constexpr int patience = 30'000;
    pollfd socket{socket_.get(), events, 0};
    if (::poll(&socket, 1, patience) <= 0)
        throw std::runtime_error("the host kept its client waiting");
}

} // namespace korvo::testing
