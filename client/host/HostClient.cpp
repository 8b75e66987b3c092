/*
 * Hands what callers on other threads ask for to the link, which works on the client's loop.
 */
#include "client/host/HostClient.h"

#include "client/host/HostLink.h"
#include "client/host/LocalConnection.h"
#include "client/host/Subscription.h"

namespace korvo {

HostClient::HostClient(SocketLoop& loop, std::unique_ptr<HostRoad> road)
    : loop_(loop), link_(makeOn<HostLink>(loop, loop, std::move(road)))
{
}

HostClient::HostClient(SocketLoop& loop, std::string socketPath)
    : HostClient(loop, std::make_unique<LocalRoad>(loop, std::move(socketPath)))
{
}

void HostClient::confirmOwnerActions(std::function<void(std::shared_ptr<OwnerQuestion>)> ask)
{
    // Posted, so that askOwner is set on the link's own thread; the shared link stays alive until
    // then.
    loop_.post([link = link_, ask = std::move(ask)]() mutable { link->askOwner = std::move(ask); });
}

Subscription HostClient::follow()
{
    return Subscription(loop_, link_);
}

Task<HostMessage> HostClient::read(std::shared_ptr<HostLink> link, WrittenRequest request)
{
    // The link came by value, so this task keeps it alive until the reply is there.
    co_return co_await link->read(std::move(request));
}

} // namespace korvo
