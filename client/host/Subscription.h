#pragma once

#include "client/host/HostReply.h"
#include "client/host/WrittenRequest.h"
#include "client/observe/SocketLoop.h"
#include "core/protocol/HostRequest.h"

namespace korvo {

class HostLink;

// Follows what happens at a host, over a connection of its own that closes when this goes:
//
//     Subscription events = host.follow();
//     const auto begun = co_await events.ask<protocol::SessionFollowed>({.op = Method::SessionSubscribe, …});
//     while (true)
//         take(co_await events.next());
//
// Any thread with a loop may use it. When the connection breaks, `next` ends with the error: ask again, from where you
// are.
class Subscription {
public:
    Subscription(SocketLoop& loop, std::shared_ptr<HostLink> link);

    // On this very connection: what begins to follow, acknowledges and ends. Asked for once.
    template <class Type>
    Task<HostReply<Type>> ask(const protocol::HostRequest& request)
    {
        return on(*loop_, [stream = stream_,
                           written = WrittenRequest::from(request)]() mutable -> Task<HostReply<Type>> {
            co_return co_await HostReply<Type>::read(co_await exchange(std::move(stream), co_await std::move(written)));
        });
    }

    // What the host sends next of its own accord, however long that takes. One waits at a time. A host that is faster
    // than who reads here has to wait.
    Task<HostMessage> next();

private:
    struct Stream;

    static Task<HostMessage> exchange(std::shared_ptr<Stream> stream, WrittenRequest request);

    SocketLoop* loop_;
    std::shared_ptr<Stream> stream_;
};

} // namespace korvo
