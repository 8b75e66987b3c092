/*
 * Guards against replies that get slower as the store grows. Each test fills a small store, starts
 * to watch the query plans and then reads through the views as a client would. At the end
 * `expectIndexes` compares the plans with the few scans that are allowed, so a small store is
 * enough to find a query that would walk a large table. The first test covers single replies, the
 * second the feeds that a client follows.
 */
#include "base/Clock.h"
#include "host/request/OwnerConfirmations.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/request/figures/StageTimes.h"
#include "host/session/Access.h"
#include "host/session/Attention.h"
#include "host/session/SessionProcesses.h"
#include "host/session/testing/QueryPlans.h"
#include "host/view/AttentionItems.h"
#include "host/view/AttentionList.h"
#include "host/view/SessionActivityReply.h"
#include "host/view/SessionList.h"
#include "host/view/SessionStatusReply.h"
#include "host/view/follow/AttentionFeed.h"
#include "host/view/follow/EventPages.h"
#include "host/view/follow/FleetFeed.h"
#include "host/view/testing/SessionViewTest.h"
#include "host/view/testing/StoredEvents.h"

namespace korvo::host {
namespace {

using SessionViews = testing::SessionViewTest;

// The index of what is open is short, and so are a family of agents and the list of numbered tables.
const std::vector<std::string> shortScans = {"SCAN attention USING INDEX attention_open",
                                             "SCAN attention USING COVERING INDEX attention_open",
                                             "SCAN tree",
                                             "SCAN sqlite_sequence",
                                             "SCAN CONSTANT ROW"};

TEST_F(SessionViews, FindEverythingByAnIndexHoweverLargeTheStore)
{
    const core::SessionTarget session = addSession(1);
    // Gives `findOpenAttention` something to find, as `open.at(0)` below throws on an empty list.
    ASSERT_TRUE(insertAttention(*store, session, AttentionTopic::Notify, {}, 1));
    // Made after the rows are stored, so that the test is about reading.
    testing::QueryPlans plans(*store);
    const std::string target =
        fmt::format(R"("target":{{"host":"{}","session":"{}","incarnation":"{}"}})", host.text(), session.session.text(),
                    session.incarnation.text());
    // A plain page, a page with the overview and a search by name, as each form may take queries
    // of its own.
    const std::string_view lists[] = {R"("after":0)", R"("after":0,"overview_revision":0)", R"("name":"01")"};
    // A reply is JSON and starts with a brace, a refusal is the name of an error. Without this
    // check a refused request would pass unseen, having run few or none of its queries.
    for (const std::string_view members : lists)
        EXPECT_TRUE(ask(fmt::format(R"({{"id":"a","op":"session.list",{}}})", members),
                        [this](Call& call) { return listSessions(call, sources()); })
                        .starts_with("{"));
    EXPECT_TRUE(ask(fmt::format(R"({{"id":"a","op":"session.status",{}}})", target),
                    [this](Call& call) { return replySessionStatus(call, sources()); })
                    .starts_with("{"));
    for (const std::string_view view : {"", R"(,"view":"tools")"})
        EXPECT_TRUE(ask(fmt::format(R"({{"id":"a","op":"session.activity",{}{}}})", target, view),
                        [this](Call& call) { return replySessionActivity(call, *store, host); })
                        .starts_with("{"));
    AttentionItems items(*store, host);
    const std::vector<std::int64_t> open = findOpenAttention(*store, 0).value();
    EXPECT_TRUE(items.read(open.at(0)).value());

    // Asks for at least 16 plans, so that the test can't pass merely because hardly anything was
    // read.
    EXPECT_GT(plans.expectIndexes(shortScans), 15u);
}

TEST_F(SessionViews, FollowWhatIsNewByAnIndex)
{
    const core::SessionTarget session = addSession(1);
    testing::storeEvents(*store, session, 1);
    // Two attentions, of which the first is cleared again, leave the store with a settled and an
    // open one.
    for (const Byte key : {1, 2})
        ASSERT_TRUE(insertAttention(*store, session, AttentionTopic::Notify, {key}, 1));
    ASSERT_TRUE(clearAttention(*store, {}, {1}));
    SessionProcesses processes;
    OwnerConfirmations confirmations;
    const OwnerAppRule ownerApp;
    const Access access({*store, host, processes, confirmations, ownerApp});
    ByteFigures bytes;
    StageTimes times;
    Arena arena;

    testing::QueryPlans plans(*store);
    EXPECT_TRUE(EventPages(*store, systemClock(), bytes, times).read(session, 0, arena));
    // The three ways to narrow a feed here: all with the overview, one session, and what an agent
    // may see as itself. Each gets a feed of its own that starts at 0, so none continues where
    // another stopped.
    const AttentionFeed::Wish wishes[] = {{.wantsOverview = true},
                                          {.scope = session},
                                          {.by = {.agent = AgentIdentity{session.session, session.incarnation}}}};
    for (const AttentionFeed::Wish& wish : wishes)
        EXPECT_TRUE(AttentionFeed(wish, 0).next({*store, host, confirmations, access}, 0, arena));
    // Asked twice, first as a reader that has seen nothing, then after a session has changed. The
    // second time must be as free of scans as the first. `ask` comes before each `next`.
    FleetFeed fleet;
    ASSERT_TRUE(fleet.ask({}, 0));
    EXPECT_TRUE(fleet.next(*store, host, arena));
    fleet.sessionChanged(session.session, 0, 0);
    ASSERT_TRUE(fleet.ask({}, 0));
    EXPECT_TRUE(fleet.next(*store, host, arena));
    // At least 9 plans, for the same reason as in the test above.
    EXPECT_GT(plans.expectIndexes(shortScans), 8u);
}

} // namespace
} // namespace korvo::host
