/*
 * Ties the methods for history, sync, attention and fleet to the code that answers them. Those
 * that work on the store directly call plain functions, while subscriptions go to the shared
 * followers, who are also told to look at the overview again when a command has come a step
 * further.
 */
#include "host/serve/FollowRoutes.h"

#include "host/serve/Dispatcher.h"
#include "host/view/follow/Followers.h"
#include "host/view/follow/HistoryRequests.h"

namespace korvo::host {

void addFollowRoutes(Dispatcher& on, Followers& followers, const EventPages& pages, Store& store, const HostId& host)
{
    on.serve(Method::SessionEvents, [&](Call& call) { return replySessionEvents(call, store, host); });
    on.serve(Method::SessionSync, [&](Call& call) { return replySessionSync(call, store, host, pages); });
    on.serve(Method::AttentionCleared, [&](Call& call) { return replyClearedAttention(call, store, host); });

    // What clients tell sessions shows in lists before their agents say anything.
    on.observe({.begins = [](const Call&) {}, .came = [&](const ServedRequest& request) {
                    // Refused and deferred commands count too, as neither the error nor the step
                    // is looked at.
                    if (isCommand(request.method))
                        followers.overviewChanged();
                }});

    const auto follow = [&](Method method, Result<Answer> (Followers::*request)(Call&)) {
        // The member pointer is copied, since the parameters of `follow` are gone by the time the
        // handler runs.
        on.serve(method, [&followers, request](Call& call) { return (followers.*request)(call); });
    };
    follow(Method::SessionSubscribe, &Followers::subscribeToSession);
    follow(Method::SessionUnsubscribe, &Followers::unsubscribeFromSession);
    follow(Method::AttentionSubscribe, &Followers::subscribeToAttention);
    follow(Method::AttentionUnsubscribe, &Followers::unsubscribeFromAttention);
    follow(Method::AttentionAck, &Followers::acknowledgeAttention);
    follow(Method::FleetNext, &Followers::awaitFleet);
}

} // namespace korvo::host
