#pragma once

#include "client/observe/Task.h"
#include "core/Envelope.h"

#include <functional>
#include <string>

namespace korvo {

// What a host sent: one whole envelope.
class HostMessage {
public:
    enum Kind : std::uint8_t { reply = 2, events = 3, notice = 4 };

    explicit HostMessage(std::string envelope) : envelope_(std::move(envelope)) {}

    std::uint8_t kind() const { return view().kind; }
    RequestId correlation() const { return view().correlation; } // that of the request which it follows from
    std::string_view payload() const { return std::string_view(envelope_).substr(core::envelopeHeaderLength); }

private:
    core::EnvelopeView view() const { return core::decodeEnvelopeFrame(asBytes(envelope_)).value(); }

    std::string envelope_;
};

// A way to a host that carries envelopes: the socket of the host on this computer is the first. Connections live on the
// client's thread, and close when they go.
class HostConnection {
public:
    struct Listener {
        std::function<void(HostMessage message)> received;
        std::function<void(Error error)> closed; // once, as soon as it is noticed; nothing follows
    };

    virtual ~HostConnection() = default;

    virtual void listen(Listener listener) = 0; // before anything else
    virtual void send(ByteVector envelope, std::function<void()> left) = 0; // `left`: its last byte has gone
    virtual void hold(bool holds) = 0; // true: takes in nothing more for now, so that the host waits
};

// Makes connections to one host, as many as are needed.
class HostRoad {
public:
    virtual ~HostRoad() = default;
    virtual Task<std::unique_ptr<HostConnection>> connect() = 0;
};

} // namespace korvo
