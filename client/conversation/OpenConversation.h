#pragma once

#include "client/conversation/ConversationSnapshot.h"
#include "client/conversation/SessionFollower.h"
#include "client/observe/Property.h"

namespace korvo {

// Where in a conversation somebody was.
struct ConversationPlace {
    std::string item;
    std::uint64_t sequence = 0;

    friend bool operator==(const ConversationPlace&, const ConversationPlace&) = default;
};

// A conversation that somebody has open, or had a moment ago. It lives on the window's thread; what feeds it, on the
// client's. `OpenConversations` makes them.
class OpenConversation {
public:
    OpenConversation(const core::SessionTarget& target, Loop& client, SavedConversations& saved);
    ~OpenConversation();
    OpenConversation(const OpenConversation&) = delete;

    const core::SessionTarget target;

    // None until there is something to show: what is saved, of a long one the end first, and then whatever comes.
    Property<ConversationSnapshotPointer, OpenConversation> snapshot;
    Property<bool, OpenConversation> isWhole;                      // all that is saved is in
    Property<std::optional<Error>, OpenConversation> failure;      // why it can't be read
    Property<bool, OpenConversation> isFollowed;                   // what its host tells is shown as it comes
    Property<std::optional<FollowEnd>, OpenConversation> followEnd; // why it no longer is

    // Goes on until `followEnd` says why not; then it may be called again.
    void follow(std::shared_ptr<HostClient> host);

    // Follows no longer, and ends when all that was received is saved.
    Task<> settle();

    void close(); // for good: nothing is shown any more, and nothing saved

    std::optional<ConversationPlace> lastPlace; // for whoever opens it next

private:
    struct Feed;

    Task<> readSaved();
    Task<> followHost(std::shared_ptr<HostClient> host);

    Loop& client_;
    const std::shared_ptr<OpenConversation*> self_ = std::make_shared<OpenConversation*>(this);
    std::shared_ptr<Feed> feed_; // none once it is closed
    std::shared_ptr<HostClient> host_; // is to be followed as soon as all that is saved is in
    Tasks tasks_;
    Tasks following_;
};

} // namespace korvo
