#include "host/session/Attention.h"
#include "host/session/testing/QueryPlans.h"
#include "host/view/AttentionItems.h"
#include "host/view/SessionActivityReply.h"
#include "host/view/SessionList.h"
#include "host/view/SessionStatusReply.h"
#include "host/view/testing/SessionViewTest.h"

namespace korvo::host {
namespace {

using SessionViews = testing::SessionViewTest;

TEST_F(SessionViews, FindEverythingByAnIndexHoweverLargeTheStore)
{
    const core::SessionTarget session = addSession(1);
    ASSERT_TRUE(insertAttention(*store, session, AttentionTopic::Notify, {}, 1));
    testing::QueryPlans plans(*store);
    const std::string target =
        fmt::format(R"("target":{{"host":"{}","session":"{}","incarnation":"{}"}})", host.text(), session.session.text(),
                    session.incarnation.text());
    const std::string_view lists[] = {R"("after":0)", R"("after":0,"overview_revision":0)", R"("name":"01")"};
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

    // The index of what is open is short.
    const std::vector<std::string> shortScans = {"SCAN attention USING INDEX attention_open",
                                                 "SCAN attention USING COVERING INDEX attention_open"};
    EXPECT_GT(plans.expectIndexes(shortScans), 15u);
}

} // namespace
} // namespace korvo::host
