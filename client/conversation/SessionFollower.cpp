/*
 * Asks the host for everything behind the saved cursor, shows each page that arrives and hands it
 * to the saver. followPages runs two loops: the inner one takes pages while the subscription
 * stands, and the outer one subscribes again after the host has pruned history that wasn't saved
 * yet. Errors leave it as a failed task, which `follow` turns into a FollowEnd once the saver has
 * finished. The conversation is optional.
 */
#include "client/conversation/SessionFollower.h"

#include "client/conversation/Conversation.h"
#include "client/host/HostClient.h"
#include "client/host/Subscription.h"
#include "client/store/SavedConversations.h"
#include "client/store/StorageText.h"
#include "core/protocol/SessionPages.h"

namespace korvo {
namespace {

using core::SessionEvent;
using Reply = HostReply<protocol::SessionFollowed>;

// Asks to be told of everything behind this event. The request's texts are written out before anybody waits.
Task<Reply> subscribe(Subscription& events, const core::SessionTarget& target, std::uint64_t after)
{
    const std::string host = target.host.text(), session = target.session.text(),
                      incarnation = target.incarnation.text();
    return events.ask<protocol::SessionFollowed>(
        {.op = protocol::Method::SessionSubscribe,
         .target = protocol::SessionReference{.host = host, .session = session, .incarnation = incarnation},
         .after = after});
}

bool isOf(const protocol::CurrentSession& session, const core::SessionTarget& target)
{
    return session.host == target.host.text() && session.session == target.session.text() &&
           session.incarnation == target.incarnation.text();
}

} // namespace

std::string FollowEnd::words() const
{
    switch (reason) {
    case Reason::Reached:
    case Reason::BeganAnew: return {};
    case Reason::Refused: return refusal.words();
    case Reason::Failed: return wordsOf(error);
    case Reason::NotSaved: return storageText(error);
    }
    return {};
}

SessionFollower::SessionFollower(const core::SessionTarget& target, HostClient& host, SavedConversations& saved,
                                 Conversation* conversation)
    : target_(target), host_(host), saved_(saved), conversation_(conversation),
      saver_(target, saved, [conversation](Result<std::uint64_t> through) {
          if (through && conversation != nullptr)
              conversation->wasSaved(*through);
      })
{
}

Task<FollowEnd> SessionFollower::follow(std::uint64_t through)
{
    const Result<FollowEnd> end = co_await outcome(followPages(through));
    // If the last save fails, its error replaces the reason why following ended.
    if (const Outcome kept = co_await outcome(saver_.finish()); !kept)
        co_return FollowEnd{.reason = FollowEnd::Reason::NotSaved, .error = kept.error()};
    // The argument is worked out even when `end` has a value, and then there is no error to ask
    // for.
    co_return end.value_or(FollowEnd{.reason = FollowEnd::Reason::Failed, .error = end ? Error() : end.error()});
}

Task<FollowEnd> SessionFollower::followPages(std::uint64_t through)
{
    Subscription events = host_.follow();
    while (true) {
        std::uint64_t cursor = co_await saved_.cursor(target_);
        Reply reply = co_await subscribe(events, target_, cursor);
        if (reply && (reply->cursor != cursor || !isOf(reply->target, target_)))
            co_await Outcome(Error::WrongResponse);

        // What is on disk has to be in the conversation before the pages that go on from it
        // arrive.
        if (conversation_ != nullptr)
            co_await conversation_->catchUp(cursor);
        while (reply) {
            // Looked at before waiting, since the host may have nothing more to send. The last
            // pages may not be on disk yet; `follow` waits for that.
            if (cursor >= through)
                co_return FollowEnd{.reason = FollowEnd::Reason::Reached};
            HostMessage message = co_await events.next();
            if (message.kind() != HostMessage::events) { // its last word on this, which is a refusal
                reply = co_await Reply::read(std::move(message));
                if (reply)
                    co_await Outcome(Error::WrongResponse);
                break;
            }
            const Bytes page = asBytes(message.payload());
            // Checked first, so a wrong page never reaches the saver. `add` then waits while the
            // list is full, and no further message is taken meanwhile.
            cursor = co_await show(page, cursor);
            co_await saver_.add({page.begin(), page.end()});
        }

        if (reply.refusal().code == errorName(Error::WrongTarget))
            co_return FollowEnd{.reason = FollowEnd::Reason::BeganAnew};
        const auto pruned = reply.detail<protocol::PrunedHistory>();
        if (reply.refusal().code != errorName(Error::HistoryPruned) || !pruned || !isOf(pruned->target, target_))
            co_return FollowEnd{.reason = FollowEnd::Reason::Refused, .refusal = reply.refusal()};
        if (pruned->resetAfter <= cursor) // or the two would never come to an end
            co_await Outcome(Error::WrongResponse);
        // What came before the gap goes to disk before the cursor jumps. With the cursor at 10 and
        // resetAfter 50, the next round asks for what is behind 50, and 11 to 50 stay missing.
        co_await saver_.finish();
        co_await saved_.skipTo(target_, pruned->resetAfter);
    }
}

// Every page is looked at once: whose it is, and that it goes on from the one before.
Result<std::uint64_t> SessionFollower::show(Bytes page, std::uint64_t after)
{
    std::array<SessionEvent, core::maximumBatchEvents> room;
    const auto events = core::readEventBatch(page, room);
    if (!events)
        return Error::WrongResponse;
    // With `after` at 4, the events must be 5, 6, 7, and 7 is returned. The conversation gets
    // nothing of a page until all of it has passed.
    for (const SessionEvent& event : *events)
        if (event.target != target_ || event.sequence != ++after)
            return Error::WrongResponse;
    if (conversation_ != nullptr)
        conversation_->take(*events);
    return after;
}

} // namespace korvo
