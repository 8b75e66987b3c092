#pragma once

#include "base/FileDescriptor.h"
#include "core/Envelope.h"

#include <memory>
#include <optional>

namespace korvo {
class Clock;
}
namespace korvo::core {
struct EndToEndChannel;
}

namespace korvo::host {

// How whole envelopes cross one connection: in the clear over a local socket, or sealed and in chunks. No call waits, and
// none moves more than a bounded piece, so that no client can keep the loop from the others.
class Wire {
public:
    enum class State : std::uint8_t {
        pending, // nothing yet, or not all of it: go on when the descriptor is ready
        more,    // a piece has moved, and there may be more at once
        whole,   // an envelope has come, or has gone completely
        closed,  // the connection is over
    };

    virtual ~Wire() = default;

    virtual int descriptor() const = 0;

    // Takes in a piece. With State::whole the request stays readable, and nothing more is taken in, until `finishRequest`.
    virtual State receive() = 0;
    virtual const core::EnvelopeView& request() const = 0;
    virtual void finishRequest() = 0;

    // Bytes of another request were taken in along with the last one: the descriptor won't tell of them.
    virtual bool holdsInput() const = 0;

    // Puts out a piece of this envelope; the caller passes the same one until it has gone.
    virtual State send(Bytes envelope) = 0;
};

// A local socket. Payloads beyond `largestPayload` end the connection, as does anything but a request.
std::unique_ptr<Wire> openClearWire(FileDescriptor socket, std::size_t largestPayload);

// The responder's end of an established channel, over a socket that doesn't block. Each record on it is a chunk of an
// envelope, behind its length. The chunks of a request must come within ten seconds, and none before the last reply has
// gone; anything else that a sound client wouldn't send ends the connection as well.
std::unique_ptr<Wire> openSealedWire(FileDescriptor socket, core::EndToEndChannel channel, std::size_t largestPayload,
                                     Clock& clock);

} // namespace korvo::host
