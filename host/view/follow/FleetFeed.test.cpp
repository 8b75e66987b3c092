/*
 * Checks that a client whose request was refused is told of all sessions anew, including those
 * whose news were already taken out for the failed answer.
 */
#include "host/view/follow/FleetFeed.h"

#include "core/records/fleet/FleetPage.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

using FleetFeedTest = testing::SessionTest;

TEST_F(FleetFeedTest, TellsOfEachSessionAgainAfterARefusal)
{
    const core::SessionTarget first = addSession(1);
    const core::SessionTarget second = addSession(2);
    FleetFeed feed;
    Arena arena;
    const auto next = [&] {
        EXPECT_TRUE(feed.ask({}, 1));
        return feed.next(*store, first.host, arena);
    };
    ASSERT_TRUE(next());

    feed.sessionChanged(first.session, now, 2);
    feed.sessionChanged(second.session, now, 2);
    // A negative cursor is refused by readHead(), so the whole answer fails, even if the other
    // session was read before.
    store->execute("UPDATE sessions SET cursor=-1 WHERE id=?", second.session.text()).value();
    EXPECT_EQ(next().error(), Error::CorruptStorage);
    feed.refuse();

    store->execute("UPDATE sessions SET cursor=1 WHERE id=?", second.session.text()).value();
    std::array<core::FleetHead, core::maximumFleetHeads> heads;
    // Both are there, though neither was reported as changed since the refusal: the walk began
    // again.
    EXPECT_EQ(core::readFleetHeads(asBytes(next().value()->payload), first.host, heads).value(), 2u);
}

} // namespace
} // namespace korvo::host
