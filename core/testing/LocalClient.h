#pragma once

#include "base/FileDescriptor.h"
#include "core/Envelope.h"

#include <deque>
#include <optional>

namespace korvo::testing {

// A client of the host's local socket. Who waits in vain gets an exception.
class LocalClient {
public:
    struct Message {
        std::uint8_t kind = 0;
        RequestId correlation;
        std::string payload;
    };

    explicit LocalClient(const std::string& socketPath);

    // Sends a request and returns the payload of its reply. What else arrives is kept for `receive`.
    std::string call(std::string_view request);

    RequestId send(std::string_view payload, std::uint8_t kind = 1);
    std::optional<Message> receive(); // the next message, or nothing once the host has closed the connection

    void sendBytes(Bytes bytes); // anything at all
    int descriptor() const { return socket_.get(); }

private:
    std::optional<Message> read();
    std::size_t receiveBytes(MutableBytes into);
    void waitFor(short events);

    FileDescriptor socket_;
    std::uint64_t sent_ = 0;
    std::deque<Message> kept_;
};

} // namespace korvo::testing
