/*
 * Gives a follower its own lane to a host and hands out what the host pushes, one message for each
 * call of `next`. Whichever comes first waits for the other: messages in `unread` or the asker in
 * `reader`, never both. This state is touched on the loop's thread alone, so `next` posts its
 * question there. When the lane breaks, the messages that came before are handed out first, then
 * the error, once.
 */
#include "client/host/Subscription.h"

#include "client/host/HostLink.h"

#include <deque>

namespace korvo {
namespace {

constexpr std::size_t mostUnread = 4'194'304; // bytes

} // namespace

// On the client's thread.
struct Subscription::Stream {
    explicit Stream(std::shared_ptr<HostLink> given) : link(std::move(given)), lane(link->loop(), link->road())
    {
        lane.pushed = [this](HostMessage message) { add(std::move(message)); };
        lane.closed = [this](Error error) { end(error); };
    }

    void add(HostMessage message)
    {
        if (const auto waiting = std::exchange(reader, nullptr))
            return (*waiting)(std::move(message));
        unreadSize += message.payload().size();
        unread.push_back(std::move(message));
        // The message that reaches the limit is still kept. With 4'194'300 bytes unread, one of 10
        // more holds the lane until reading brings the sum below 4'194'304 again.
        if (unreadSize >= mostUnread)
            lane.hold(true);
    }

    void take(std::unique_ptr<Answer<HostMessage>> answer)
    {
        if (unread.empty() && ended)
            return (*answer)(*std::exchange(ended, std::nullopt));
        if (unread.empty()) {
            reader = std::move(answer);
            return;
        }
        // Subtracted first, while the message still has its payload; the next line moves it away.
        unreadSize -= unread.front().payload().size();
        (*answer)(std::move(unread.front()));
        unread.pop_front();
        if (unreadSize < mostUnread)
            lane.hold(false);
    }

    void end(Error error)
    {
        // Emptied before the call, so that the one who is told can wait anew.
        if (const auto waiting = std::exchange(reader, nullptr))
            (*waiting)(error);
        else
            ended = error;
    }

    const std::shared_ptr<HostLink> link;
    HostLane lane;
    std::deque<HostMessage> unread;
    std::size_t unreadSize = 0;
    std::unique_ptr<Answer<HostMessage>> reader;
    std::optional<Error> ended; // and nobody has been told
};

Subscription::Subscription(SocketLoop& loop, std::shared_ptr<HostLink> link)
    : loop_(&loop), stream_(makeOn<Stream>(loop, std::move(link)))
{
}

Task<HostMessage> Subscription::exchange(std::shared_ptr<Stream> stream, WrittenRequest request)
{
    stream->ended.reset(); // of the connection before
    Exchange exchange = co_await stream->lane.exchange(std::move(request));
    co_return std::move(exchange.reply);
}

Task<HostMessage> Subscription::next()
{
    return answered<HostMessage>([loop = loop_, stream = stream_](Answer<HostMessage> answer) {
        loop->post([stream, answer = std::make_unique<Answer<HostMessage>>(std::move(answer))]() mutable {
            stream->take(std::move(answer));
        });
    });
}

} // namespace korvo
