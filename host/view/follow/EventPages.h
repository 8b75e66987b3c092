#pragma once

#include "core/records/EventBatch.h"
#include "host/request/Call.h"

namespace korvo {
class Clock;
class Store;
}

// The stored events of a session, as clients read them page by page.
namespace korvo::host {

class StageTimes;
struct ByteFigures;

// What is kept of a session's events.
struct HistoryBounds {
    std::uint64_t newest = 0; // 0: there's none yet
    std::uint64_t pruned = 0; // the last one that is gone; 0: all are there

    bool arePruned(std::uint64_t after) const { return after < pruned; } // some of those after this one
};

// For a client that has the events up to `after`. `InvalidCursor` when it claims more than there are, `WrongTarget` when
// the session is gone or has started anew.
Result<HistoryBounds> readHistoryBounds(Store& store, const core::SessionTarget& session, std::uint64_t after);

struct EventPage {
    Bytes batch;              // in the arena; empty when nothing follows, or when what follows was pruned
    std::uint64_t cursor = 0; // up to where a client is that has taken it
    HistoryBounds history;

    bool hasMore() const { return cursor < history.newest; }
};

class EventPages {
public:
    EventPages(Store& store, Clock& clock, ByteFigures& bytes, StageTimes& times)
        : store_(store), clock_(clock), bytes_(bytes), times_(times)
    {
    }

    // The events after this one, as many as a page takes. Besides the errors above: `InvalidPadding`,
    // `InvalidEncoding` or `CorruptStorage` for a damaged event, or one that no page could ever carry.
    Result<EventPage> read(const core::SessionTarget& session, std::uint64_t after, Arena& arena) const;

private:
    Store& store_;
    Clock& clock_;
    ByteFigures& bytes_;
    StageTimes& times_;
};

// The refusal that tells a client from where on it can read. Without a request it is for someone who follows.
Result<std::string_view> writeHistoryPruned(Arena& arena, std::optional<std::string_view> request,
                                            const core::SessionTarget& session, std::uint64_t after,
                                            const HistoryBounds& history);

} // namespace korvo::host
