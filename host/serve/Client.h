#pragma once

#include "base/EventLoop.h"
#include "host/request/Answers.h"
#include "host/request/Requester.h"
#include "host/request/ServedRequest.h"
#include "host/serve/Wire.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace korvo {
class Durability;
struct LatencyHistogram;
}

namespace korvo::protocol {
struct HostRequest;
}

namespace korvo::host {

class Dispatcher;
class Followers;
struct ConnectionFigures;

// What a client's requests need; all of it outlives the client.
struct ClientServices {
    EventLoop& loop;
    Clock& clock;
    const Dispatcher& dispatcher;
    Durability& durability;

    // For a host that can't serve: the one reply to every request, whatever it says.
    std::function<Result<std::string_view>(std::string_view payload, Arena& arena)> refuseAll = {};

    // None for a host that has nothing to follow.
    Followers* followers = nullptr;
    LatencyHistogram* deliveries = nullptr; // how long it takes from a session's event to those who follow it
};

// One connection and the request that is under way on it. Requests are served one after the other, each whole. While
// there's none, the client is sent what it follows, a page at a time and only as fast as it reads: between two pages its
// next request has its turn.
//
// A reply can tell of changes that aren't on disk yet. It waits until they are, so that nothing that a client was told can
// be undone by a power cut; after three seconds the client is told `PublicationPending` instead.
class Client {
public:
    enum class Admission : std::uint8_t {
        full,
        beyondCapacity, // one small request, which is answered but not run
    };

    // `ended` is called once, when the connection is over; it must not destroy the client at once.
    static Result<std::unique_ptr<Client>> open(const ClientServices& services, std::unique_ptr<Wire> wire,
                                                const Requester& requester, Admission admission,
                                                std::function<void()> ended);
    ~Client();
    Client(const Client&) = delete;
    Client& operator=(const Client&) = delete;

    // The answer to a request that a handler promised to answer later. Anything else is passed over.
    void answerLater(const Correlation& correlation, std::string_view reply, bool tellsOfStore,
                     std::optional<Error> error = {});

    // More changes are on disk, or never will be.
    void storeMoved();

    // Something has changed that a request may have been told to wait for: it is served again.
    void lookAgain();

    // There may be something to send of what it follows.
    void newsCame();

    const Requester& requester() const { return requester_; }
    bool hasPlace() const { return admission_ == Admission::full; }
    bool hasUnserved() const; // another request of its own, which nothing but the loop keeps waiting
    bool isAwaiting(std::string_view command) const { return promised_ && promised_->command == command; }

    void addTo(ConnectionFigures& figures) const;

private:
    // What is on its way to the client.
    struct Outgoing {
        ByteVector envelope;
        Correlation correlation;
        std::string request;                         // the id that it answers
        std::optional<std::uint64_t> awaitedChanges; // none: it may leave
        std::int64_t newsSince = 0;                  // see Push::since
    };

    // A handler has given its word.
    struct Promise {
        ReplyAddress address;
        Method method;
        std::string command;  // its id, or empty
        std::int64_t arrived; // monotonic nanoseconds
    };

    Client(const ClientServices& services, std::unique_ptr<Wire> wire, const Requester& requester, Admission admission,
           std::function<void()> ended);
    void step();
    void takeSignOfLife();
    void send();
    void sendSignOfLife();
    void sendPage();
    void receive();
    void serve();
    void run(const HostRequest& request, const Correlation& correlation, Arena& arena);
    void goOnWithoutReply();
    void promise(const Call& call);
    void reply(const Correlation& correlation, std::string_view request, std::string_view text, bool tellsOfStore);
    void restFor(std::int64_t longest);
    bool hasNews() const;
    void wait(std::int64_t since, std::int64_t until, std::uint64_t seenChanges);
    void deadlinePassed();
    void tellOfPromise(ServedRequest::Step step, std::optional<Error> error = {}) const;
    void waitForMore();
    void end();

    const ClientServices& services_;
    std::unique_ptr<Wire> wire_;
    Requester requester_;
    const Admission admission_;
    std::function<void()> ended_;

    EventLoop::Watch watch_;
    EventLoop::Timer again_;    // goes on with what is there already
    EventLoop::Timer deadline_; // of the present state: idle, held or leaving
    Method method_ = Method::Hello; // of the latest request that could be read
    std::optional<Outgoing> outgoing_;
    ByteVector signOfLife_; // on its way, past an envelope that is held up
    EventLoop::Timer stalled_; // set while the client takes no sign of life
    std::optional<Promise> promised_; // until it is kept nothing is read
    std::optional<std::int64_t> waitingSince_; // the request stays in the wire, to be served again
    bool answered_ = false;                // for a client beyond capacity
};

} // namespace korvo::host
