/*
 * Stores rows for one session, asks for its activity and compares the reply's text. `activity`
 * builds the request with further members appended and gives back the whole reply or the name of
 * the error; `rest` expects success and cuts off everything up to the end of the target.
 * `addRecords` stores one row under a chosen sequence number, and `record` makes a single record
 * for it.
 */
#include "host/view/SessionActivityReply.h"

#include "host/view/testing/AppReaders.h"
#include "host/view/testing/SessionViewTest.h"

#include <gmock/gmock.h>

namespace korvo::host {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

class SessionActivities : public testing::SessionViewTest {
protected:
    std::string activity(std::string_view members = "")
    {
        return ask(fmt::format(R"({{"id":"a","op":"session.activity","target":{{"host":"{}","session":"{}",)"
                               R"("incarnation":"{}"}}{}}})",
                               host.text(), session.session.text(), session.incarnation.text(), members),
                   [this](Call& call) { return replySessionActivity(call, *store, host); });
    }

    // What follows the session's name in the reply.
    std::string rest(std::string_view members = "")
    {
        const std::string reply = activity(members);
        EXPECT_EQ(testing::faultOfReply(reply), "");
        // The target is the first object in the reply and has no object within, so the first "},"
        // is its end.
        return reply.substr(reply.find("},") + 2);
    }

    void addRecords(std::int64_t last, std::string_view data)
    {
        // First and last sequence are the same here, and the key is made from them, so each row of
        // a test needs its own number.
        store->execute("INSERT INTO provider_records(session,incarnation,key,digest,first_sequence,last_sequence,data) "
                       "VALUES(?,?,?,zeroblob(32),?,?,?)",
                       session.session.text(), session.incarnation.text(), std::to_string(last), last, last, data)
            .value();
    }

    static std::string record(std::string_view kind, std::string_view members = "")
    {
        return fmt::format(R"({{"provider":"claude","kind":"{}"{}}})", kind, members);
    }

    const core::SessionTarget session = addSession(1);
};

TEST_F(SessionActivities, GiveTheLatestRecordsNewestFirst)
{
    addRecords(3, fmt::format("[{},{}]", record("message"), record("turn")));
    // The order b before a and the zero in 2.50 would be lost if the record were parsed and
    // written anew.
    addRecords(9, fmt::format("[{}]", record("status", R"(,"data":{"b":1,"a":[2.50]})")));
    // Row 9 comes before row 3, and within row 3 the later record, "turn", before "message".
    EXPECT_EQ(rest(), fmt::format(R"("activity":[{},{},{}]}})", record("status", R"(,"data":{"b":1,"a":[2.50]})"),
                                  record("turn"), record("message")));
}

TEST_F(SessionActivities, EndEarlyRatherThanGrowTooLarge)
{
    // Each row stays below the 1,048,576 bytes at which a row is refused, so it is the room in the
    // reply that ends the list after two.
    const std::string large = record("message", fmt::format(R"(,"text":"{}")", std::string(900'000, 'x')));
    for (int number = 1; number <= 3; ++number)
        addRecords(number, fmt::format("[{}]", large));
    EXPECT_EQ(rest().size(), fmt::format(R"("activity":[{0},{0}]}})", large).size());
}

TEST_F(SessionActivities, WalkBackPageByPage)
{
    for (int number = 1; number <= 5; ++number)
        addRecords(number * 10, fmt::format("[{}]", record("turn", fmt::format(R"(,"text":"{}")", number))));
    // Rows 50 and 40 fill the page and 30 is the extra one that shows that more follow. From 40
    // the next page has 30 and 20; from 20 there is only 10, and no cursor.
    EXPECT_EQ(rest(R"(,"view":"history","limit":2)"),
              fmt::format(R"("page":[{{"sequence":50,"events":[{}]}},{{"sequence":40,"events":[{}]}}],"next_before":40}})",
                          record("turn", R"(,"text":"5")"), record("turn", R"(,"text":"4")")));
    EXPECT_THAT(rest(R"(,"view":"history","limit":2,"before":40)"), EndsWith(R"("next_before":20})"));
    EXPECT_THAT(rest(R"(,"view":"history","limit":2,"before":20)"), Not(HasSubstr("next_before")));
}

TEST_F(SessionActivities, HaveRoomForOneRowHoweverLarge)
{
    addRecords(1, fmt::format("[{}]", record("turn")));
    addRecords(2, fmt::format("[{}]", record("message", fmt::format(R"(,"text":"{}")", std::string(2'000'000, 'x')))));
    // Row 2 alone is above the 524,288 bytes for a page and is still given. Row 1 no longer fits,
    // so the cursor is 2 and leads to it.
    EXPECT_THAT(rest(R"(,"view":"history")"), EndsWith(R"("next_before":2})"));
    EXPECT_THAT(rest(R"(,"view":"history","before":2)"), HasSubstr(record("turn")));
}

TEST_F(SessionActivities, ShowOnlyWhatWasDoneAndDecided)
{
    // The answered request that the approval names by its id "r"; its state and decision are what
    // the reply adds.
    store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input,state,decision) "
                   "VALUES(?,?,'r','approval','{}','answered','approved')",
                   session.session.text(), session.incarnation.text())
        .value();
    const std::string approval = record("approval", R"(,"request_id":"r")");
    // Of these five, the message and the withdrawn control are left out; the other three keep
    // their order within the row.
    addRecords(1, fmt::format("[{},{},{},{},{}]", record("message"), approval, record("control", R"(,"outcome":"denied")"),
                              record("control", R"(,"outcome":"withdrawn")"), record("tool_call")));
    EXPECT_EQ(rest(R"(,"view":"tools")"),
              fmt::format(R"("page":[{{"sequence":1,"events":[{},{},{}]}}]}})",
                          record("approval", R"(,"request_id":"r","decision_state":"answered","decision":"approved")"),
                          record("control", R"(,"outcome":"denied")"), record("tool_call")));
}

TEST_F(SessionActivities, GiveATerminalsOutput)
{
    store->execute("UPDATE sessions SET provider='terminal'").value();
    // The second event is of another kind and must not show up in the output.
    for (int number = 1; number <= 2; ++number)
        store->execute("INSERT INTO events(session,incarnation,sequence,kind,data) VALUES(?,?,?,?,'QQ==')",
                       session.session.text(), session.incarnation.text(), number, number == 1 ? "terminal" : "lifecycle")
            .value();
    EXPECT_EQ(rest(R"(,"view":"history")"), R"("page":[{"sequence":1,"kind":"terminal","data":"QQ=="}]})");
    // Succeeds with an empty page, although there is output.
    EXPECT_EQ(rest(R"(,"view":"tools")"), R"("page":[]})");
}

TEST_F(SessionActivities, RefuseWhatMakesNoSense)
{
    // Just outside the bounds: a limit goes from 1 to 100, and `before` starts at 1.
    for (const std::string_view members : {R"("limit":0)", R"("limit":101)", R"("before":0)"})
        EXPECT_EQ(activity(fmt::format(R"(,"view":"history",{})", members)), "InvalidCursor") << members;
    EXPECT_EQ(activity(R"(,"view":"changes")"), "WorkspaceBaseUnknown");
}

} // namespace
} // namespace korvo::host
