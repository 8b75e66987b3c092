#pragma once

#include "base/Arena.h"
#include "core/records/provider/ProviderRecord.h"
#include "host/session/SessionSlot.h"
#include "host/session/TurnCauses.h"

#include <vector>

namespace korvo {
class Store;
}

namespace korvo::host {

struct StoredRequest;

// The approvals and questions that an agent waits for, while a piece of its output is taken in. The turn's tracker has
// 16 slots for them; what finds none, or comes when nobody works any more, is refused on the host's part, so that the
// agent doesn't wait for ever.
class OpenRequests {
public:
    struct Session {
        const SessionSlot& slot;
        std::string_view project;
        std::string_view conversation;
    };
    OpenRequests(Store& store, const Session& session, TurnTracker& tracker, Arena& arena);

    // A question or an approval that is stored as pending. When it is refused, the record that says so comes back.
    Result<std::optional<ProviderRecord>> open(const ProviderRecord& request);

    // A record that settles a request or tells that it's gone; any other changes nothing.
    Outcome close(const ProviderRecord& reply);

    // The host has answered it.
    Outcome settle(std::string_view request);

    // Once the records are stored, the last as `sequence`: what is new and still open wants the person, and the agent
    // above is told.
    Outcome raiseAttention(std::int64_t sequence);

    // What came or went.
    std::span<const TrackedRequest> changed() const { return changed_; }
    bool hasRefused() const { return hasRefused_; }
    bool attentionChanged() const { return attentionChanged_; }

private:
    AttentionKey keyOf(const ProviderRecord& request) const;
    Result<bool> isAwaited(const ProviderRecord& request);
    Outcome settle(const StoredRequest& stored, std::string_view request, const AttentionKey& key);
    Result<AttentionRequest> describe(AttentionKind kind, std::string_view id, std::string_view parent);
    Result<ProviderRecord> refuse(const ProviderRecord& request);
    Outcome keepReview(const ProviderRecord& approval);
    Outcome withdraw(const ProviderRecord& closing, const AttentionKey& key);
    Result<bool> settleFollowup(const ProviderRecord& reply, const AttentionKey& key);

    Store& store_;
    const Session session_;
    TurnTracker& tracker_;
    Arena& arena_;
    const std::string id_;
    const std::string incarnation_;

    std::vector<TrackedRequest> changed_;
    bool hasRefused_ = false;
    bool attentionChanged_ = false;
};

} // namespace korvo::host
