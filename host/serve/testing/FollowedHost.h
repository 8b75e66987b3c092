/*
 * Runs an event loop with a listening socket, clients and followers on a thread of its own, so
 * that tests can connect to it like real clients. When the store's durability reports a change, a
 * task posted to the loop tells the clients, and followers with news wake their connection through
 * `clients_`. Members refer to each other, so their order of declaration matters, and after
 * construction what the loop uses is to be touched through `onLoop`.
 */
#pragma once

#include "database/Database.h"
#include "database/Durability.h"
#include "database/Store.h"
#include "host/platform/Sockets.h"
#include "host/request/OwnerConfirmations.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/request/figures/StageTimes.h"
#include "host/serve/Clients.h"
#include "host/serve/Dispatcher.h"
#include "host/serve/FollowRoutes.h"
#include "host/session/Access.h"
#include "host/session/SessionProcesses.h"
#include "host/view/follow/Followers.h"

#include <future>
#include <thread>

namespace korvo::host::testing {

// The part of the daemon that clients follow, on a thread and a socket of its own, over a store that the caller fills.
// There are no agents: whoever changes the store on the loop, and says so, is one.
class FollowedHost {
public:
    FollowedHost(Store& store, const HostId& host, const std::string& socket, Clock& clock)
        : store_(store), host_(host), loop_(std::move(EventLoop::open(clock).value())),
          listener_(std::move(korvo_host_listen(socket).value())), dispatcher_(clock),
          pages_(store, clock, bytes_, times_),
          services_{.loop = *loop_,
                    .clock = clock,
                    .dispatcher = dispatcher_,
                    .durability = store.database().durability(),
                    .followers = &followers}
    {
        addFollowRoutes(dispatcher_, followers, pages_, store, host_);
        clients_.emplace(services_, Clients::Identify());
        clients_->acceptFrom(listener_.get(), Requester::Road::local).value();
        // The callback only posts, so that the clients are touched on the loop's thread alone.
        store.database()
            .durability()
            .start(Store::open(store.database(), Store::Access::readWrite).value(),
                   [this] { loop_->post([this] { clients_->storeMoved(); }); })
            .value();
        // Last of all, since from here on the loop uses everything set up above.
        thread_ = std::jthread([this] { loop_->run().value(); });
    }

    ~FollowedHost()
    {
        // Durability stops first, as its callback posts to the loop. The loop is stopped by a task
        // of its own and joined, and only then do the clients go, with nobody left to use them.
        store_.database().durability().stop();
        loop_->post([this] { loop_->stop(); });
        thread_.join();
        clients_.reset();
    }

    // Returns when it has run.
    template <class Function>
    void onLoop(Function function)
    {
        // References to these locals are good because the caller waits here until the function has
        // run. It must therefore not be called from the loop's own thread.
        std::promise<void> done;
        loop_->post([&] {
            function();
            done.set_value();
        });
        done.get_future().get();
    }

private:
    Store& store_;
    const HostId host_;
    std::unique_ptr<EventLoop> loop_;
    FileDescriptor listener_;
    Dispatcher dispatcher_;
    SessionProcesses processes_;
    OwnerConfirmations confirmations_;
    OwnerAppRule ownerApp_;
    Access access_{{store_, host_, processes_, confirmations_, ownerApp_}};
    ByteFigures bytes_;
    StageTimes times_;
    EventPages pages_;
    std::optional<Clients> clients_;

public:
    Followers followers{{.loop = *loop_,
                         .sources = {store_, host_, confirmations_, access_},
                         .pages = pages_,
                         .listSessions = [](Call&) -> Result<Answer> {
                             // A fixed, empty list: sessions aren't what this host is for.
                             return Answer(std::string_view(R"({"id":"a","ok":true,"sessions":[]})"));
                         },
                         .wake = [this](std::uint64_t connection) { clients_->newsCame(connection); }}};

private:
    const ClientServices services_;
    std::jthread thread_;
};

} // namespace korvo::host::testing
