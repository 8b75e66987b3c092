/*
 * Sends `attention.list` requests as JSON to `listAttention` and checks the text of the replies.
 * Sessions, requests and items are written into the store first, most of them through `add` and
 * `addRequest`. Two tests also hand their replies to `faultOfAttentionOverview`, which has to
 * return an empty text.
 */
#include "host/view/AttentionList.h"

#include "base/JsonValue.h"
#include "host/request/OwnerConfirmations.h"
#include "host/session/Access.h"
#include "host/session/Attention.h"
#include "host/session/SessionProcesses.h"
#include "host/view/testing/AppReaders.h"
#include "host/view/testing/SessionViewTest.h"

#include <gmock/gmock.h>

namespace korvo::host {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

class AttentionLists : public testing::SessionViewTest {
protected:
    // `members` is pasted right behind the operation, so it must start with a comma. A refusal
    // comes back as the bare name of its error.
    std::string list(std::string_view members = "", const Requester& by = {})
    {
        return ask(fmt::format(R"({{"id":"a","op":"attention.list"{}}})", members),
                   [this](Call& call) { return listAttention(call, {*store, host, confirmations, access}); }, by);
    }

    void add(const core::SessionTarget& session, AttentionTopic topic, int number, std::int64_t sequence = 5,
             std::optional<std::string_view> request = {})
    {
        // The number fills the first bytes of the key and the rest stays zero, so different
        // numbers give different keys.
        AttentionKey key{};
        std::memcpy(key.value.data(), &number, sizeof number);
        ASSERT_TRUE(insertAttention(*store, session, topic, key, sequence, request));
    }

    // There is always a risk, because without one `AttentionItems` leaves both approval flags
    // unset.
    void addRequest(const core::SessionTarget& session, std::string_view id, std::string_view state,
                    std::string_view command, int approvable, std::string_view input = "{}")
    {
        store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input,state,command_id,risk,approvable,"
                       "summary) VALUES(?,?,?,'approval',?,?,?,'normal',?,'ls')",
                       session.session.text(), session.incarnation.text(), id, input, state, command, approvable)
            .value();
    }

    SessionProcesses processes;
    OwnerConfirmations confirmations;
    const OwnerAppRule ownerApp;
    // Built from the members above, so it has to be declared after them.
    Access access{{*store, host, processes, confirmations, ownerApp}};
};

TEST_F(AttentionLists, ShowEachItemWithItsRequest)
{
    const core::SessionTarget parent = addSession(1);
    const core::SessionTarget session = addSession(2);
    // Makes the first session the root of the second. The reply names it as `root` in item 1, but
    // not in item 2, which belongs to the root itself.
    store->execute("INSERT INTO session_origins(session,origin,root) VALUES(?,'agent',?)", session.session.text(),
                   parent.session.text())
        .value();
    // While this command is dispatched, the uncertain request below reads as "sending".
    store->execute("INSERT INTO commands(id,digest,session,incarnation,op,state) VALUES('c',x'','','','','dispatched')")
        .value();
    addRequest(session, "r", "uncertain", "c", 2);
    add(session, AttentionTopic::Approval, 1, 7, "r");
    // Sequence 0 comes out as 1, and without a request the item shows no state, summary or risk.
    add(parent, AttentionTopic::Failed, 2, 0);
    const std::string reply = list();
    const auto name = [&](const core::SessionTarget& of) {
        return fmt::format(R"({{"host":"{}","session":"{}","incarnation":"{}"}})", host.text(), of.session.text(),
                           of.incarnation.text());
    };
    // There is no row in `grant_reviews`, so the approval carries the reason for an unknown risk.
    // The stored 2 sets both approval flags.
    EXPECT_THAT(reply, HasSubstr(fmt::format(
                           R"("attention":[{{"id":1,"target":{},"kind":"approval","sequence":7,"provider":"claude",)"
                           R"("project":"/home/me/project","provider_request_id":"r","request_state":"sending",)"
                           R"("summary":"ls","risk":"normal",)"
                           R"("risk_reason":"The original host review reason is unavailable.","approvable":true,)"
                           R"("outside_approvable":true,"delivery":"none","root":{}}},)"
                           R"({{"id":2,"target":{},"kind":"failed","sequence":1,"provider":"claude",)"
                           R"("project":"/home/me/project","delivery":"none"}}],"after":0,"total":2,"overview_revision":)",
                           name(session), name(parent), name(parent))));
    EXPECT_THAT(reply, EndsWith(R"("login_revision":0})"));
    EXPECT_EQ(testing::faultOfAttentionOverview(reply, {host}), "");
}

