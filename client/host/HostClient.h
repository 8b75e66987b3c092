#pragma once

#include "client/host/HostReply.h"
#include "client/host/WrittenRequest.h"
#include "client/observe/SocketLoop.h"
#include "core/protocol/HostRequest.h"

// What the app says to one host. Any thread with a loop may use it; the connections live on the client's thread and are
// opened when they are needed.
namespace korvo {

class HostLink;
class OwnerQuestion;
class Subscription;
struct Exchange;

class HostClient {
public:
    HostClient(SocketLoop& loop, std::unique_ptr<HostRoad> road);
    HostClient(SocketLoop& loop, std::string socketPath); // the host on this computer
    HostClient(const HostClient&) = delete;               // what is under way when it goes runs to its end

    // Reads something, and once more if the connection broke:
    //
    //     const auto sessions = co_await host.ask<protocol::SessionOverview<>>({.op = Method::SessionList, …});
    //
    // A refusal is in the reply. The task ends with `HostUnavailable`, `HostOfAnotherUser`, `HostTimedOut`,
    // `Disconnected`, `InvalidEnvelope` or `WrongResponse` when there is none; `wordsOf` has the words for each.
    template <class Type>
    Task<HostReply<Type>> ask(const protocol::HostRequest& request)
    {
        return on(loop_, [link = link_, written = WrittenRequest::from(request)]() mutable -> Task<HostReply<Type>> {
            co_return co_await HostReply<Type>::read(co_await read(std::move(link), co_await std::move(written)));
        });
    }

    // Follows what happens: the first reply, and behind it what the host sends of its own accord. Each has a connection
    // of its own.
    Subscription follow();

    // Called on the client's thread when a host wants its owner's word: show the phrase, and let go of the question
    // when the request has ended. Without this, such requests are refused with `OwnerProofRequired`.
    void confirmOwnerActions(std::function<void(std::shared_ptr<OwnerQuestion>)> ask);

    // For HostCommands.
    SocketLoop& loop() { return loop_; }
    const std::shared_ptr<HostLink>& link() { return link_; }

private:
    static Task<HostMessage> read(std::shared_ptr<HostLink> link, WrittenRequest request);

    SocketLoop& loop_;
    std::shared_ptr<HostLink> link_;
};

} // namespace korvo
