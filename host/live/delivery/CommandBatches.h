#pragma once

#include "host/live/InputDelivery.h"
#include "host/live/delivery/TurnBegin.h"
#include "host/platform/EventLoop.h"

#include <deque>
#include <functional>

namespace korvo::host {

class LiveSessions;

// People's messages on their way into the store. Those that come at about the same time share a transaction, up to four
// of different sessions; one that is refused harms none of the others. After the commit each session has its input.
class CommandBatches {
public:
    static constexpr std::size_t places = 384;
    static constexpr std::size_t most = 4; // in a transaction

    // Hears of commands that were refused after all: nothing of them was written.
    using Refused = std::function<void(std::string_view command, Error error)>;
    CommandBatches(LiveSessions& sessions, Refused refused);

    // `command` is for a session, and has the id of the delivery. `InputBusy` while another one waits for the same
    // session, `HostCapacity` when no place is left.
    Outcome add(const NewCommand& command, InputDelivery delivery);

    // The digest of a command that is under way here; none for others.
    std::optional<CommandDigest> find(std::string_view command) const;

private:
    struct Member {
        NewCommand command; // without its id, which the delivery has
        InputDelivery delivery;
        std::uint64_t arrival;
        std::optional<BegunTurn> turn = {};
    };

    void run();
    void askAgain(); // if a commit is in doubt
    Outcome commitBatch();
    Outcome writeMember(Member& member, const Moment& now);
    void refuse(const Member& member, Error error) const { refused_(member.delivery.command, error); }
    void settle(Outcome saved);
    void handOver(Member& member);

    LiveSessions& sessions_;
    const Refused refused_;
    std::deque<Member> waiting_;  // in the order in which they came, so that none is passed over
    std::vector<Member> batch_;   // not empty between two passes of the loop only while its commit is in doubt
    std::uint64_t arrivals_ = 0;
    EventLoop::Timer next_;
};

} // namespace korvo::host
