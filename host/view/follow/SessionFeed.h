#pragma once

#include "host/view/follow/EventPages.h"
#include "host/view/follow/Push.h"

namespace korvo::host {

// One client that follows one session's events, page after page, from where it has them.
class SessionFeed {
public:
    SessionFeed(const core::SessionTarget& session, std::uint64_t cursor, Correlation correlation,
                std::uint64_t generation)
        : session_(session), cursor_(cursor), correlation_(correlation), generation_(generation)
    {
    }

    // Of any session, after this commit.
    void sessionChanged(const SessionId& session, std::int64_t now, std::uint64_t generation);

    std::int64_t due() const { return mayHaveMore_ ? atOnce : never; }

    // The next page, or the last word: the session has started anew, or the history that would follow is gone. Nothing
    // when the client has everything.
    Result<std::optional<Push>> next(const EventPages& pages, Arena& arena);
    bool hasEnded() const { return hasEnded_; }

    const Correlation& correlation() const { return correlation_; }

private:
    Push lastWord(std::string_view text);

    core::SessionTarget session_;
    std::uint64_t cursor_;
    Correlation correlation_;
    std::uint64_t generation_; // of the latest commit that told something of the session
    bool mayHaveMore_ = true;
    std::int64_t newsSince_ = 0; // of the next page, unless the client is still catching up
    bool hasEnded_ = false;
};

} // namespace korvo::host
