/*
 * Carries whole envelopes to and from a host over a local socket. `connect` tries for a while,
 * checks which user is at the other end and only then opens the connection. From there on the loop
 * calls `step`, which writes what `send` has queued, reads envelopes for the listener and then
 * asks for the readiness it still needs. Callbacks run inside `step` and may destroy the
 * connection, so a flag on its stack tells the running methods when to stop.
 */
#include "client/host/LocalConnection.h"

#include "base/Clock.h"
#include "base/LocalSocket.h"
#include "core/Envelope.h"

#include <cerrno>
#include <deque>
#include <sys/socket.h>
#include <unistd.h>

namespace korvo {
namespace {

using namespace std::chrono_literals;

constexpr std::int64_t connectPatience = seconds(3);
// Checked before each recv, so a step may exceed it by what the last one brought.
constexpr std::size_t mostInOneStep = 262'144; // bytes taken in before the rest of the loop has its turn

class LocalConnection final : public HostConnection {
public:
    static Result<std::unique_ptr<HostConnection>> open(SocketLoop& loop, FileDescriptor socket)
    {
        std::unique_ptr<LocalConnection> connection(new LocalConnection(std::move(socket)));
        const auto ready = [self = connection.get()](Readiness readiness) { self->step(readiness); };
        connection->watch_ = TRY(loop.events().watch(connection->socket_.get(), Readiness::readable, ready));
        return connection;
    }

    ~LocalConnection() override
    {
        // When a callback of `step` destroys this object, the flag outlives it, as it lies on the
        // stack of that call.
        if (isGone_)
            *isGone_ = true;
    }

    void listen(Listener listener) override { listener_ = std::move(listener); }

    void send(ByteVector envelope, std::function<void()> left) override
    {
        outgoing_.push_back({std::move(envelope), 0, std::move(left)});
        want();
    }

    void hold(bool holds) override
    {
        holds_ = holds;
        want();
    }

private:
    struct Outgoing {
        ByteVector envelope;
        std::size_t sent;
        std::function<void()> left;
    };

    explicit LocalConnection(FileDescriptor socket) : socket_(std::move(socket)) {}

    void want()
    {
        const Readiness in = holds_ ? Readiness::none : Readiness::readable;
        // Writable is asked for only while something is queued: an idle socket is nearly always
        // writable and would wake the loop without end.
        watch_.want(outgoing_.empty() ? in : in | Readiness::writable);
    }

    // Each call out may be the end of this connection, which then says so in `isGone`.
    void step(Readiness ready)
    {
        bool isGone = false;
        isGone_ = &isGone;
        Outcome outcome;
        if (has(ready, Readiness::writable))
            outcome = write(isGone);
        // A closed socket is read too, since the last envelopes may still lie in it; recv then
        // tells how it ended.
        if (!isGone && outcome && (has(ready, Readiness::readable) || has(ready, Readiness::closed)))
            outcome = read(isGone);
        // From here no member may be touched, not even `isGone_`.
        if (isGone)
            return;
        isGone_ = nullptr;
        if (outcome)
            return want();
        watch_.end();
        // The call may destroy this object along with its listener, so a copy is called.
        const auto closed = listener_.closed;
        closed(outcome.error());
    }

    Outcome write(const bool& isGone)
    {
        while (!outgoing_.empty()) {
            Outgoing& next = outgoing_.front();
            const Bytes rest = Bytes(next.envelope).subspan(next.sent);
            // Without MSG_NOSIGNAL, a host that has hung up would end the whole process by
            // SIGPIPE.
            const ssize_t size = ::send(socket_.get(), rest.data(), rest.size(), MSG_NOSIGNAL);
            if (size < 0)
                return errno == EAGAIN || errno == EINTR ? Outcome() : Outcome(Error::Disconnected);
            // The socket may take only a part: of 100 bytes it takes 60, `sent` becomes 60, and
            // the next round offers the other 40.
            next.sent += static_cast<std::size_t>(size);
            if (next.sent < next.envelope.size())
                continue;
            // Taken out and popped before the call, which may queue more or destroy the queue.
            const auto left = std::move(next.left);
            outgoing_.pop_front();
            if (left)
                left();
            if (isGone)
                return {};
        }
        return {};
    }

    Outcome read(const bool& isGone)
    {
        for (std::size_t taken = 0; taken < mostInOneStep && !holds_;) {
            const ssize_t size = ::recv(socket_.get(), incoming_.data() + received_, incoming_.size() - received_, 0);
            if (size < 0)
                return errno == EAGAIN || errno == EINTR ? Outcome() : Outcome(Error::Disconnected);
            // An end between two envelopes is an ordinary goodbye; within one, the envelope is
            // torn.
            if (size == 0)
                return received_ == 0 ? Error::Disconnected : Error::InvalidEnvelope;
            taken += static_cast<std::size_t>(size);
            received_ += static_cast<std::size_t>(size);
            // recv is never offered more room than `incoming_` has left, so the header is always
            // completed exactly here, before any byte of the body is read.
            if (received_ == core::envelopeHeaderLength) {
                const auto length = core::envelopeLength(asBytes(incoming_));
                if (!length)
                    return Error::InvalidEnvelope;
                incoming_.resize(*length);
            }
            if (received_ < incoming_.size())
                continue;
            received_ = 0;
            // `received_` and the buffer are ready for the next header before the listener runs,
            // as nothing may be set after it if it destroys the connection.
            listener_.received(HostMessage(std::exchange(incoming_, std::string(core::envelopeHeaderLength, '\0'))));
            if (isGone)
                return {};
        }
        return {};
    }

    const FileDescriptor socket_;
    EventLoop::Watch watch_;
    Listener listener_;
    std::deque<Outgoing> outgoing_;
    bool holds_ = false;
    bool* isGone_ = nullptr;

    std::string incoming_ = std::string(core::envelopeHeaderLength, '\0'); // an envelope's header, then all of it
    std::size_t received_ = 0;
};

} // namespace

Task<std::unique_ptr<HostConnection>> LocalRoad::connect()
{
    const std::int64_t deadline = systemClock().monotonicNanoseconds() + connectPatience;
    FileDescriptor socket = connectLocalSocket(path_);
    // Only EAGAIN is worth another try; any other failure, such as nobody listening, ends the loop
    // at once.
    while (!socket && errno == EAGAIN && systemClock().monotonicNanoseconds() < deadline) {
        co_await pause(5ms); // the host has no place for another one just now
        socket = connectLocalSocket(path_);
    }
    if (!socket)
        co_await Result<void>(errno == EAGAIN ? Error::HostTimedOut : Error::HostUnavailable);
    // A peer whose user can't be found out is refused like one of another user, before a single
    // byte is sent.
    const auto peer = peerOf(socket.get());
    if (!peer || peer->user != ::geteuid())
        co_await Result<void>(Error::HostOfAnotherUser);
    co_return co_await LocalConnection::open(loop_, std::move(socket));
}

} // namespace korvo
