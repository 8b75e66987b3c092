#pragma once

#include "core/SessionTarget.h"
#include "host/view/follow/Push.h"

#include <set>

namespace korvo {
class Store;
}

namespace korvo::host {

// One client that keeps up with all sessions of the host: first it is told how far each of them is, then which have
// moved on. Each answer is asked for, and comes when there's something to say.
class FleetFeed {
public:
    static constexpr std::int64_t gatheringTime = 250'000'000; // nanoseconds

    // `AlreadySubscribed` while the last request has no answer.
    Outcome ask(Correlation correlation, std::uint64_t generation);

    void sessionChanged(const SessionId& session, std::int64_t now, std::uint64_t generation);

    std::int64_t due() const;

    // Nothing when it turns out that there's nothing to say.
    Result<std::optional<Push>> next(Store& store, const HostId& host, Arena& arena);

    // The request was refused instead. What the answer would have told is lost, so all sessions are told of again.
    void refuse() { *this = FleetFeed(); }

    bool isAsked() const { return asked_.has_value(); }
    const Correlation& correlation() const { return *asked_; }

private:
    std::optional<Correlation> asked_;
    bool hasWalked_ = false;       // all sessions were told of once
    std::string reached_;          // the last one that was, until then
    std::set<SessionId> news_;     // have changed since they were told of
    std::int64_t gathered_ = 0;    // when `news_` are due
    std::uint64_t generation_ = 0; // of the latest commit that may show in an answer
};

} // namespace korvo::host
