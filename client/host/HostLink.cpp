#include "client/host/HostLink.h"

#include "base/Clock.h"
#include "client/host/HostReply.h"
#include "core/protocol/HelloReply.h"
#include "core/protocol/HostRequest.h"

namespace korvo {
namespace {

using namespace std::chrono_literals;
using protocol::MethodLane;

constexpr std::int64_t restartTime = seconds(10);

bool isAway(const Exchange& exchange)
{
    return !exchange.reply && exchange.reply.error() == Error::HostUnavailable;
}

bool isBroken(const Exchange& exchange)
{
    return isAway(exchange) || (!exchange.reply && (exchange.reply.error() == Error::Disconnected ||
                                                    exchange.reply.error() == Error::HostTimedOut));
}

} // namespace

HostLink::HostLink(SocketLoop& loop, std::unique_ptr<HostRoad> road)
    : loop_(loop), road_(std::move(road)), usual_(loop, *road_), files_(loop, *road_)
{
}

HostLane& HostLink::laneFor(const WrittenRequest& request)
{
    const MethodLane lane = request.waits ? MethodLane::Own : methodLane(request.method);
    if (lane == MethodLane::Files)
        return files_;
    if (lane == MethodLane::Usual || (lane == MethodLane::Urgent && !usual_.isBusy()))
        return usual_;
    std::erase_if(others_, [](const HostLane& one) { return !one.isBusy(); });
    return others_.emplace_back(loop_, *road_);
}

Task<Exchange> HostLink::exchange(WrittenRequest request)
{
    Exchange exchange = co_await laneFor(request).exchange(std::move(request));
    if (exchange.reply)
        lastReply_ = systemClock().monotonicNanoseconds();
    co_return exchange;
}

Task<HostId> HostLink::host()
{
    if (hostConnection_ != 0 && hostConnection_ == usual_.connection())
        co_return host_;
    const Exchange exchange = co_await this->exchange(co_await WrittenRequest::from({.op = protocol::Method::Hello}));
    const auto hello = co_await HostReply<protocol::HelloReply>::read(co_await Result<HostMessage>(exchange.reply));
    if (!hello)
        co_await Result<void>(errorNamed(hello.refusal().code).value_or(Error::HostUnavailable));
    host_ = co_await HostId::fromHex(hello->host);
    hostConnection_ = exchange.connection;
    co_return host_;
}

Task<HostMessage> HostLink::read(WrittenRequest request)
{
    Exchange exchange = co_await this->exchange(request);
    if (!isBroken(exchange) || !isRecoverableRead(request.method))
        co_return std::move(exchange.reply);

    // Once more; and a host that has only just gone may be starting anew.
    const std::int64_t begin = systemClock().monotonicNanoseconds();
    const bool wasThere = begin - lastReply_ < restartTime;
    if (!isAway(exchange))
        exchange = co_await this->exchange(request);
    while (wasThere && isBroken(exchange) && systemClock().monotonicNanoseconds() - begin < restartTime) {
        co_await pause(100ms);
        exchange = co_await this->exchange(request);
    }
    co_return std::move(exchange.reply);
}

} // namespace korvo
