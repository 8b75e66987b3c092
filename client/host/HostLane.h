#pragma once

#include "client/host/HostConnection.h"
#include "client/host/WrittenRequest.h"
#include "client/observe/SocketLoop.h"

#include <deque>

namespace korvo {

// What came of sending a request.
struct Exchange {
    Result<HostMessage> reply = Error::Canceled;
    bool left = false;          // all of the request was sent: without a reply nobody knows what the host did
    bool wasRun = true;         // false: the host refuses this app, or its owner does, and the request wasn't run
    std::uint64_t connection = 0;
};

// One connection to a host, opened when it is needed. The host answers its requests one after the other, so one is
// under way and the rest waits here. On the client's thread.
class HostLane {
public:
    HostLane(SocketLoop& loop, HostRoad& road);

    Task<Exchange> exchange(WrittenRequest request); // its own errors are in the exchange

    bool isBusy() const { return current_ || !waiting_.empty() || isOpening_; }
    std::uint64_t connection() const { return connection_ ? number_ : 0; } // a number of its own; 0 while there's none

    // What comes besides replies, for who follows something on this connection.
    std::function<void(HostMessage)> pushed;
    std::function<void(Error)> closed;
    void hold(bool holds);

private:
    struct Waiting {
        WrittenRequest request;
        Answer<Exchange> answer;
        bool left = false;
    };

    void advance();
    Task<> open();
    Task<> greet();
    void send(Waiting next);
    void received(HostMessage message);
    void settle(Exchange exchange);
    void drop(Error error);
    void refuseAll(const Exchange& exchange);

    SocketLoop& loop_;
    HostRoad& road_;
    std::unique_ptr<HostConnection> connection_;
    std::uint64_t number_ = 0;
    bool isOpening_ = false;
    std::optional<Waiting> current_;
    std::deque<Waiting> waiting_;
    EventLoop::Timer deadline_;
    Tasks tasks_;
};

} // namespace korvo
