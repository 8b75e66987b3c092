#pragma once

#include "core/SessionTarget.h"
#include "host/request/Requester.h"
#include "host/view/follow/KeepAlive.h"

#include <vector>

namespace korvo {
class Store;
}

namespace korvo::protocol {
struct ClearedList;
}

namespace korvo::host {

struct AttentionSources;

// One client that hears of whatever wants the person. Each page holds all of it that the client hasn't acknowledged, so
// that nothing is lost with a page, and what is missing has been settled.
class AttentionFeed {
public:
    static constexpr std::size_t mostAttentions = 256;            // beyond it the oldest and the newest half
    static constexpr std::int64_t overviewInterval = 250'000'000; // nanoseconds, between pages for its sake alone

    struct Wish {
        Correlation correlation;
        Requester by;
        std::optional<core::SessionTarget> scope; // of one session alone
        bool wantsOverview = false;               // a page also when the list of sessions has changed
        std::uint64_t cleared = 0;                // the latest clearing that it knows
        KeepAlive keepAlive;
    };

    AttentionFeed(Wish wish, std::uint64_t generation) : wish_(std::move(wish)), generation_(generation) {}

    void acknowledge(std::uint64_t attention) { acknowledged_ = attention; }

    // Whether a change in this session may show in a page.
    bool covers(const SessionId& session, Store& store) const;

    void attentionChanged(std::uint64_t generation);
    void confirmationsChanged();
    void overviewMoved(std::int64_t revision, std::uint64_t generation);

    bool followsOverview() const { return wish_.wantsOverview; }
    std::int64_t due() const;

    Result<Push> next(const AttentionSources& sources, std::int64_t now, Arena& arena);

    KeepAlive& keepAlive() { return wish_.keepAlive; }
    const KeepAlive& keepAlive() const { return wish_.keepAlive; }
    const Correlation& correlation() const { return wish_.correlation; }

private:
    Result<std::vector<std::int64_t>> findOpen(Store& store) const;
    Result<bool> concerns(Store& store, std::string_view session, std::string_view run) const;
    Result<std::string_view> write(const AttentionSources& sources, std::int64_t now,
                                   const std::vector<std::int64_t>& attentions, const ClearedList& cleared,
                                   Arena& arena) const;

    Wish wish_;
    std::uint64_t acknowledged_ = 0;
    std::uint64_t generation_; // of the latest commit that may show in a page
    bool hasNews_ = true;
    std::int64_t overview_ = 0; // its revision at the last page
    bool overviewMoved_ = false;
    std::int64_t lastPage_ = 0;
};

} // namespace korvo::host