TEST_F(AttentionLists, LetNobodyApproveWhatNobodyCanRead)
{
    const core::SessionTarget session = addSession(1);
    // Thirty arrays inside one another are valid JSON, yet the request must not count as readable.
    // It is stored as approvable from outside, so both flags have to be withdrawn.
    addRequest(session, "r", "pending", "", 2, std::string(30, '[') + std::string(30, ']'));
    add(session, AttentionTopic::Approval, 1, 7, "r");
    EXPECT_THAT(list(), HasSubstr(R"("approvable":false,"outside_approvable":false)"));
}

// The status of a session shows sixteen.
TEST_F(AttentionLists, LetNobodyApproveWhatNoStatusShowsYet)
{
    const core::SessionTarget session = addSession(1);
    // Items get the ids 1 to 17 in step with their requests, so `after` 15 lists r16 and r17, and
    // 16 lists r17 alone.
    for (int number = 1; number <= 17; ++number) {
        const std::string id = fmt::format("r{}", number);
        addRequest(session, id, "pending", "", 2);
        add(session, AttentionTopic::Approval, number, 7, id);
    }
    const auto isApprovable = [&](int after) {
        return list(fmt::format(R"(,"after":{})", after)).contains(R"("approvable":true)");
    };
    // True because of r16, the last of the sixteen.
    EXPECT_TRUE(isApprovable(15));
    EXPECT_FALSE(isApprovable(16));
    // One fewer waits now, which moves r17 from the seventeenth place to the sixteenth.
    store->execute("UPDATE provider_requests SET state='answered' WHERE id='r1'").value();
    EXPECT_TRUE(isApprovable(16));
}

// Pages through a thousand items while each round adds one at the end and settles one from 900 on.
// An id that comes twice fails the insertion into `seen`.
TEST_F(AttentionLists, GiveEachItemOnceWhileOthersComeAndGo)
{
    const core::SessionTarget session = addSession(1);
    constexpr int count = 1'000;
    for (int number = 1; number <= count; ++number)
        add(session, AttentionTopic::Notify, number);
    std::set<std::int64_t> seen;
    std::uint64_t after = 0;
    std::int64_t settled = 0;
    for (int page = 0; page == 0 || after != 0; ++page) {
        // Revision 0 stands for none, so the changes between the pages don't lead to
        // `OverviewChanged`.
        const std::string reply = list(fmt::format(R"(,"after":{},"overview_revision":0)", after));
        ASSERT_EQ(testing::faultOfAttentionOverview(reply, {host, after}), "");
        Arena arena;
        const json::Value tree = json::parse(reply, arena).value();
        for (const json::Value& item : tree.find("attention")->elements())
            EXPECT_TRUE(seen.insert(item.find("id")->integer().value()).second);
        // A reply without `next_after` is the last page and ends the loop.
        after = tree.find("next_after") ? tree.find("next_after")->unsignedInteger().value() : 0;
        add(session, AttentionTopic::Notify, count + 1 + page);
        settled += store->execute("UPDATE attention SET handled=1 WHERE id=?", std::int64_t{900} + page).value();
    }
    // Items from 900 on may be settled before their page comes, so only those below must have been
    // seen.
    for (std::int64_t id = 1; id < 900; ++id)
        EXPECT_TRUE(seen.contains(id));
    // Ids 1 to 899 alone need more than seven pages of 128, so at least eight rounds settle
    // something. This shows that the list did change along the way.
    EXPECT_GT(settled, 5);
}

TEST_F(AttentionLists, TellTheOwnerAloneWhatWaitsForTheirWord)
{
    EXPECT_THAT(list(), Not(HasSubstr("owner_confirmations")));
    ErrorDetail detail;
    ASSERT_TRUE(confirmations.ask({.id = std::string(32, 'a'),
                                   .operation = Method::HostRename,
                                   .phrase = "Rename this computer",
                                   .requester = {.process = {1, 1}, .name = "tool"},
                                   .deadline = 3'500'000'000},
                                  1, detail));
    // The default requester counts as the owner here; a limited one and an agent don't.
    EXPECT_THAT(list(), HasSubstr(R"("login_revision":0,"owner_confirmations":[{"id":"aaaa)"));
    EXPECT_THAT(list("", {.limited = true}), Not(HasSubstr("owner_confirmations")));
    // An agent also goes without `login_revision`, which the others get.
    const std::string ofAgent = list("", {.agent = AgentIdentity{target(1).session, {}}});
    EXPECT_THAT(ofAgent, Not(HasSubstr("login_revision")));
    EXPECT_THAT(ofAgent, Not(HasSubstr("owner_confirmations")));
}

TEST_F(AttentionLists, RefuseAnotherOverviewAndNoCursor)
{
    // The store of this test is new and hasn't come to revision 9999.
    EXPECT_EQ(list(R"(,"overview_revision":9999)"), "OverviewChanged");
    // This is 2 to the power of 63, one more than the largest id the store can hold.
    EXPECT_EQ(list(R"(,"after":9223372036854775808)"), "InvalidCursor");
}

} // namespace
} // namespace korvo::host
