/*
 * Checks the paging of stored history against replies written out in full. The fixture adds one
 * session and calls the reply functions directly, with no connection between. Each test stores
 * more than it asks for at first or removes some of it, then asks with cursors on both sides of a
 * bound, where an error by one would show.
 */
#include "host/view/follow/HistoryRequests.h"

#include "base/Clock.h"
#include "core/records/fleet/FleetPage.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/request/figures/StageTimes.h"
#include "host/request/testing/TestCall.h"
#include "host/session/Attention.h"
#include "host/session/testing/SessionTest.h"
#include "host/view/follow/EventPages.h"
#include "host/view/testing/AppReaders.h"
#include "host/view/testing/StoredEvents.h"

namespace korvo::host {
namespace {

using testing::TestCall;

class HistoryRequestsTest : public testing::SessionTest {
protected:
    std::string request(std::string_view method, std::string_view members) const
    {
        // Members go right behind the target, so they have to begin with a comma or be empty.
        // Doubled braces are literal ones for fmt.
        return fmt::format(R"({{"id":"a","op":"{}","target":{}{}}})", method, json::toText(reference).value(), members);
    }

    std::string events(std::string_view members)
    {
        TestCall call(request("session.events", members));
        std::string text = testing::textOf(replySessionEvents(call, *store, session.host));
        // The target depends on the fixture's session, so it is cut out to let the tests compare
        // fixed texts. A bare error name has no target and stays as it is.
        const std::string target = ",\"target\":" + json::toText(reference).value();
        if (const auto place = text.find(target); place != std::string::npos)
            text.erase(place, target.size());
        return text;
    }

    std::string sync(std::string_view members)
    {
        TestCall call(request("session.sync", members));
        return testing::textOf(replySessionSync(call, *store, session.host, pages));
    }

