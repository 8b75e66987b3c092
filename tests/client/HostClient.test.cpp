/*
 * Runs one HostClient against a daemon that the fixture starts, and checks both ways of hearing
 * from it. Single questions go through ask, which blocks the test until the answer has come;
 * subscriptions ask once and then hand out messages through next(). Between the steps some tests
 * stop, crash and restart the host to see what the client makes of a lost connection.
 */
#include "client/host/HostClient.h"

#include "client/host/Subscription.h"
#include "client/host/testing/Awaited.h"
#include "core/protocol/AttentionPages.h"
#include "core/protocol/HelloReply.h"
#include "core/protocol/StatusView.h"
#include "core/records/replica/Replica.h"
#include "tests/testing/AgentScripts.h"
#include "tests/testing/RunningHost.h"

#include <future>
#include <gmock/gmock.h>

// The app's client and a real daemon.
namespace korvo {
namespace {

using protocol::Method;
using testing::awaited;
using testing::RunningHost;

class HostClientTest : public ::testing::Test {
protected:
    void SetUp() override { host.serve(); }

    // Two layers can fail: the outer Result when no reply came, the HostReply inside when the host
    // refused. Hence the tests take value() of the first and check the second by itself.
    template <class Type>
    Result<HostReply<Type>> ask(const protocol::HostRequest& request)
    {
        return awaited<HostReply<Type>>([&] { return client.ask<Type>(request); });
    }

    // Builds the reference from strings kept in the fixture, so they outlive the call; the next
    // call overwrites them.
    protocol::SessionReference target()
    {
        const core::SessionTarget session = host.session();
        texts = {session.host.text(), session.session.text(), session.incarnation.text()};
        return {texts[0], texts[1], texts[2]};
    }

    // Order matters: client uses the thread and the host's socket, so it is made after both and
    // destroyed before them.
    RunningHost host;
    LoopThread thread;
    HostClient client{thread, host.socket()};
    std::array<std::string, 3> texts;
};

TEST_F(HostClientTest, ReadsWhatTheHostTells)
{
    host.startAcp(testing::greeter(), R"(,"data":"Hi")");
    host.activityUntil("Hello 1");

    const auto hello = ask<protocol::HelloReply>({.op = Method::Hello}).value();
    EXPECT_EQ(hello->host, host.session().host.text());
    const auto sessions = ask<protocol::SessionOverview<>>({.op = Method::SessionList, .overviewRevision = 0}).value();
    ASSERT_TRUE(sessions);
    ASSERT_EQ(sessions->sessions.size(), 1u);
    EXPECT_EQ(sessions->sessions.front().project, host.project());
    const auto status = ask<protocol::StatusView>({.op = Method::SessionStatus, .target = target()}).value();
    EXPECT_EQ(status->provider, "acp");
    const auto events = ask<protocol::EventList>({.op = Method::SessionEvents, .target = target()}).value();
    EXPECT_FALSE(events->events.empty());
    const auto attention = ask<protocol::AttentionOverview<>>({.op = Method::AttentionList}).value();
    EXPECT_EQ(attention->host, hello->host);

    // Without a target the host still replies, but with a refusal that carries a code.
    const auto refused = ask<protocol::StatusView>({.op = Method::SessionStatus}).value();
    EXPECT_FALSE(refused);
    EXPECT_FALSE(refused.refusal().code.empty());
}

TEST_F(HostClientTest, GoesOnReadingWhenTheHostIsStartedAnew)
{
    const auto read = [&] {
        return ask<protocol::SessionOverview<>>({.op = Method::SessionList, .overviewRevision = 0});
    };
    ASSERT_TRUE(read());
    host.stop();
    // The read has its own thread, as it blocks, and may start before the host is back; it has to
    // succeed either way.
    auto meanwhile = std::async(std::launch::async, read);
    host.serve();
    EXPECT_TRUE(meanwhile.get());
    host.crash();
    host.serve();
    EXPECT_TRUE(read());
}

TEST_F(HostClientTest, FollowsASession)
{
    host.startAcp(testing::greeter(), R"(,"data":"Hi")");
    host.activityUntil("Hello 1");
    Subscription events = client.follow();
    const protocol::HostRequest subscribe{.op = Method::SessionSubscribe, .target = target()};
    const auto begun = awaited<HostReply<protocol::SessionFollowed>>(
        [&] { return events.ask<protocol::SessionFollowed>(subscribe); });
    ASSERT_TRUE(begun && *begun);

    host.tell(R"("op":"session.message","data":"Again")");
    host.activityUntil("Hello 2");
    // The cursor after the second answer, which the replica has to reach.
    const std::uint64_t last = std::stoull(testing::memberOf(host.statusUntil("cursor"), "cursor"));
    core::Replica replica{1}; // refuses whatever isn't exactly the next piece
    core::CursorTable::Work work;
    // Starts at 0, so the replica also needs the events from before the subscription, beginning
    // with the first.
    replica.bind(host.session(), 0).value();
    while (replica.cursor(host.session()).value() < last) {
        const auto message = awaited<HostMessage>([&] { return events.next(); });
        ASSERT_TRUE(message);
        ASSERT_EQ(message->kind(), HostMessage::events);
        core::Replica::Token token;
        replica.prepare(host.session().host, asBytes(message->payload()), token, work).value();
        replica.commit(token).value();
    }
    host.crash();
    auto gone = awaited<HostMessage>([&] { return events.next(); });
    // Messages sent before the crash may still be waiting; they are read away until the error
    // shows.
    while (gone)
        gone = awaited<HostMessage>([&] { return events.next(); });
    EXPECT_EQ(gone.error(), Error::Disconnected);
}

TEST_F(HostClientTest, HearsWhatWantsThePerson)
{
    Subscription attention = client.follow();
    const protocol::HostRequest subscribe{.op = Method::AttentionSubscribe, .overviewRevision = 0, .bootstrap = true};
    const auto begun = awaited<HostReply<protocol::AttentionFollowed<>>>(
        [&] { return attention.ask<protocol::AttentionFollowed<>>(subscribe); });
    ASSERT_TRUE(begun && *begun);
    ASSERT_TRUE((*begun)->bootstrap);
    EXPECT_EQ((*begun)->bootstrap->canControl, true);

    // No agent was started, yet a first page comes, and it is empty.
    const auto message = awaited<HostMessage>([&] { return attention.next(); });
    ASSERT_TRUE(message);
    const auto page = HostReply<protocol::AttentionPage>::readNotice(*message);
    ASSERT_TRUE(page);
    EXPECT_TRUE((*page)->attention.empty());
}

} // namespace
} // namespace korvo
