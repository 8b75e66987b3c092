#pragma once

#include "core/records/replica/Replica.h"
#include "core/testing/LocalClient.h"

#include <fmt/format.h>

namespace korvo::testing {

// A client that follows a session's events as the app does: the core library refuses whatever isn't exactly the next
// piece, so nothing can be lost, doubled or out of order.
class EventReader {
public:
    static constexpr std::uint8_t eventKind = 3; // of the envelopes that carry them

    EventReader(const std::string& socket, const core::SessionTarget& session, std::uint64_t after = 0)
        : client(socket), session_(session)
    {
        replica_.bind(session, after).value();
    }

    // The reply to the subscription, from where the reader is.
    std::string follow()
    {
        return client.call(fmt::format(R"({{"id":"a","op":"session.subscribe","after":{},"target":{{"host":"{}",)"
                                       R"("session":"{}","incarnation":"{}"}}}})",
                                       cursor(), session_.host.text(), session_.session.text(),
                                       session_.incarnation.text()));
    }

    // Up to this event at least; otherwise what came instead of the next page.
    std::string readTo(std::uint64_t last)
    {
        while (cursor() < last) {
            const auto message = client.receive();
            if (!message)
                return "the host has closed the connection";
            if (!take(*message))
                return message->payload;
        }
        return {};
    }

    bool take(const LocalClient::Message& message)
    {
        core::Replica::Token token;
        return message.kind == eventKind && replica_.prepare(session_.host, asBytes(message.payload), token, work_) &&
               replica_.commit(token);
    }

    std::uint64_t cursor() const { return replica_.cursor(session_).value(); }

    LocalClient client;

private:
    core::SessionTarget session_;
    core::Replica replica_{1};
    core::CursorTable::Work work_;
};

} // namespace korvo::testing