    // The order of these members matters, as they are initialized from top to bottom: the texts
    // need the session, the reference needs the texts, and the pages need the figures and times.
    const core::SessionTarget session = addSession(7);
    const std::string host = session.host.text(), id = session.session.text(), run = session.incarnation.text();
    const SessionReference reference{host, id, run};
    ByteFigures bytes;
    StageTimes times;
    EventPages pages{*store, systemClock(), bytes, times};
};

TEST_F(HistoryRequestsTest, PagesThroughEventsBothWays)
{
    // With 40 events and pages of 32, neither direction fits everything into one page.
    testing::storeEvents(*store, session, 40, asBytes("x"));
    // After 2 come the 32 events 3 to 34, with two older and six newer ones left.
    EXPECT_TRUE(events(R"(,"after":2)").ends_with(R"(],"older_before":3,"newer_after":34})"));
    // Only 39 and 40 are left after 38. The page reaches the newest event, so newer_after is left
    // out.
    EXPECT_TRUE(events(R"(,"after":38)").ends_with(R"({"sequence":40,"kind":"structured","data_base64":"eA=="}],)"
                                                   R"("older_before":39})"));
    // Going back from 35 gives the same page as going on from 2, so the cursors have to match too.
    EXPECT_TRUE(events(R"(,"before":35)").ends_with(R"(],"older_before":3,"newer_after":34})"));
    EXPECT_TRUE(events(R"(,"before":3)").starts_with(R"({"id":"a","ok":true,"events":[{"sequence":1,)"));

    // Events 11 to 40 remain.
    testing::pruneEvents(*store, session, 10);
    struct Case {
        std::string_view members, reply;
    };
    // These sit on the bounds: 40 is the newest event, so after 40 is empty but valid and 41 is
    // not. 9223372036854775808 is one more than a signed 64-bit integer holds. Before 11 has
    // nothing retained to give, while before 12 gives exactly event 11.
    const Case cases[] = {
        {R"(,"after":40)", R"({"id":"a","ok":true,"events":[],"older_before":null})"},
        {R"(,"after":41)", "InvalidCursor"},
        {R"(,"after":9223372036854775808)", "InvalidCursor"},
        {R"(,"after":5,"before":20)", "InvalidCursor"},
        {R"(,"before":0)", "InvalidCursor"},
        {R"(,"before":11)", R"({"id":"a","ok":false,"error":"HistoryPruned","requested_before":11,)"
                            R"("first_retained":11,"reset_after":10})"},
        {R"(,"after":9)", R"({"id":"a","ok":false,"error":"HistoryPruned","reset_after":10,"requested_after":9,)"
                          R"("first_retained":11})"},
        {R"(,"before":12)", R"({"id":"a","ok":true,"events":[{"sequence":11,"kind":"structured","data_base64":"eA=="}],)"
                            R"("older_before":null,"newer_after":11})"},
    };
    for (const Case& one : cases)
        EXPECT_EQ(events(one.members), one.reply) << one.members;
}

TEST_F(HistoryRequestsTest, SyncsInBothFormsThatClientsRead)
{
    testing::storeEvents(*store, session, 40, asBytes("x"));
    testing::pruneEvents(*store, session, 5);
    ByteVector scratch(131'072);
    // The same expectations run for JSON and for the binary record, so a client may choose either
    // and see the same pages.
    for (const std::string_view form : {"", R"(,"binary_sync":true)"}) {
        const auto read = [&](std::uint64_t after) {
            const std::string answer = sync(fmt::format(R"(,"after":{}{})", after, form));
            return core::readFleetPage(asBytes(answer), "a", session, after, scratch).value();
        };
        // Events 1 to 5 are pruned, so after 5 the 32 events 6 to 37 follow, then the last three
        // up to 40. A cursor of 5 is still good, while 4 misses event 5 and is sent back to 5.
        EXPECT_EQ(read(5).cursor, 37u);
        EXPECT_EQ(read(37).cursor, 40u);
        EXPECT_TRUE(read(40).batch.empty());
        EXPECT_TRUE(read(4).pruned);
        EXPECT_EQ(read(4).cursor, 5u);
    }
    // A cursor beyond the newest event is an error in the binary form too, and not a record marked
    // as pruned.
    EXPECT_EQ(sync(R"(,"after":41,"binary_sync":true)"), "InvalidCursor");
}

TEST_F(HistoryRequestsTest, TellsWhatWasSettledWhileAClientWasAway)
{
    // This request names no session, so it doesn't go through request().
    const auto since = [&](std::uint64_t entry) {
        TestCall call(fmt::format(R"({{"id":"a","op":"attention.cleared","since":{}}})", entry));
        return testing::textOf(replyClearedAttention(call, *store, session.host));
    };
    const std::string begin = R"({"id":"a","ok":true,"host":")" + host + R"(","cleared":[)";
    EXPECT_EQ(since(0), begin + R"(],"next":0,"complete":true,"more":false})");

    // Each attention is settled right after it was added, which gives the log the entries 1 and 2.
    for (Byte key = 1; key <= 2; ++key) {
        insertAttention(*store, session, AttentionTopic::Question, {key}, 1).value();
        clearAttention(*store, {.resolution = AttentionResolution::Answered}, {key}).value();
    }
    const std::string all = since(0);
    EXPECT_EQ(testing::faultOfClearedPage(all, 0), "");
    EXPECT_TRUE(all.starts_with(begin + R"({"attention_id":1,"target":)" + json::toText(reference).value() +
                                R"(,"resolution":"answered","by":null,"at":)"))
        << all;
    EXPECT_TRUE(all.ends_with(R"("sequence":2}],"next":2,"complete":true,"more":false})")) << all;

    // Copies an entry to the sequence 300 and then deletes the earlier ones, which leaves a log
    // whose beginning is gone.
    store->execute("INSERT INTO attention_cleared SELECT 300,attention,session,incarnation,resolution,device,at FROM "
                   "attention_cleared WHERE sequence=1")
        .value();
    store->execute("DELETE FROM attention_cleared WHERE sequence<300").value();
    const std::string reset = begin + R"(],"next":300,"complete":false,"more":false})";
    // After 298 the entry 299 would follow, which is gone, so the client can't be told everything.
    // 301 lies beyond the newest entry. Both get an empty list and 300 to go on from.
    EXPECT_EQ(since(298), reset);
    EXPECT_EQ(since(301), reset);
    // The entry right after 299 is still there, so nothing was missed.
    EXPECT_TRUE(since(299).ends_with(R"("next":300,"complete":true,"more":false})"));
    store->execute("DELETE FROM attention_cleared").value();
    // An emptied log doesn't reset a client that had already seen the last entry.
    EXPECT_EQ(since(300), begin + R"(],"next":300,"complete":true,"more":false})");
}

} // namespace
} // namespace korvo::host
