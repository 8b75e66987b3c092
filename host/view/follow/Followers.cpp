/*
 * Passes on what has changed to the connections that follow it, and gives each connection its next
 * push. A connection has up to three feeds: attention, fleet and session. The methods that report
 * a change tell the feeds, at once or through a delayed check; wakeThoseWithNews() then wakes the
 * connections that are due and sets one shared timer for what is due later. next() and
 * signOfLife() take from the feeds and plan that timer again. A feed that fails is answered with a
 * refusal: attention and session feeds end with it, while a fleet feed starts over.
 */
#include "host/view/follow/Followers.h"

#include "core/protocol/AttentionPages.h"
#include "core/protocol/HostRequest.h"
#include "database/Database.h"
#include "database/Durability.h"
#include "database/Store.h"
#include "host/request/Reply.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/session/Access.h"
#include "host/session/SessionTargets.h"
#include "host/view/OverviewRevision.h"
#include "host/view/SessionTexts.h"
#include "host/view/follow/ClearedLog.h"

namespace korvo::host {
namespace {

constexpr std::uint32_t quickestSigns = 1'000; // milliseconds
constexpr std::uint32_t slowestSigns = 60'000;

// The result is 0 when no signs of life were asked for. A request can't ask for 0 itself: that and
// 999 are refused like 60,001, while 1,000 and 60,000 are allowed.
Result<std::int64_t> keepAliveInterval(const HostRequest& request)
{
    const auto wanted = request.aliveEveryMilliseconds;
    if (wanted && (*wanted < quickestSigns || *wanted > slowestSigns))
        return Error::InvalidRequest;
    return milliseconds(wanted.value_or(0));
}

// What was followed has ended, for this reason. Everything else on the connection goes on.
std::optional<Push> refusal(const Correlation& correlation, Error error, Arena& arena)
{
    const auto text = writeErrorReply(arena, std::nullopt, error);
    if (!text)
        return std::nullopt;
    return Push{.kind = Push::Kind::answer, .correlation = correlation, .payload = *text};
}

} // namespace

// A feed that isn't there counts as never due, so the minimum holds for any mix of feeds. The
// keep-alive has an entry of its own because signOfLife() serves it, apart from next().
std::array<std::int64_t, 4> Followers::Follower::dues() const
{
    return {attention ? attention->keepAlive().due() : never, attention ? attention->due() : never,
            fleet ? fleet->due() : never, session ? session->due() : never};
}

bool Followers::Follower::isDue(std::int64_t now) const
{
    return std::ranges::min(dues()) <= now;
}

Followers::Followers(Services services) : services_(std::move(services))
{
    wakeUp_ = services_.loop.timer([this] {
        // This comes first: planWakeUp() only replaces the time by an earlier one, so nothing
        // later could be planned while the old time stands.
        wakesUpAt_ = never;
        wakeThoseWithNews();
    });
    overviewCheck_ = services_.loop.timer([this] { checkOverview(); });
}

// Of the latest commit: whatever a change tells of is on disk once that one is.
std::uint64_t Followers::generation() const
{
    return services_.sources.store.database().durability().current();
}

void Followers::sessionChanged(const core::SessionTarget& session)
{
    const std::int64_t now = services_.loop.now();
    for (auto& [connection, follower] : followers_) {
        if (follower.session)
            follower.session->sessionChanged(session.session, now, generation());
        if (follower.fleet)
            follower.fleet->sessionChanged(session.session, now, generation());
    }
    overviewChanged();
    wakeThoseWithNews();
}

void Followers::attentionChanged(const core::SessionTarget& session)
{
    for (auto& [connection, follower] : followers_)
        if (follower.attention && follower.attention->covers(session.session, services_.sources.store))
            follower.attention->attentionChanged(generation());
    overviewChanged();
    wakeThoseWithNews();
}

void Followers::confirmationsChanged()
{
    for (auto& [connection, follower] : followers_)
        if (follower.attention)
            follower.attention->confirmationsChanged();
    wakeThoseWithNews();
}

bool Followers::isOverviewFollowed() const
{
    return std::ranges::any_of(followers_, [](const auto& entry) {
        return entry.second.attention && entry.second.attention->followsOverview();
    });
}

void Followers::overviewChanged()
{
    // One check answers for all changes made before it runs, since it reads the store only then.
    // After a quiet spell it's due now, otherwise one interval after the last check, so a burst of
    // changes costs one query per interval.
    if (!overviewCheck_.isSet() && isOverviewFollowed())
        overviewCheck_.at(std::max(services_.loop.now(), lastOverviewCheck_ + AttentionFeed::overviewInterval));
}

// Most of what happens doesn't show in the list of sessions. The store counts what does, and is asked once for everyone.
void Followers::checkOverview()
{
    lastOverviewCheck_ = services_.loop.now();
    const auto revision = readOverviewRevision(services_.sources.store);
    for (auto& [connection, follower] : followers_)
        if (follower.attention && revision)
            follower.attention->overviewMoved(*revision, generation());
    wakeThoseWithNews();
}

void Followers::wakeThoseWithNews()
{
    for (const auto& [connection, follower] : followers_) {
        // The call to wake() happens while the map is being walked, so it must neither forget this
        // connection nor add another on the spot.
        if (follower.isDue(services_.loop.now()))
            services_.wake(connection);
        planWakeUp(follower);
    }
}

// The timer is only brought forward. With now at 100, dues of 500 and 300 set it to 300, and
// another follower's 400 leaves it there; when it fires, all followers are planned again and 400
// gets its turn. What is already due is left to isDue().
void Followers::planWakeUp(const Follower& follower)
{
    for (const std::int64_t due : follower.dues())
        if (due > services_.loop.now() && due < wakesUpAt_) {
            wakesUpAt_ = due;
            wakeUp_.at(due);
        }
}

Result<Answer> Followers::subscribeToSession(Call& call)
{
    const core::SessionTarget session = TRY(checkSessionTarget(call, services_.sources.store, services_.sources.host));
    const std::uint64_t after = call.request.after;
    // Whoever can't be served learns it now.
    const EventPage page = TRY(services_.pages.read(session, after, call.arena));
    // This is an answer and not a bare error because it carries the cursor to start over from:
    // with events up to 10 pruned, a client at 9 is sent to 10.
    if (page.history.arePruned(after))
        return Answer(TRY(writeHistoryPruned(call.arena, call.request.id, session, after, page.history)));
    const Answer reply = TRY(Reply(call, {.quoteLargeIntegers = true})
                                 .members(SessionFollowed{.target = textsOf(session), .cursor = after})
                                 .finish());
    // The reply is finished by now, so a request that fails leaves an earlier feed as it was. One
    // that succeeds replaces it.
    followers_[call.requester.connection].session.emplace(session, after, call.correlation, generation());
    return reply;
}

Result<Answer> Followers::unsubscribeFromSession(Call& call)
{
    if (const auto place = followers_.find(call.requester.connection); place != followers_.end())
        place->second.session.reset();
    return Reply(call).finish();
}

Result<AttentionFeed::Wish> Followers::attentionWish(Call& call) const
{
    const HostRequest& request = call.request;
    const std::int64_t interval = TRY(keepAliveInterval(request));
    AttentionFeed::Wish wish{.correlation = call.correlation, .by = call.requester};
    if (request.target)
        wish.scope = TRY(checkSessionTarget(call, services_.sources.store, services_.sources.host));
    wish.cleared = TRY(newestClearing(services_.sources.store));
    if (interval > 0)
        wish.keepAlive = KeepAlive(interval, call.now.monotonic);
    // An agent that waits for those that it started hears of their states as well.
    wish.wantsOverview = request.overviewRevision || (call.requester.agent && !wish.scope);
    return wish;
}

Result<Answer> Followers::subscribeToAttention(Call& call)
{
    AttentionFeed::Wish wish = TRY(attentionWish(call));
    std::optional<Answer> sessions;
    if (call.request.bootstrap)
        sessions = TRY(listForBootstrap(call));
    // A list that has to wait goes back as it is, before any feed is set up.
    if (sessions && sessions->waitsUntil())
        return *sessions;

    AttentionFollowed<json::Raw> followed{.clearedNext = wish.cleared};
    if (wish.scope)
        followed.scope = textsOf(*wish.scope);
    std::string overview;
    if (sessions) {
        const bool canControl = !call.requester.device || services_.sources.access.isOwner(call.requester);
        // Puts one member in front of the list's own: the opening brace is cut off and written
        // anew, so {"id":1} becomes {"can_control":true,"id":1}. The list needs at least one
        // member, or the comma would be left hanging.
        overview = fmt::format(R"({{"can_control":{},{})", canControl, sessions->reply().substr(1));
        followed.bootstrap = json::Raw{overview};
    }
    const Answer answer = TRY(Reply(call, {.quoteLargeIntegers = true}).members(followed).finish());

    followers_[call.requester.connection].attention.emplace(std::move(wish), generation());
    return answer;
}

// The first list of sessions comes along, so that a client that has just connected can show them at once.
Result<Answer> Followers::listForBootstrap(Call& call) const
{
    const HostRequest& request = call.request;
    const bool isOrdinary = !call.requester.agent && call.requester.road != Requester::Road::agent;
    // The list comes along only with a subscription to the whole host, from revision 0, and not
    // for an agent.
    if (request.target || request.overviewRevision != 0u || !isOrdinary)
        return Error::InvalidRequest;
    const HostRequest listing{.id = request.id, .op = Method::SessionList, .overviewRevision = 0};
    Call list{.request = listing,
              .requester = call.requester,
              .correlation = call.correlation,
              .now = call.now,
              .arena = call.arena,
              .waitingSince = call.waitingSince};
    return services_.listSessions(list);
}

Result<Answer> Followers::unsubscribeFromAttention(Call& call)
{
    if (const auto place = followers_.find(call.requester.connection); place != followers_.end())
        place->second.attention.reset();
    return Reply(call).finish();
}

Result<Answer> Followers::acknowledgeAttention(Call& call)
{
    const auto place = followers_.find(call.requester.connection);
    if (place == followers_.end() || !place->second.attention)
        return Error::NotSubscribed;
    const std::uint64_t after = call.request.after;
    if (after > std::uint64_t{std::numeric_limits<std::int64_t>::max()})
        return Error::InvalidCursor;
    // Finished first, so that nothing is acknowledged when the reply fails.
    const Answer reply = TRY(Reply(call, {.quoteLargeIntegers = true}).member("after", after).finish());
    place->second.attention->acknowledge(after);
    return reply;
}

Result<Answer> Followers::awaitFleet(Call& call)
{
    // The feed outlives its answers, because it remembers between requests what was told and what
    // has changed since. A second request before the answer is refused by ask().
    auto& fleet = followers_[call.requester.connection].fleet;
    if (!fleet)
        fleet.emplace();
    TRY(fleet->ask(call.correlation, generation()));
    return Answer(std::string_view(""));
}

std::optional<Push> Followers::next(std::uint64_t connection, Arena& arena)
{
    const auto place = followers_.find(connection);
    if (place == followers_.end())
        return std::nullopt;
    Follower& follower = place->second;
    // Whatever wants the person comes first, and a long history last.
    std::optional<Push> push;
    for (const auto take : {&Followers::nextNotice, &Followers::nextHeads, &Followers::nextEvents})
        if (!push)
            push = (this->*take)(follower, arena);
    // Taking a push can change when the feeds are due next, and the timer has to follow.
    planWakeUp(follower);
    return push;
}

std::optional<Push> Followers::nextNotice(Follower& follower, Arena& arena) const
{
    auto& feed = follower.attention;
    const std::int64_t now = services_.loop.now();
    if (!feed || feed->due() > now)
        return std::nullopt;
    const auto page = feed->next(services_.sources, now, arena);
    if (page)
        return *page;
    // Copied, since the feed that holds it is destroyed on the next line.
    const Correlation correlation = feed->correlation();
    feed.reset();
    return refusal(correlation, page.error(), arena);
}

std::optional<Push> Followers::nextHeads(Follower& follower, Arena& arena) const
{
    auto& feed = follower.fleet;
    if (!feed || feed->due() > services_.loop.now())
        return std::nullopt;
    // Copied before next(), which clears the request while it builds the push and can still fail
    // after that. The check of due() has made sure that there is a request.
    const Correlation correlation = feed->correlation();
    const auto heads = feed->next(services_.sources.store, services_.sources.host, arena);
    if (heads)
        return *heads;
    feed->refuse();
    return refusal(correlation, heads.error(), arena);
}

std::optional<Push> Followers::nextEvents(Follower& follower, Arena& arena) const
{
    auto& feed = follower.session;
    // Unlike notices and heads, events are taken as soon as they have any due time, even one still
    // to come.
    if (!feed || feed->due() == never)
        return std::nullopt;
    const Correlation correlation = feed->correlation();
    const auto page = feed->next(services_.pages, arena);
    // A feed can also end with a good page, which is still sent.
    if (!page || feed->hasEnded())
        feed.reset();
    return page ? *page : refusal(correlation, page.error(), arena);
}

std::optional<Push> Followers::signOfLife(std::uint64_t connection, Arena& arena)
{
    const auto place = followers_.find(connection);
    if (place == followers_.end() || !place->second.attention)
        return std::nullopt;
    AttentionFeed& attention = *place->second.attention;
    const auto sign = attention.keepAlive().sign(services_.loop.now());
    if (!sign)
        return std::nullopt;
    planWakeUp(place->second);
    return Push{.correlation = attention.correlation(), .payload = arena.copy(*sign).value_or("")};
}

bool Followers::hasNewsFor(std::uint64_t connection) const
{
    const auto place = followers_.find(connection);
    return place != followers_.end() && place->second.isDue(services_.loop.now());
}

bool Followers::isFollowing(std::uint64_t connection) const
{
    const auto place = followers_.find(connection);
    return place != followers_.end() && place->second.isFollowing();
}

void Followers::forget(std::uint64_t connection)
{
    // The shared timer may stay set for this connection. When it fires, it just plans anew for
    // those that are left.
    followers_.erase(connection);
}

void Followers::addTo(ConnectionFigures& figures) const
{
    for (const auto& [connection, follower] : followers_) {
        figures.sessionSubscriptions += follower.session.has_value();
        // Counts a fleet feed between requests too, unlike isFollowing(), which wants an open one.
        figures.fleetReaders += follower.fleet.has_value();
    }
}

} // namespace korvo::host
