/*
 * Runs requests to a host one at a time, over a connection opened when a request first needs it.
 * `exchange` queues, `advance` starts the next one, and `settle` answers it and calls `advance`
 * again. `open` and `greet` send the greeting past the queue, which `isOpening_` holds back until
 * the host has accepted. Timeouts, closed connections and replies that nobody expects end in
 * `drop`, which answers the request under way with the error.
 */
#include "client/host/HostLane.h"

#include "client/host/HostReply.h"
#include "core/protocol/HelloReply.h"
#include "core/protocol/HostRequest.h"

#include <atomic>

namespace korvo {
namespace {

std::uint64_t newNumber()
{
    // Shared by the lanes, so that no two connections get the same number. The first is 1, as 0
    // stands for none.
    static std::atomic<std::uint64_t> last = 0;
    return ++last;
}

// Nothing is required here: whoever needs a capability looks for it in the host's greeting.
protocol::HostRequest greeting()
{
    return {.op = protocol::Method::Hello, .compatibility = protocol::Compatibility()};
}

} // namespace

HostLane::HostLane(SocketLoop& loop, HostRoad& road)
    : loop_(loop), road_(road), deadline_(loop.events().timer([this] { drop(Error::HostTimedOut); }))
{
}

Task<Exchange> HostLane::exchange(WrittenRequest request)
{
    return answered<Exchange>([this, request = std::move(request)](Answer<Exchange> answer) mutable {
        waiting_.push_back({std::move(request), std::move(answer)});
        advance();
    });
}

void HostLane::hold(bool holds)
{
    if (connection_)
        connection_->hold(holds);
}

void HostLane::advance()
{
    if (current_ || isOpening_ || waiting_.empty())
        return;
    if (!connection_) {
        isOpening_ = true;
        return tasks_.start(open());
    }
    Waiting next = std::move(waiting_.front());
    waiting_.pop_front();
    send(std::move(next));
}

Task<> HostLane::open()
{
    Result<std::unique_ptr<HostConnection>> connection = co_await outcome(road_.connect());
    if (connection) {
        connection_ = std::move(*connection);
        number_ = newNumber();
        connection_->listen({.received = [this](HostMessage message) { received(std::move(message)); },
                             .closed = [this](Error error) { drop(error); }});
        [[maybe_unused]] const Outcome greeted = co_await outcome(greet());
    } else {
        refuseAll({.reply = connection.error()});
    }
    // Only now: settling the greeting calls `advance` too, which would otherwise send a waiting
    // request before the greeting's reply was looked at.
    isOpening_ = false;
    advance();
}

Task<> HostLane::greet()
{
    WrittenRequest hello = co_await WrittenRequest::from(greeting());
    Exchange exchange = co_await answered<Exchange>([&](Answer<Exchange> answer) {
        send({std::move(hello), std::move(answer)});
    });
    // Whatever waited for this connection has not left, and is told why.
    exchange.left = exchange.wasRun = false;
    if (!exchange.reply)
        co_return refuseAll(exchange);
    const auto reply = HostReply<protocol::HelloReply>::read(*exchange.reply);
    if (reply && *reply)
        co_return;
    // A refusal stays in the exchange as the host's own reply, so that callers can read its code.
    connection_.reset();
    if (!reply)
        exchange.reply = reply.error();
    refuseAll(exchange);
}

void HostLane::send(Waiting next)
{
    const std::int64_t patience = next.request.patience;
    current_.emplace(std::move(next));
    // Set again once the last byte has left: with a patience of 20 ms, a request has 20 ms to
    // leave and then 20 ms for its reply.
    deadline_.at(loop_.events().now() + patience);
    connection_->send(std::move(current_->request.envelope), [this, patience, id = current_->request.id] {
        if (!current_ || current_->request.id.value != id.value)
            return; // it was answered before all of it had left
        current_->left = true;
        deadline_.at(loop_.events().now() + patience);
    });
}

void HostLane::received(HostMessage message)
{
    const bool isReply = message.kind() == HostMessage::reply;
    if (current_ && isReply && message.correlation().value == current_->request.id.value)
        return settle({.reply = std::move(message), .left = true, .connection = number_});
    if (pushed)
        return pushed(std::move(message));
    drop(Error::WrongResponse); // to nobody's request: what else comes can't be trusted
}

void HostLane::settle(Exchange exchange)
{
    deadline_.cancel();
    // Moved out before it is answered, as whoever gets the answer may ask for the next exchange.
    Waiting settled = std::move(*current_);
    current_.reset();
    settled.answer(std::move(exchange));
    advance();
}

void HostLane::drop(Error error)
{
    // Before settling, so that `advance` opens a new connection for the next request and doesn't
    // use this one.
    connection_.reset();
    if (current_)
        settle({.reply = error, .left = current_->left, .connection = number_});
    if (closed)
        closed(error);
}

void HostLane::refuseAll(const Exchange& exchange)
{
    for (Waiting& waiting : std::exchange(waiting_, {}))
        waiting.answer(Exchange(exchange));
}

} // namespace korvo
