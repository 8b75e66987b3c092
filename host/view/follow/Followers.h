#pragma once

#include "base/EventLoop.h"
#include "host/view/AttentionList.h"
#include "host/view/follow/AttentionFeed.h"
#include "host/view/follow/EventPages.h"
#include "host/view/follow/FleetFeed.h"
#include "host/view/follow/SessionFeed.h"

#include <functional>
#include <unordered_map>

namespace korvo::host {

struct ConnectionFigures;

// The clients that follow what happens: one session's events, whatever wants the person, how far all sessions are.
//
// Nobody polls. Whoever has committed a change says so here, before the loop goes on; then only those are woken whom it
// concerns, and each takes its next page when the last one has gone. For the event loop's thread.
class Followers {
public:
    struct Services {
        EventLoop& loop;
        AttentionSources sources; // its store is the loop's own connection
        const EventPages& pages;
        std::function<Result<Answer>(Call&)> listSessions; // `session.list`

        // The client on this connection should ask for its next page.
        std::function<void(std::uint64_t connection)> wake;
    };

    explicit Followers(Services services);

    // Events of the session were stored, or another run of it has begun.
    void sessionChanged(const core::SessionTarget& session);

    // Something in the session began to want the person, or was settled, and perhaps also in those above it.
    void attentionChanged(const core::SessionTarget& session);

    // The owner is asked for their word, or has given it.
    void confirmationsChanged();

    // Something may have changed that the list of sessions shows. News of a session say so, too.
    void overviewChanged();

    // The requests by which clients begin and cease to follow.
    Result<Answer> subscribeToSession(Call& call);
    Result<Answer> unsubscribeFromSession(Call& call);
    Result<Answer> subscribeToAttention(Call& call);
    Result<Answer> unsubscribeFromAttention(Call& call);
    Result<Answer> acknowledgeAttention(Call& call);
    Result<Answer> awaitFleet(Call& call); // its answer is empty: the true one is pushed

    // What there is to send to a client now. A sign of life may go before anything else that waits.
    std::optional<Push> next(std::uint64_t connection, Arena& arena);
    std::optional<Push> signOfLife(std::uint64_t connection, Arena& arena);
    bool hasNewsFor(std::uint64_t connection) const;

    // Such a client isn't idle, however long it has nothing to say.
    bool isFollowing(std::uint64_t connection) const;

    void forget(std::uint64_t connection);

    void addTo(ConnectionFigures& figures) const;

private:
    struct Follower {
        std::optional<AttentionFeed> attention;
        std::optional<FleetFeed> fleet;
        std::optional<SessionFeed> session;

        std::array<std::int64_t, 4> dues() const;
        bool isDue(std::int64_t now) const;
        bool isFollowing() const { return attention || session || (fleet && fleet->isAsked()); }
    };

    std::uint64_t generation() const;
    bool isOverviewFollowed() const;
    void checkOverview();
    void wakeThoseWithNews();
    void planWakeUp(const Follower& follower);

    Result<AttentionFeed::Wish> attentionWish(Call& call) const;
    Result<Answer> listForBootstrap(Call& call) const;
    std::optional<Push> nextNotice(Follower& follower, Arena& arena) const;
    std::optional<Push> nextHeads(Follower& follower, Arena& arena) const;
    std::optional<Push> nextEvents(Follower& follower, Arena& arena) const;

    const Services services_;
    std::unordered_map<std::uint64_t, Follower> followers_;
    EventLoop::Timer wakeUp_; // one for all that is due at a point in time, whoever follows it
    std::int64_t wakesUpAt_ = never;
    EventLoop::Timer overviewCheck_;
    std::int64_t lastOverviewCheck_ = 0;
};

} // namespace korvo::host
