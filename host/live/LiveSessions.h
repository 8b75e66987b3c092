#pragma once

#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"

#include <unordered_map>
#include <vector>

namespace korvo::host {

class OutputPump;

// The sessions whose agents run. Each is stepped when something of it is ready: its process, its output, room for its
// input, a commit that came to disk, a point in time. One that rests costs nothing.
//
//     LiveSession& session = sessions.add(std::move(prepared));   after the commit that wrote its rows
//     sessions.wake(session);                                     something is there for it to do
class LiveSessions {
public:
    static constexpr std::size_t most = 256;

    explicit LiveSessions(LiveServices& services);
    ~LiveSessions();
    LiveSessions(const LiveSessions&) = delete;
    LiveSessions& operator=(const LiveSessions&) = delete;

    // nullptr when this run doesn't live.
    LiveSession* find(const core::SessionTarget& target);

    // For another session: the number of a place that nobody has, also for what its agent says on standard error. None
    // while all are taken.
    std::optional<std::size_t> freePlace() const;
    void takeNoMore() { isClosed_ = true; } // no place is free from now on
    std::vector<LiveSession*> all();

    // The process may still be starting. From now on the session is followed to its end. It takes `errorPlace`, which
    // must be free.
    LiveSession& add(std::unique_ptr<LiveSession> session);

    // Steps it soon, in the loop's next pass.
    void wake(LiveSession& session);

    // The store has brought commits to disk, or was busy and isn't any more.
    void storeMoved();

    LiveServices& services() { return services_; }

private:
    struct Place;
    using Places = std::vector<Place*>;

    void serve();
    void step(Place& place);
    void joinTalk();
    void readOutput();
    void readOutput(std::span<Place* const> few);
    bool letClientsGoFirst();
    Outcome watch(Place& place);
    Outcome watchStart(Place& place);
    Outcome watchGuardian(Place& place);
    Outcome watchAgent(Place& place);
    void tryAgain(Place& place, Error error);
    void closeConnection(Place& place);
    void free(Place& place);
    void noteWork(Place& place, bool works);

    void countSessions(); // for the host's statistics

    void makeDue(Place& place);
    void hear(Place& place, bool hasMore = false);

    LiveServices& services_;
    std::unique_ptr<OutputPump> pump_;
    std::unique_ptr<CommandBatches> settlements_;
    std::vector<std::unique_ptr<Place>> places_; // by the number of their `errorPlace`
    std::unordered_map<core::IncarnationId, Place*> byRun_;

    int working_ = 0; // sessions whose agents have something to do
    EventLoop::Timer pass_;
    bool isClosed_ = false;
    Places due_;                                   // to be stepped
    Places beginning_;                             // to speak; they join the others together
    std::int64_t nextJoining_ = 0;                 // not before that
    Places talking_;                               // to be read, in the order in which they began to speak
    Places waitForStore_;                          // for a commit to come to disk
    std::optional<std::int64_t> clientsWaitSince_; // while agents wait for them
};

} // namespace korvo::host
