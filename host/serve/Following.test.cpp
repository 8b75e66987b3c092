/*
 * Runs followers against real socket clients and checks what reaches them, in which order and
 * when. The store and the settable clock are touched through the serving loop, so a test changes
 * something there, tells the followers, and then reads from its client. Where a test must show
 * that nothing was sent, it makes a harmless request and expects the answer to be the very next
 * message. Time moves only when a test moves it, which makes the limits on how often news is sent
 * exact.
 */
#include "base/testing/Flushes.h"
#include "base/testing/SettableClock.h"
#include "core/records/fleet/FleetPage.h"
#include "core/testing/EventReader.h"
#include "host/serve/testing/FollowedHost.h"
#include "host/session/Attention.h"
#include "host/session/testing/SessionTest.h"
#include "host/view/testing/AppReaders.h"
#include "host/view/testing/StoredEvents.h"

#include <semaphore>

namespace korvo::host {
namespace {

using korvo::testing::EventReader;
using korvo::testing::LocalClient;

// Not just replies come as this kind: the message that ends a subscription does too, with a null
// id.
constexpr std::uint8_t answerKind = 2;
constexpr std::uint8_t eventKind = EventReader::eventKind;
constexpr std::uint8_t noticeKind = 4;

// Clients on a real socket, and a store that is written to by the loop that serves them.
class FollowingTest : public testing::SessionTest {
protected:
    // The tests count on the function having run when this returns: they read variables that it
    // fills right afterwards.
    template <class Function>
    void onLoop(Function function)
    {
        served.onLoop(std::move(function));
    }

    // Storing and telling happen in one turn of the loop. The followers learn of new events
    // through `sessionChanged`, so a test that stores events by itself has to call it too.
    void write(std::int64_t events, Bytes data = {})
    {
        onLoop([&] {
            testing::storeEvents(*store, session, events, data);
            followers.sessionChanged(session);
        });
    }

    // Moved on the loop, so that the clock never changes while the loop is in the middle of
    // reading it.
    void pass(std::int64_t milliseconds)
    {
        onLoop([&] { clock.advance(milliseconds); });
    }

    static std::string textOf(const core::SessionTarget& target)
    {
        return fmt::format(R"({{"host":"{}","session":"{}","incarnation":"{}"}})", target.host.text(),
                           target.session.text(), target.incarnation.text());
    }

    // `after` is the last event the client already has: with 40, the first one brought is 41.
    std::string subscription(std::uint64_t after) const
    {
        return fmt::format(R"({{"id":"a","op":"session.subscribe","target":{},"after":{}}})", textOf(session), after);
    }

