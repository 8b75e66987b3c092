/*
 * Follows a feed through the pages it gives over a real store: which sessions an agent hears of,
 * and how a long log of clearings is spread over pages. The tests insert and clear attentions
 * directly and never notify the feed, so the pages depend on what next() reads and on the marks it
 * leaves behind.
 */
#include "host/view/follow/AttentionFeed.h"

#include "host/request/OwnerConfirmations.h"
#include "host/session/Access.h"
#include "host/session/Attention.h"
#include "host/session/SessionProcesses.h"
#include "host/session/testing/SessionTest.h"
#include "host/view/AttentionList.h"

namespace korvo::host {
namespace {

// A chain of three sessions, parent, child and grandchild, and a stranger outside it.
class AgentsWatch : public testing::SessionTest {
protected:
    std::string page(AttentionFeed& feed, std::int64_t now = 0)
    {
        const AttentionSources sources{*store, parent.host, confirmations, access};
        // Copied into a string of its own, since the payload is a view of text written into the
        // arena.
        return std::string(feed.next(sources, now, arena).value().payload);
    }

    const core::SessionTarget parent = addSession(1);
    const core::SessionTarget child = addChild(2, parent, "child");
    const core::SessionTarget grandchild = addChild(3, child, "grandchild");
    const core::SessionTarget stranger = addSession(4);
    SessionProcesses processes;
    OwnerConfirmations confirmations;
    OwnerAppRule ownerApp;
    // Comes after the members it is built from, as they are initialised in this order.
    Access access{{*store, parent.host, processes, confirmations, ownerApp}};
    Arena arena;
};

TEST_F(AgentsWatch, TellsAnAgentOnlyOfThoseBelowIt)
{
    // The agent is the child, so it should hear of itself and the grandchild, but of neither its
    // parent nor the stranger.
    AttentionFeed feed({.correlation = {}, .by = {.agent = AgentIdentity{child.session, child.incarnation}}}, 0);
    Byte key = 0;
    // Inserted in this order the attentions get the ids 1 to 4, so 2 and 3 are the ones to be
    // seen.
    for (const core::SessionTarget& session : {parent, child, grandchild, stranger})
        insertAttention(*store, session, AttentionTopic::Question, {++key}, 1).value();
    const std::string open = page(feed);
    EXPECT_TRUE(open.starts_with(R"({"attention":[{"id":2,)")) << open;
    EXPECT_TRUE(open.contains(R"({"id":3,)"));
    EXPECT_FALSE(open.contains(R"({"id":1,)") || open.contains(R"({"id":4,)") || open.contains("owner_confirmations"));

    for (key = 1; key <= 4; ++key)
        clearAttention(*store, {.resolution = AttentionResolution::Answered}, {key}).value();
    const std::string settled = page(feed);
    EXPECT_TRUE(settled.contains(R"("cleared":[{"attention_id":2,)")) << settled;
    EXPECT_TRUE(settled.contains(R"({"attention_id":3,)"));
    EXPECT_FALSE(settled.contains(R"("attention_id":1,)") || settled.contains(R"("attention_id":4,)"));
    // The fourth clearing isn't shown to this agent, yet the place in the log moves past it.
    EXPECT_TRUE(settled.contains(R"("cleared_next":4,)"));
}

TEST_F(AgentsWatch, GoesOnWithWhatOnePageCantHold)
{
    AttentionFeed feed({.correlation = {}}, 0);
    // One transaction around all 800 changes, instead of one for each.
    auto change = Transaction::begin(*store).value();
    for (Byte key = 0; key < 200; ++key) {
        for (const core::SessionTarget& session : {parent, child}) {
            // Both sessions use the same first byte in a round; the byte from the session's id
            // tells their keys apart.
            const AttentionKey one{key, session.session.value.front()};
            insertAttention(*store, session, AttentionTopic::Question, one, 1).value();
            clearAttention(*store, {}, one).value();
        }
    }
    change.commit().value();
    // 200 rounds with two sessions make 400 clearings. The first page reads 256 and is due again
    // at once; the second reads the other 144, which is less than a full read, and nothing is left
    // to wait for.
    EXPECT_TRUE(page(feed).contains(R"("cleared_next":256,"cleared_complete":true)"));
    EXPECT_EQ(feed.due(), atOnce);
    EXPECT_TRUE(page(feed).contains(R"("cleared_next":400,"cleared_complete":true)"));
    EXPECT_EQ(feed.due(), never);
}

} // namespace
} // namespace korvo::host
