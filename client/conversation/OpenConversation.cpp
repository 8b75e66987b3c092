/*
 * Links a conversation on the window's thread with a `Feed` on the client's, where events are
 * read, followed and saved. Saved data is read first; a host given before that is done waits in
 * `host_`. Work sent to the client holds its own reference to the feed, so the feed outlasts this
 * object as long as it is needed. Snapshots come back through `self_`, which is emptied when the
 * conversation closes or goes.
 */
#include "client/conversation/OpenConversation.h"

#include "client/conversation/Conversation.h"
#include "client/host/HostClient.h"
#include "client/log/Log.h"

namespace korvo {

// The part on the client's thread. It goes there too, once nobody needs it any more.
struct OpenConversation::Feed {
    Feed(const core::SessionTarget& target, SavedConversations& given, Loop& window, Conversation::Show show)
        : saved(given), conversation(target, given, window, std::move(show))
    {
    }

    Task<FollowEnd> follow(std::shared_ptr<HostClient> host)
    {
        return answered<FollowEnd>([this, host = std::move(host)](Answer<FollowEnd> answer) mutable {
            // The task before this one works with the old follower, which `emplace` destroys, so
            // it has to stop first.
            following.stop();
            follower.emplace(conversation.target(), *host, saved, &conversation);
            following.start(followWith(std::move(host), std::move(answer)));
        });
    }

    Task<> followWith(std::shared_ptr<HostClient> /*stays as long as this*/, Answer<FollowEnd> answer)
    {
        answer(co_await outcome(follower->follow()));
    }

    // Saves what there is, to go on from there another time.
    Task<> settle()
    {
        following.stop();
        // If the follower can't finish, no checkpoint is saved: one that is ahead of the saved
        // events would be refused when it is restored.
        if (follower && !co_await outcome(follower->finish()))
            co_return;
        co_await conversation.saveCheckpoint();
    }

    // The order matters when the feed goes: the tasks end first, then the follower they use, and
    // then the conversation it was given a pointer to.
    SavedConversations& saved;
    Conversation conversation;
    std::optional<SessionFollower> follower;
    Tasks following;
};

// The deleter posts the feed to the client's loop instead of deleting it here, so that loop must
// still be there when the last reference goes.
OpenConversation::OpenConversation(const core::SessionTarget& given, Loop& client, SavedConversations& saved)
    : target(given), client_(client),
      feed_(new Feed(given, saved, Loop::current(),
                     [self = self_](ConversationSnapshotPointer shown) {
                         // A snapshot may still be on its way when the conversation is closed or
                         // gone. It is then dropped.
                         if (*self != nullptr)
                             (*self)->snapshot = std::move(shown);
                     }),
            [&client](Feed* feed) { client.post([gone = std::unique_ptr<Feed>(feed)] {}); })
{
    tasks_.start(readSaved());
}

OpenConversation::~OpenConversation()
{
    *self_ = nullptr;
}

Task<> OpenConversation::readSaved()
{
    const Outcome read = co_await outcome(on(client_, [feed = feed_] { return feed->conversation.open(); }));
    // After a failure `isWhole` stays false, so a host given to `follow` is kept but not followed.
    if (!read) {
        logs::storage.failure("Read saved conversation", read.error());
        failure = read.error();
        co_return;
    }
    isWhole = true;
    if (host_)
        following_.start(followHost(std::exchange(host_, nullptr)));
}

// Before the saved part is in, the last host given counts. Later a call does nothing while one is
// followed, or after `close`.
void OpenConversation::follow(std::shared_ptr<HostClient> host)
{
    if (!isWhole())
        host_ = std::move(host);
    else if (feed_ && !isFollowed())
        following_.start(followHost(std::move(host)));
}

Task<> OpenConversation::followHost(std::shared_ptr<HostClient> host)
{
    isFollowed = true;
    followEnd = std::nullopt;
    const Result<FollowEnd> end =
        co_await outcome(on(client_, [feed = feed_, host = std::move(host)] { return feed->follow(host); }));
    // Before `followEnd`, so that whoever reacts to that can call `follow` again: it does nothing
    // while `isFollowed` is set.
    isFollowed = false;
    if (end)
        followEnd = *end;
}

Task<> OpenConversation::settle()
{
    host_ = nullptr;
    following_.stop();
    // The stopped task doesn't get to reset this itself.
    isFollowed = false;
    if (feed_)
        co_await on(client_, [feed = feed_] { return feed->settle(); });
}

void OpenConversation::close()
{
    *self_ = nullptr;
    host_ = nullptr;
    following_.stop();
    tasks_.stop();
    if (feed_) // what follows the host there would go on, and save
        client_.post([feed = std::exchange(feed_, nullptr)] { feed->following.stop(); });
    isFollowed = false;
    snapshot = nullptr;
    lastPlace = std::nullopt;
}

} // namespace korvo