    // The order of these members matters: the host comes from the session, `served` is built from
    // the store, host, path and clock, and `followers` refers into `served`. In the reverse order,
    // `served` goes before the clock that it uses.
    const core::SessionTarget session = addSession(7);
    const HostId host = session.host;
    const std::string path = folder / "host.sock";
    korvo::testing::SettableClock clock;
    testing::FollowedHost served{*store, host, path, clock};
    Followers& followers = served.followers;
};

// Three readers start at different places while events keep coming: one at the end of what is
// stored, one where the first has got to, and one at the beginning, which has to pass from old
// events to new ones without a gap or a repeat.
TEST_F(FollowingTest, BringsEachEventToEachFollowerOnceAndInOrder)
{
    write(20'000, asBytes("said before"));
    std::atomic<bool> isDone = false;
    std::jthread agent([&] {
        // Each write goes through the loop, so this thread never touches the store itself.
        while (!isDone)
            write(3, asBytes("said just now"));
    });
    EventReader first(path, session, 20'000);
    first.follow();
    EXPECT_EQ(first.readTo(20'300), "");
    EventReader joins(path, session, first.cursor());
    joins.follow();
    EventReader catchesUp(path, session);
    catchesUp.follow();
    EXPECT_EQ(catchesUp.readTo(20'300), "");
    // The writer has to be finished before the last cursor is read, or the readers would be held
    // to a number that is already out of date.
    isDone = true;
    agent.join();

    std::uint64_t last = 0;
    // Needs no condition, as the fixture adds just one session.
    onLoop([&] { last = static_cast<std::uint64_t>(store->queryInteger("SELECT cursor FROM sessions").value()); });
    for (EventReader* reader : {&first, &joins, &catchesUp}) {
        EXPECT_EQ(reader->readTo(last), "");
        EXPECT_EQ(reader->cursor(), last);
    }
}

// About 5 MB are waiting when the client asks to leave. Events sent before the answer are still
// valid and are taken, but the cursor must stay below 5'000, which shows that catching up was
// broken off and not merely finished first.
TEST_F(FollowingTest, LetsWhoCatchesUpLeave)
{
    write(5'000, ByteVector(1'000)); // far more than the socket holds
    EventReader reader(path, session);
    reader.follow();
    reader.client.send(R"({"id":"b","op":"session.unsubscribe"})");
    std::optional<LocalClient::Message> message;
    while ((message = reader.client.receive()) && message->kind == eventKind)
        EXPECT_TRUE(reader.take(*message));
    EXPECT_EQ(message->payload, R"({"id":"b","ok":true})");
    EXPECT_LT(reader.cursor(), 5'000u);
    // With the subscription gone, the new event must not be sent. Leaving a second time is still
    // answered with ok.
    write(1);
    reader.client.send(R"({"id":"c","op":"session.unsubscribe"})");
    EXPECT_EQ(reader.client.receive()->payload, R"({"id":"c","ok":true})") << "and no event before it";
}

// Goes through the ways in which a cursor stops being usable: another run of the session, history
// pruned before subscribing, a cursor past the end, and history pruned while following.
TEST_F(FollowingTest, TellsFollowersOnceThatTheyCantGoOn)
{
    write(40);
    LocalClient client(path);
    // The new run has as many events as the old one: the number alone would tell nobody.
    const RequestId subscribed = client.send(subscription(40));
    EXPECT_EQ(client.receive()->payload, R"({"id":"a","ok":true,"target":)" + textOf(session) + R"(,"cursor":40})");
    const core::SessionTarget resumed = target(7, 2);
    onLoop([&] {
        // Setting the cursor back to 0 lets the 40 events of the new run end at 40 again, just
        // where the client stands, so only the incarnation can give the change away.
        store->execute("UPDATE sessions SET incarnation=?,cursor=0", resumed.incarnation.text()).value();
        testing::storeEvents(*store, resumed, 40);
        followers.sessionChanged(resumed);
    });
    const auto wrong = client.receive();
    EXPECT_EQ(wrong->kind, answerKind);
    // The correlation is that of the subscribe request, so the client can tell which subscription
    // ended although the id is null.
    EXPECT_EQ(wrong->correlation, subscribed);
    EXPECT_EQ(wrong->payload, R"({"id":null,"ok":false,"error":"WrongTarget","target":)" + textOf(session) + "}");

    onLoop([&] {
        store->execute("UPDATE sessions SET incarnation=?", session.incarnation.text()).value();
        // Removes events up to and including 10. Going on after 9 would need event 10, which is
        // gone; after 10 the next is 11, which is there; 41 lies beyond the last event, 40.
        testing::pruneEvents(*store, session, 10);
        followers.sessionChanged(session);
    });
    EXPECT_TRUE(client.call(subscription(9)).starts_with(R"({"id":"a","ok":false,"error":"HistoryPruned")"));
    EXPECT_TRUE(client.call(subscription(41)).starts_with(R"({"id":"a","ok":false,"error":"InvalidCursor")"));
    EventReader reader(path, session, 10); // from `reset_after`
    reader.follow();
    EXPECT_EQ(reader.readTo(40), "");

    // Pruned under a follower's feet.
    onLoop([&] {
        // These are events 41 to 50, of which 41 to 45 go at once. The reader stands at 40 and
        // needs 41, so it is told to start again after 45, where 46 is the first one left.
        testing::storeEvents(*store, session, 10);
        testing::pruneEvents(*store, session, 45);
        followers.sessionChanged(session);
    });
    EXPECT_EQ(reader.client.receive()->payload,
              R"({"id":null,"ok":false,"error":"HistoryPruned","target":)" + textOf(session) +
                  R"(,"reset_after":45,"requested_after":40,"first_retained":46})");
    // This client's first subscription ended with WrongTarget and the next two were refused, so
    // none of the later changes may have reached it.
    EXPECT_TRUE(client.call(subscription(45)).starts_with(R"({"id":"a","ok":true)")) << "and nothing came in between";
}

// An event that can't be brought to followers ends the subscription, but the connection lives on
// and answers the next request.
TEST_F(FollowingTest, EndsOnlyTheSubscriptionToADamagedHistory)
{
    write(1);
    LocalClient client(path);
    client.call(subscription(1));
    onLoop([&] {
        testing::storeEvents(*store, session, 1, {}, "other");
        followers.sessionChanged(session);
    });
    EXPECT_EQ(client.receive()->payload, R"({"id":null,"ok":false,"error":"CorruptStorage"})");
    EXPECT_EQ(client.call(R"({"id":"b","op":"session.unsubscribe"})"), R"({"id":"b","ok":true})");
}

// Four clients share the host: one vanishes with unread events, one stays but never reads, one
// reads everything, and one follows a session in which nothing happens. The first two must not
// hold up the others.
TEST_F(FollowingTest, LetsNobodyWaitForWhoStopsReadingOrVanishes)
{
    std::optional<LocalClient> vanishes(path);
    vanishes->call(subscription(0));
    LocalClient stops(path);
    stops.call(subscription(0));
    EventReader reads(path, session);
    reads.follow();
    // Filled in on the loop, because adding a session writes to the store.
    core::SessionTarget silent;
    onLoop([&] { silent = addSession(8); });
    EventReader waits(path, silent);
    waits.follow();
    write(200, ByteVector(8'000)); // more than a socket holds
    vanishes.reset();
    write(200, ByteVector(8'000));
    EXPECT_EQ(reads.readTo(400), "");

    pass(600'000);
    onLoop([&] {
        testing::storeEvents(*store, silent, 1);
        followers.sessionChanged(silent);
    });
    EXPECT_EQ(waits.readTo(1), "") << "ten minutes with nothing to hear are no reason to part";
}

// Adds the open questions and notices of sessions, which reach clients as whole pages and not as
// single changes.
class AttentionFeedTest : public FollowingTest {
protected:
    static constexpr std::string_view subscribeToAll = R"({"id":"a","op":"attention.subscribe"})";

    // The key is how `settle` finds the entry again. The id that clients see is given by the
    // store: in these tests the first entry gets 1, the next 2.
    void ask(Byte key, AttentionTopic topic = AttentionTopic::Approval)
    {
        onLoop([&] {
            insertAttention(*store, session, topic, {key}, 1).value();
            followers.attentionChanged(session);
        });
    }

    void settle(Byte key, AttentionResolution resolution)
    {
        onLoop([&] {
            clearAttention(*store, {.resolution = resolution}, {key}).value();
            followers.attentionChanged(session);
        });
    }

    // `after` must be what this client has acknowledged, since the page is checked against it; an
    // empty fault means that the page holds together.
    std::string nextPage(LocalClient& client, std::uint64_t after = 0)
    {
        const auto message = client.receive();
        EXPECT_EQ(message->kind, noticeKind);
        EXPECT_EQ(testing::faultOfAttentionPage(message->payload, {.host = host, .after = after}), "") << message->payload;
        return message->payload;
    }
};

TEST_F(AttentionFeedTest, TellsEveryoneOfWhatWaitsAndOfWhatBecameOfIt)
{
    LocalClient one(path), other(path);
    for (LocalClient* client : {&one, &other}) {
        EXPECT_EQ(client->call(subscribeToAll), R"({"id":"a","ok":true,"cleared_next":0})");
        EXPECT_EQ(nextPage(*client), R"({"attention":[],"after":0,"cleared":[],"cleared_next":0,"cleared_complete":true,)"
                                     R"("owner_confirmations":[]})");
    }
    ask(1);
    ask(2, AttentionTopic::Finished);
    for (LocalClient* client : {&one, &other}) {
        std::string page = nextPage(*client);
        // Two changes may be told in one page or in two. If the first page lacks entry 2, the next
        // one must have it, and either way it starts with entry 1, as a page lists all that is
        // still open.
        if (!page.contains(R"("id":2)")) // they may come together
            page = nextPage(*client);
        EXPECT_TRUE(page.starts_with(R"({"attention":[{"id":1,)")) << page;
    }
    // The settled entry moves from the open list to the cleared one, and `cleared_next` goes from
    // 0 to 1.
    settle(1, AttentionResolution::Approved);
    for (LocalClient* client : {&one, &other}) {
        const std::string page = nextPage(*client);
        EXPECT_TRUE(page.starts_with(R"({"attention":[{"id":2,)")) << page;
        EXPECT_TRUE(page.contains(R"("cleared":[{"attention_id":1,)")) << page;
        EXPECT_TRUE(page.contains(R"("resolution":"approved")")) << page;
        EXPECT_TRUE(page.contains(R"("cleared_next":1,)")) << page;
    }

    // An acknowledgement holds for the one subscription: `one` now sees only entry 3, while
    // `other` still gets its list from entry 2 on.
    EXPECT_EQ(one.call(R"({"id":"b","op":"attention.ack","after":2})"), R"({"id":"b","ok":true,"after":2})");
    ask(3);
    EXPECT_TRUE(nextPage(one, 2).starts_with(R"({"attention":[{"id":3,)"));
    EXPECT_TRUE(nextPage(other).starts_with(R"({"attention":[{"id":2,)"));
    EXPECT_EQ(one.call(R"({"id":"b","op":"attention.unsubscribe"})"), R"({"id":"b","ok":true})");
    EXPECT_TRUE(one.call(R"({"id":"b","op":"attention.ack","after":2})").contains("NotSubscribed"));
}

// Of 1'000 entries the page keeps the first 128 and the last 128, which are 1 to 128 and 873 to
// 1'000. The client subscribes afterwards, so nobody needs to be told of the inserts.
TEST_F(AttentionFeedTest, KeepsBothEndsOfALongList)
{
    onLoop([&] {
        auto change = Transaction::begin(*store).value();
        for (std::uint16_t key = 1; key <= 1'000; ++key)
            insertAttention(*store, session, AttentionTopic::Question,
                            {static_cast<Byte>(key >> 8), static_cast<Byte>(key)}, 0)
                .value();
        change.commit().value();
    });
    LocalClient client(path);
    client.call(fmt::format(R"({{"id":"a","op":"attention.subscribe","target":{}}})", textOf(session)));
    const std::string page = client.receive()->payload;
    EXPECT_TRUE(page.contains(R"({"id":128,)") && !page.contains(R"({"id":129,)"));
    EXPECT_TRUE(page.contains(R"({"id":873,)") && !page.contains(R"({"id":872,)"));
    EXPECT_EQ(testing::faultOfAttentionPage(page, {.host = host, .scope = session}), "");
    // Only a page for all sessions carries these, as the first test of this feed shows; this one
    // is for a single session.
    EXPECT_FALSE(page.contains("owner_confirmations"));
}

// A question in a session concerns its own followers and those of its parent, but not those of an
// unrelated session.
TEST_F(AttentionFeedTest, LeavesThoseInPeaceWhoFollowAnotherSession)
{
    core::SessionTarget parent, stranger;
    onLoop([&] {
        parent = addSession(8);
        stranger = addSession(9);
        store->execute("INSERT INTO session_parents(child,parent,parent_incarnation,name,outlive) VALUES(?,?,?,'child',0)",
                       session.session.text(), parent.session.text(), parent.incarnation.text())
            .value();
    });
    const auto subscribe = [&](LocalClient& client, const core::SessionTarget& scope) {
        client.call(fmt::format(R"({{"id":"a","op":"attention.subscribe","target":{}}})", textOf(scope)));
        // Takes the first page off the socket, so that the next message is about the change.
        client.receive();
    };
    LocalClient own(path), above(path), elsewhere(path);
    subscribe(own, session);
    subscribe(above, parent);
    subscribe(elsewhere, stranger);
    ask(1);
    EXPECT_TRUE(own.receive()->payload.starts_with(R"({"attention":[{"id":1,)"));
    EXPECT_TRUE(above.receive()->payload.starts_with(R"({"attention":[],)")) << "it may have finished with its child";
    elsewhere.send(R"({"id":"b","op":"attention.unsubscribe"})");
    EXPECT_EQ(elsewhere.receive()->payload, R"({"id":"b","ok":true})") << "and no page before it";
}

// The clock starts at 1'000 ms, so the signs come at 11'000, 21'000 and, after a jump of 590
// seconds, at 611'000: the sign after the jump carries the present time and not that of the first
// one due.
TEST_F(AttentionFeedTest, SaysThatTheHostLivesAsOftenAsAsked)
{
    LocalClient client(path);
    for (const int interval : {999, 60'001})
        EXPECT_TRUE(client.call(fmt::format(R"({{"id":"a","op":"attention.subscribe","alive_every_ms":{}}})", interval))
                        .contains("InvalidRequest"));
    const RequestId subscribed = client.send(R"({"id":"a","op":"attention.subscribe","alive_every_ms":10000})");
    client.receive();
    nextPage(client);
    for (const int second : {11, 21, 611}) { // nothing to hear for ten minutes
        pass(second == 611 ? 590'000 : 10'000);
        const auto sign = client.receive();
        EXPECT_EQ(sign->kind, noticeKind);
        EXPECT_EQ(sign->correlation, subscribed);
        EXPECT_EQ(sign->payload, fmt::format(R"({{"alive":{}000,"every_ms":10000}})", second));
    }
}

// The client reads nothing until the host has had a thousand signs to send. The loop at the end
// finishes only when `receive` has no more to give, so a connection that stayed open and kept
// delivering would not pass.
TEST_F(AttentionFeedTest, PartsWithWhoNeverReadsIt)
{
    LocalClient client(path);
    client.call(R"({"id":"a","op":"attention.subscribe","alive_every_ms":1000})");
    for (int second = 0; second < 1'000; ++second) // far more signs than the socket holds
        pass(1'000);
    while (client.receive()) {
    }
}

// An event must not reach followers before it is on disk, yet signs of life must go out meanwhile.
// The same client follows both, so its messages show the order.
TEST_F(AttentionFeedTest, SaysSoWhileNewsWaitForASlowDisk)
{
    LocalClient client(path);
    client.call(R"({"id":"a","op":"attention.subscribe","alive_every_ms":1000})");
    nextPage(client);
    client.call(subscription(0));

    std::binary_semaphore disk(0);
    const korvo::testing::Flushes slow([&](int file) {
        // Waits until the disk is released and then passes the permit on, so that later flushes go
        // through without waiting.
        disk.acquire();
        disk.release();
        return korvo::testing::Flushes::reallyFlush(file);
    });
    write(1);
    pass(1'000);
    EXPECT_TRUE(client.receive()->payload.starts_with(R"({"alive":2000,)"));
    pass(1'000);
    EXPECT_TRUE(client.receive()->payload.starts_with(R"({"alive":3000,)"));
    // Only from here on can the event be flushed, and so it comes after both signs.
    disk.release();
    EXPECT_EQ(client.receive()->kind, eventKind);
}

TEST_F(AttentionFeedTest, BringsTheFirstListOfSessionsAlong)
{
    LocalClient client(path);
    const std::string ask = R"({"id":"a","op":"attention.subscribe","bootstrap":true)";
    EXPECT_EQ(client.call(ask + R"(,"overview_revision":0})"),
              R"({"id":"a","ok":true,"cleared_next":0,"bootstrap":{"can_control":true,"id":"a","ok":true,"sessions":[]}})");
    // The list comes along only with an overview revision of 0: without a revision, or with 1, the
    // request is refused.
    for (const std::string_view refused : {"}", R"(,"overview_revision":1})"})
        EXPECT_TRUE(client.call(ask + std::string(refused)).contains("InvalidRequest"));
}

// Four times a second means 250 ms between pages. The first change after a quiet spell is told at
// once, and what follows within the 250 ms is gathered into one page.
TEST_F(AttentionFeedTest, TellsOfTheOverviewAtMostFourTimesASecond)
{
    const auto changeState = [&](std::string_view state) {
        onLoop([&] {
            store->execute("UPDATE sessions SET state=?", state).value();
            followers.overviewChanged();
        });
    };
    LocalClient client(path), other(path);
    client.call(R"({"id":"a","op":"attention.subscribe","overview_revision":0})");
    other.call(subscribeToAll);
    nextPage(client);
    nextPage(other);
    pass(250);
    changeState("ended");
    nextPage(client);
    changeState("running"); // is told of together with the next one
    // The state is back to what the client was last told, and still a page follows, because a
    // change was announced.
    changeState("ended");
    onLoop([&] { followers.sessionChanged(session); }); // shows in no list
    pass(250);
    nextPage(client);
    EXPECT_EQ(client.call(R"({"id":"b","op":"session.unsubscribe"})"), R"({"id":"b","ok":true})");
    pass(250);
    ask(1);
    EXPECT_TRUE(nextPage(client).contains(R"("id":1)")) << "nothing else came in between";
    // This client gave no overview revision, so the changes of state brought it nothing and this
    // is its first page since subscribing.
    EXPECT_TRUE(nextPage(other).contains(R"("id":1)"));
}

// The fixture's session and the 200 added here make 201, which come as pages of 128 and 73. After
// that nothing is new, so a third request waits, and another one beside it is refused.
TEST_F(FollowingTest, TellsHowFarAllSessionsAre)
{
    onLoop([&] {
        for (Byte number = 8; number < 208; ++number)
            addSession(number);
    });
    LocalClient client(path);
    std::array<core::FleetHead, core::maximumFleetHeads> heads;
    const auto next = [&] { return client.call(R"({"id":"a","op":"fleet.next"})"); };
    EXPECT_EQ(core::readFleetHeads(asBytes(next()), host, heads).value(), 128u);
    EXPECT_EQ(core::readFleetHeads(asBytes(next()), host, heads).value(), 73u);

    client.send(R"({"id":"a","op":"fleet.next"})");
    EXPECT_TRUE(client.call(R"({"id":"b","op":"fleet.next"})").contains("AlreadySubscribed"));
    write(2);
    write(3);
    // One millisecond short of the 250 that gather news: the answer to the probe must come first.
    // Both writes then show as a single head at cursor 5, from 2 and 3 events.
    pass(249);
    EXPECT_EQ(client.call(R"({"id":"b","op":"session.unsubscribe"})"), R"({"id":"b","ok":true})");
    pass(1);
    ASSERT_EQ(core::readFleetHeads(asBytes(client.receive()->payload), host, heads).value(), 1u);
    EXPECT_EQ(heads[0].target, session);
    EXPECT_EQ(heads[0].cursor, 5u);
}

} // namespace
} // namespace korvo::host
