#pragma once

#include "client/host/HostLane.h"
#include "client/host/OwnerQuestion.h"

#include <list>

namespace korvo {

// Shared by all threads, it ends on that of its loop.
template <class Type, class... Values>
std::shared_ptr<Type> makeOn(SocketLoop& loop, Values&&... values)
{
    return {new Type(std::forward<Values>(values)...),
            [&loop](Type* last) { loop.post([last = std::unique_ptr<Type>(last)] {}); }};
}

// All connections to one host, each with requests that may wait for one another. On the client's thread.
class HostLink {
public:
    HostLink(SocketLoop& loop, std::unique_ptr<HostRoad> road);

    // Where the host wants the owner's word, they are asked for it, and the request is sent once more.
    Task<Exchange> exchange(WrittenRequest request);

    std::function<void(std::shared_ptr<OwnerQuestion>)> askOwner; // none: what needs their word is refused

    // Once more if the connection broke, or waits a moment for a host that has only just gone: it may be starting anew.
    Task<HostMessage> read(WrittenRequest request);

    Task<HostId> host(); // as it says itself, on the connection that stands now

    SocketLoop& loop() { return loop_; }
    HostRoad& road() { return *road_; }

private:
    Task<Exchange> sendOnce(WrittenRequest request);
    Task<Exchange> sendConfirmed(WrittenRequest request, std::string confirmation);
    Task<Exchange> awaitOwner(std::string confirmation);
    void withdraw(std::string confirmation);
    HostLane& laneFor(const WrittenRequest& request);

    SocketLoop& loop_;
    const std::unique_ptr<HostRoad> road_;
    HostLane usual_;
    HostLane files_;
    std::list<HostLane> others_; // for one request each that may take long, or that can't wait
    Tasks tasks_;
    std::int64_t lastReply_ = 0; // monotonic nanoseconds
    HostId host_;
    std::uint64_t hostConnection_ = 0; // on which it was asked
};

} // namespace korvo
