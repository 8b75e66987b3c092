/*
 * Connects several clients to the socket of one daemon and checks that each gets a session's
 * events from its own cursor onwards, without faults. A reader first follows and then reads up to
 * a given cursor, where an empty string means that nothing was wrong. Other tests cover a history
 * whose beginning is gone, a session that is resumed under its followers, and an approval that two
 * clients watch while a third party decides it.
 */
#include "core/testing/EventReader.h"
#include "host/view/testing/AppReaders.h"
#include "host/view/testing/StoredEvents.h"
#include "tests/testing/HostPast.h"

#include <filesystem>
#include <gmock/gmock.h>

// Several clients follow the same agent of a real daemon.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using testing::EventReader;
using testing::LocalClient;
using testing::RunningHost;

TEST(Followers, HearEverythingOnceFromAnAgentThatNeverPauses)
{
    RunningHost host;
    host.serve();
    // The counter is part of the text, so "3000 " in the history at the end shows that the last
    // piece was kept too. The closing "< never" has the agent wait on instead of exiting.
    const std::string script = std::string(RunningHost::acpOpening()) + R"(
        < "method":"session/prompt"
        take id id
        repeat 3000
        > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"${count} "}}}}
        end
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        < never)";
    ASSERT_THAT(host.startAcp(script, R"(,"data":"Go")"), HasSubstr(R"("ok":true)"));
    const core::SessionTarget session = host.session();

    EventReader first(host.socket(), session);
    EXPECT_THAT(first.follow(), HasSubstr(R"("ok":true)"));
    EXPECT_EQ(first.readTo(100), "");
    // Begins where the first reader has got to, so it joins in the middle and relies on the cursor
    // to miss nothing in between.
    EventReader joins(host.socket(), session, first.cursor());
    EXPECT_THAT(joins.follow(), HasSubstr(R"("ok":true)"));
    const std::string status = host.statusUntil(R"("session_state":"idle")");
    // The session is idle by now, so this cursor lies behind the whole turn and is a goal that the
    // three readers can reach.
    const std::uint64_t last = std::stoull(testing::memberOf(status, "cursor"));
    // Starts from the beginning after the turn is over, and so has to get everything from what is
    // stored.
    EventReader catchesUp(host.socket(), session);
    EXPECT_THAT(catchesUp.follow(), HasSubstr(R"("ok":true)"));
    for (EventReader* reader : {&first, &joins, &catchesUp})
        EXPECT_EQ(reader->readTo(last), "");
    EXPECT_THAT(host.history(), HasSubstr("3000 "));
}

TEST(Followers, ReadALongHistoryFromWhereItIsKept)
{
    RunningHost host;
    core::SessionTarget session;
    {
        // The block closes this access to the store before the daemon starts to serve from it.
        testing::HostPast past(host);
        session = past.addSession(1);
        host::testing::storeEvents(past.store(), session, 100'100, asBytes("said"));
        // Of 100 100 events the first 100 go, which leaves 101 to 100 100.
        host::testing::pruneEvents(past.store(), session, 100);
    }
    host.serve();

    EventReader fromTheBeginning(host.socket(), session);
    const std::string refused = fromTheBeginning.follow();
    EXPECT_THAT(refused, HasSubstr(R"("error":"HistoryPruned")"));
    // The refusal itself says where to start again: after 100, so that 101 is the first event to
    // come.
    EventReader reader(host.socket(), session, std::stoull(testing::memberOf(refused, "reset_after")));
    EXPECT_EQ(reader.cursor(), 100u);
    EXPECT_THAT(reader.follow(), HasSubstr(R"("ok":true)"));
    EXPECT_EQ(reader.readTo(100'100), "");
}

TEST(Followers, AreToldOnceThatTheirSessionHasStartedAnew)
{
    RunningHost host;
    host.serve();
    ASSERT_THAT(host.startAcp(std::string(RunningHost::acpOpening()) + R"(<< "session/prompt"
        take id id
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}})",
                              R"(,"data":"Go")"),
                HasSubstr(R"("ok":true)"));
    EventReader reader(host.socket(), host.session());
    EXPECT_THAT(reader.follow(), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"idle")");
    host.tell(R"("op":"session.stop")");
    const std::string ended = host.statusUntil(R"("state":"ended")");
    // Reads everything up to the end of the run. Otherwise the receive below could get a left-over
    // event instead of the message about the new run.
    EXPECT_EQ(reader.readTo(std::stoull(testing::memberOf(ended, "cursor"))), "");

    // The next run finds this in place of its program.
    testing::putStandInAgent(host.project() + "/next", RunningHost::acpReopening());
    // Takes the place of the program of the first agent started here.
    std::filesystem::rename(host.project() + "/next", host.project() + "/agent-1");
    const std::string resumed = host.tell(R"("op":"session.resume")");
    ASSERT_THAT(resumed, HasSubstr(R"("ok":true)"));
    // host.target still names the old run, and that is the target the message has to carry. Its id
    // is null because it answers no request.
    EXPECT_EQ(reader.client.receive()->payload,
              fmt::format(R"({{"id":null,"ok":false,"error":"WrongTarget","target":{}}})", host.target));
    // The connection outlives the lost subscription. As the answer to this request is the very
    // next message, the notice came once and nothing followed it.
    reader.client.send(R"({"id":"b","op":"session.unsubscribe"})");
    EXPECT_EQ(reader.client.receive()->payload, R"({"id":"b","ok":true})") << "and nothing else came";

    host.target = testing::memberOf(resumed, "target");
    EventReader next(host.socket(), host.session());
    EXPECT_THAT(next.follow(), HasSubstr(R"("ok":true)"));
    // The new run has events of its own from 1 on, which the new reader follows from the
    // beginning.
    EXPECT_EQ(next.readTo(1), "");
}

