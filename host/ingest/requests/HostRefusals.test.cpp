/*
 * Checks refusals by the rows that they leave in provider_requests. add() inserts a request
 * directly, refuse() refuses one with the reason "no", and the tests then read back state,
 * decision and order.
 */
#include "host/ingest/requests/HostRefusals.h"

#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

class HostRefusals : public testing::SessionTest {
protected:
    void add(std::string_view id, std::string_view state = "pending")
    {
        store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input,state) "
                       "VALUES(?,?,?,'approval','{}',?)",
                       session.session.text(), session.incarnation.text(), id, state)
            .value();
    }
    Outcome refuse(const ProviderRecord& request)
    {
        return refuseProviderRequest(*store, session, "/p", request, "no");
    }

    const core::SessionTarget session = addSession(1);
};

TEST_F(HostRefusals, WaitBehindThoseBeforeThem)
{
    for (const std::string_view id : {"r1", "r2", "r3"})
        add(id);
    add("r4", "handled");
    ProviderRecord request{.provider = AgentKind::Claude, .kind = ProviderRecordKind::Approval, .data = {"{}"}};
    // The rows start as 1 to 4. Refusing r2 moves it to 5 and then r1 to 6, while r4 is handled
    // already and stays, which gives the order r3, r4, r2, r1.
    for (const std::string_view id : {"r2", "r1", "r4"}) {
        request.requestId = id;
        refuse(request).value();
    }
    // The last column is 1 when the decision holds the row's own id and the reason.
    EXPECT_EQ(rows("SELECT id,state,decision LIKE '%\"request_id\":\"' || id || '\"%\"message\":\"no\"%' FROM "
                   "provider_requests ORDER BY rowid"),
              "r3|pending|0\nr4|handled|0\nr2|refused|1\nr1|refused|1");

    // An ACP id needs n: or s: in front, so no reply can be built for r3, and its row must not
    // change.
    request = {.provider = AgentKind::Acp, .kind = ProviderRecordKind::Approval, .requestId = "r3", .data = {"{}"}};
    EXPECT_EQ(refuse(request).error(), Error::InvalidIdentifier);
    EXPECT_EQ(rows("SELECT state FROM provider_requests WHERE id='r3'"), "pending") << "a refusal without a reply";
}

TEST_F(HostRefusals, NeedNoReplyToAQuestionThatAPromptAnswers)
{
    add("a:1");
    // The mode in the data marks a followup question, so the decision stays empty.
    refuse({.provider = AgentKind::Codex,
            .kind = ProviderRecordKind::Question,
            .requestId = "a:1",
            .data = {R"({"korvoQuestionMode":"followup"})"}})
        .value();
    EXPECT_EQ(rows("SELECT state,decision FROM provider_requests"), "refused|");
}

} // namespace
} // namespace korvo::host
