#pragma once

#include "host/live/InputDelivery.h"
#include "host/live/delivery/CommandBatches.h"

#include <functional>
#include <unordered_map>

namespace korvo::host {

class LiveSessions;

// People's messages on their way into the store. After the commit each session has its input.
class NewMessages {
public:
    static constexpr std::size_t places = 384;

    // Hears of commands that were refused after all: nothing of them was written.
    using Refused = std::function<void(std::string_view command, Error error)>;
    NewMessages(LiveSessions& sessions, Refused refused);

    // `command` is for a session, and has the id of the delivery. `InputBusy` while another one is under way to the same
    // session, `HostCapacity` when no place is left.
    Outcome add(const NewCommand& command, InputDelivery delivery);

    // The digest of a command that is under way here; none for others.
    std::optional<CommandDigest> find(std::string_view command) const;

    bool hasWaiting() const { return batches_.hasWaiting(); }

private:
    class Message;
    struct Place {
        CommandDigest digest;
        core::SessionTarget session;
    };

    LiveSessions& sessions_;
    const Refused refused_;
    std::unordered_map<std::string, Place> underWay_; // by command
    std::uint64_t arrivals_ = 0;
    CommandBatches batches_;
};

} // namespace korvo::host