TEST(Followers, HearOfAnApprovalAndOfWhatOneOfThemDecided)
{
    RunningHost host;
    host.serve();
    const std::string script = std::string(RunningHost::acpOpening()) + R"(
        < "method":"session/prompt"
        take id id
        > {"jsonrpc":"2.0","id":7,"method":"session/request_permission","params":{"sessionId":"native","toolCall":{"toolCallId":"tool","title":"Remove x","kind":"execute","rawInput":{"command":"rm x"}},"options":[{"optionId":"yes","name":"Yes","kind":"allow_once"},{"optionId":"no","name":"No","kind":"reject_once"}]}}
        < "id":7
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        < never)";
    LocalClient one(host.socket()), other(host.socket());
    // Skips pages until one holds the part, and checks every page on the way, the skipped ones
    // included.
    const auto pageWith = [&](LocalClient& client, std::string_view part) {
        std::string page;
        while (!page.contains(part)) {
            page = client.receive().value().payload;
            EXPECT_EQ(host::testing::faultOfAttentionPage(page, {host.session().host}), "");
        }
        return page;
    };
    // This client listens before there is an agent; the other comes when it is already started and
    // asks for the bootstrap as well. Both have to see the same approval.
    EXPECT_THAT(one.call(R"({"id":"a","op":"attention.subscribe"})"), HasSubstr(R"("ok":true)"));
    ASSERT_THAT(host.startAcp(script, R"(,"data":"Go")"), HasSubstr(R"("ok":true)"));
    const std::string begin = other.call(R"({"id":"a","op":"attention.subscribe","overview_revision":0,"bootstrap":true})");
    EXPECT_THAT(begin, HasSubstr(R"("bootstrap":{"can_control":true,"id":"a","ok":true,"host":")"));
    EXPECT_EQ(host::testing::faultOfBootstrap(begin, host.session().host), "");
    std::string request;
    // The value keeps its JSON quotes, which is why it goes into the request below without any.
    for (LocalClient* client : {&one, &other})
        request = testing::memberOf(pageWith(*client, R"("kind":"approval")"), "provider_request_id");
    EXPECT_THAT(host.tell(fmt::format(R"("op":"session.approve","provider_request_id":{})", request)),
                HasSubstr(R"("ok":true)"));
    for (LocalClient* client : {&one, &other}) {
        const std::string page = pageWith(*client, R"("resolution":)");
        EXPECT_THAT(page, HasSubstr(R"("resolution":"approved")"));
        EXPECT_THAT(page, Not(HasSubstr(R"("kind":"approval")")));
        // The end of the turn may share a page with the decision or come on a later one. Waiting
        // in the first case would be for a page that may never come.
        if (!page.contains(R"("kind":"finished")"))
            pageWith(*client, R"("kind":"finished")");
    }
}

} // namespace
} // namespace korvo
