#include "base/Secret.h"
#include "host/platform/Sockets.h"
#include "host/serve/Wire.h"

#include <algorithm>
#include <cstring>

namespace korvo::host {
namespace {

constexpr std::size_t largestStep = 65'536;
constexpr std::uint8_t requestKind = 1;

class ClearWire final : public Wire {
public:
    ClearWire(FileDescriptor socket, std::size_t largestPayload)
        : socket_(std::move(socket)), largest_(core::envelopeHeaderLength + largestPayload)
    {
    }

    int descriptor() const override { return socket_.get(); }

    State receive() override
    {
        if (const State state = takeEnvelope(); state != State::pending)
            return state;
        // Clients may send their next requests before they have an answer. What comes behind this one is read along, as
        // far as the room for it is there anyway.
        const std::size_t room = std::max(wanted_, largestStep);
        if (buffer_.size() < room)
            buffer_.resize(room);
        const auto place = MutableBytes(buffer_).subspan(filled_, std::min(room - filled_, largestStep));
        const Moved moved = korvo_host_socket_read(socket_.get(), place);
        switch (moved.state) {
        case Moved::State::moved: filled_ += moved.bytes; break;
        case Moved::State::tryAgain: return State::pending;
        default: return State::closed;
        }
        const State state = takeEnvelope();
        return state == State::pending ? State::more : state;
    }

    const core::EnvelopeView& request() const override { return request_; }

    void finishRequest() override
    {
        const std::size_t length = core::envelopeHeaderLength + request_.payload.size();
        filled_ -= length;
        std::memmove(buffer_.data(), buffer_.data() + length, filled_);
        wipe(MutableBytes(buffer_).subspan(filled_, length)); // a request can hold secrets, and the buffer lives on
        wanted_ = 0;
        request_ = {};
        if (filled_ == 0 || buffer_.size() > 2 * largestStep) {
            buffer_.resize(filled_);
            buffer_.shrink_to_fit();
        }
    }

    bool holdsInput() const override { return filled_ != 0; }

    State send(Bytes envelope) override
    {
        const Bytes rest = envelope.subspan(sent_);
        const Moved moved = korvo_host_socket_write(socket_.get(), rest.first(std::min(rest.size(), largestStep)));
        if (moved.state == Moved::State::tryAgain)
            return State::pending;
        if (moved.state != Moved::State::moved)
            return State::closed;
        sent_ += moved.bytes;
        if (sent_ < envelope.size())
            return State::more;
        sent_ = 0;
        return State::whole;
    }

private:
    // Looks at what is in the buffer. The envelope is judged by its own header, whatever waits behind it.
    State takeEnvelope()
    {
        if (filled_ < core::envelopeHeaderLength)
            return State::pending;
        const Bytes received = Bytes(buffer_).first(filled_);
        if (wanted_ == 0) {
            const auto length = core::envelopeLength(received);
            if (!length || *length > largest_)
                return State::closed;
            wanted_ = *length;
        }
        if (filled_ < wanted_)
            return State::pending;
        const auto envelope = core::decodeEnvelopeFrame(received.first(wanted_));
        if (!envelope || envelope->kind != requestKind)
            return State::closed;
        request_ = *envelope;
        return State::whole;
    }

    FileDescriptor socket_;
    const std::size_t largest_;
    ByteVector buffer_;
    std::size_t filled_ = 0;
    std::size_t wanted_ = 0; // the whole length of the envelope that has begun, once its header is there
    std::size_t sent_ = 0;
    core::EnvelopeView request_;
};

} // namespace

std::unique_ptr<Wire> openClearWire(FileDescriptor socket, std::size_t largestPayload)
{
    return std::make_unique<ClearWire>(std::move(socket), largestPayload);
}

} // namespace korvo::host
