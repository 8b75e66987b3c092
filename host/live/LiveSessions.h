#pragma once

#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"

#include <vector>

namespace korvo::host {

// The sessions whose agents run. Each is stepped when something of it is ready: its process, its output, room for its
// input, a commit that came to disk, a point in time. One that rests costs nothing.
//
//     LiveSession& session = TRY(sessions.add(std::move(prepared)));   after the commit that wrote its rows
//     sessions.wake(session);                                          something is there for it to do
class LiveSessions {
public:
    static constexpr std::size_t most = 256;

    explicit LiveSessions(LiveServices& services);
    ~LiveSessions();
    LiveSessions(const LiveSessions&) = delete;
    LiveSessions& operator=(const LiveSessions&) = delete;

    // By run, or the latest run of a session; nullptr when it doesn't live.
    LiveSession* find(const core::SessionTarget& target);
    LiveSession* find(const SessionId& session);

    // For another session: the number of a place that nobody has, also for what its agent says on standard error. None
    // while all are taken.
    std::optional<std::size_t> freePlace() const;
    std::size_t count() const;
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

    LiveServices& services_;
    std::vector<std::unique_ptr<Place>> places_;
};

} // namespace korvo::host
