/*
 * Compares what app clients have in their databases with what agents of a running host wrote. The
 * tests drive the host by commands, wait on its status for the point at which a step is complete,
 * and let a client follow the session until its snapshot has got there. Reopening a database under
 * the same name continues from what an earlier client stored, while a new name begins empty;
 * several checks rest on that difference.
 */
#include "host/view/testing/StoredEvents.h"
#include "tests/testing/AgentScripts.h"
#include "tests/testing/AppClient.h"
#include "tests/testing/HostPast.h"

#include <csignal>
#include <filesystem>
#include <gmock/gmock.h>

// Conversations in the app, as real agents of a running host write them.
namespace korvo {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using testing::AppClient;
using testing::memberOf;
using testing::Program;
using testing::RunningHost;

std::vector<std::string> messagesOf(const ConversationSnapshot& snapshot)
{
    std::vector<std::string> texts;
    for (const ConversationItemPointer& item : snapshot.items)
        if (item->kind == ConversationItem::Kind::Message)
            texts.push_back(item->text);
    return texts;
}

// Copies the items themselves, since two clients hold different pointers and a comparison of those
// would tell nothing.
std::vector<ConversationItem> itemsOf(const ConversationSnapshot& snapshot)
{
    std::vector<ConversationItem> items;
    for (const ConversationItemPointer& item : snapshot.items)
        items.push_back(*item);
    return items;
}

std::uint64_t cursorIn(const std::string& status)
{
    return std::stoull(memberOf(status, "cursor"));
}

// The parameter is meant for Interrupted; tests written with TEST_F have none and must not call
// GetParam.
class ConversationsTest : public ::testing::TestWithParam<std::string> {
protected:
    // The client is gone on return, so the same database can be opened by the next one.
    ConversationSnapshotPointer readUpTo(std::uint64_t cursor, const char* database)
    {
        AppClient app(folder / database, host.socket());
        const auto conversation = app.follow(host.session());
        app.runUntil([&] { return conversation->snapshot() && conversation->snapshot()->cursor >= cursor; });
        return conversation->snapshot();
    }

    RunningHost host;
    const testing::TemporaryFolder folder;
};

class Interrupted : public ConversationsTest {
protected:
    Interrupted()
    {
        host.serve();
        if (GetParam() == "Acp")
            host.startAcp(testing::countingAcpAgent(), R"(,"data":"Go")");
        else
            host.startClaude(testing::countingClaudeAgent(), R"(,"data":"Go")");
    }

    // Each client gets a little further than the one before and dies somewhere else, until one has seen all that there
    // is. The host dies once too.
    void followAndDie()
    {
        // The clients are killed after 1, 2, 4, 8 snapshots and so on, all on the database named
        // killed. The one killed after 2 also sees the host crash.
        for (int snapshots = 1;; snapshots *= 2) {
            const std::uint64_t last = cursorIn(host.statusUntil("cursor"));
            Program client({testing::builtProgram("conversation-client"), host.socket(),
                            hexText(host.session().bytes()), folder / "killed", std::to_string(last)});
            if (snapshots == 2) {
                host.crash();
                host.serve();
            }
            std::optional<std::string> line = "shown";
            for (int snapshot = 0; snapshot < snapshots && line; ++snapshot)
                if ((line = client.readLine()))
                    EXPECT_EQ(*line, "shown");
            // No line means that the client has ended by itself, as it does on reaching last. If
            // the host has written more meanwhile, another round is needed.
            if (!line && cursorIn(host.statusUntil("cursor")) == last)
                return;
            client.signal(SIGKILL);
            client.wait();
        }
    }
};

TEST_P(Interrupted, HaveEverythingOnceInTheEnd)
{
    followAndDie();
    const std::string request = memberOf(host.statusUntil(R"("confirm_label")"), "pending_requests");
    host.tell(fmt::format(R"("op":"session.approve","provider_request_id":{},"confirm":"remove")",
                          memberOf(request, "id")));
    host.statusUntil(R"("session_state":"idle")");
    host.tell(R"("op":"session.message","data":"Well?")");
    host.activityUntil("Yes.");
    const std::uint64_t end = cursorIn(host.statusUntil(R"("session_state":"idle")"));

    // One database was written by many killed clients, the other in a single go; both must hold
    // the same.
    const ConversationSnapshotPointer killed = readUpTo(end, "killed");
    const ConversationSnapshotPointer fresh = readUpTo(end, "fresh");
    EXPECT_THAT(messagesOf(*killed), ElementsAre("Go", testing::countedNumbers(), "It runs.", "Well?", "Yes."));
    EXPECT_EQ(itemsOf(*killed), itemsOf(*fresh));
    EXPECT_EQ(killed->turns, fresh->turns);

    // Without the host it is the same.
    host.stop();
    // Opens the database that readUpTo has filled. The host is stopped, so following can only
    // fail, and the items can come from nowhere but the database.
    AppClient alone(folder / "fresh", host.socket());
    const auto conversation = alone.conversations->open(host.session()).value();
    conversation->follow(alone.host);
    alone.runUntil([&] { return conversation->followEnd().has_value(); });
    EXPECT_EQ(itemsOf(*conversation->snapshot()), itemsOf(*fresh));
    EXPECT_EQ(conversation->followEnd()->reason, FollowEnd::Reason::Failed);
}

// The parameter serves as the test's name too, so it may hold only letters, digits and
// underscores; anything but Acp starts the Claude agent.
INSTANTIATE_TEST_SUITE_P(Conversations, Interrupted, ::testing::Values("Acp", "Claude"),
                         [](const auto& agent) { return agent.param; });

TEST_F(ConversationsTest, GoOnBehindWhatTheHostHasForgotten)
{
    host.serve();
    host.startAcp(testing::greeter(), R"(,"data":"One")");
    // The app stops reading here, so it knows One and Hello 1 and nothing later.
    const std::uint64_t seen = cursorIn(host.statusUntil(R"("session_state":"idle")"));
    const ConversationSnapshotPointer before = readUpTo(seen, "app");

    host.tell(R"("op":"session.message","data":"Two")");
    host.activityUntil("Hello 2");
    const std::uint64_t forgotten = cursorIn(host.statusUntil(R"("session_state":"idle")"));
    host.tell(R"("op":"session.message","data":"Three")");
    host.activityUntil("Hello 3");
    const std::uint64_t end = cursorIn(host.statusUntil(R"("session_state":"idle")"));
    host.stop();
    {
        // The store is changed while the host is stopped, and past is destroyed before it serves
        // again.
        testing::HostPast past(host);
        host::testing::pruneEvents(past.store(), host.session(), static_cast<std::int64_t>(forgotten));
    }
    host.serve();

    const ConversationSnapshotPointer after = readUpTo(end, "app");
    // The first two come from the app's own database, the last two from the host; Two and Hello 2
    // lay between seen and forgotten and are lost to both, which truncated tells.
    EXPECT_THAT(messagesOf(*after), ElementsAre("One", "Hello 1", "Three", "Hello 3"));
    EXPECT_TRUE(after->truncated);
    EXPECT_EQ(testing::lossBetween(before, after), "");
}

TEST_F(ConversationsTest, TellThatTheirSessionHasBegunAnew)
{
    host.serve();
    host.startAcp(testing::greeter(), R"(,"data":"One")");
    host.statusUntil(R"("session_state":"idle")");
    AppClient app(folder / "app", host.socket());
    const auto conversation = app.follow(host.session());
    app.runUntil([&] { return conversation->isFollowed(); });

    host.tell(R"("op":"session.stop")");
    host.statusUntil(R"("state":"ended")");
    testing::putStandInAgent(host.project() + "/next", RunningHost::acpReopening());
    // Renaming puts the new agent in place in one step, without writing into a file that may still
    // be running.
    std::filesystem::rename(host.project() + "/next", host.project() + "/agent-1");
    ASSERT_THAT(host.tell(R"("op":"session.resume")"), HasSubstr(R"("ok":true)"));
    app.runUntil([&] { return conversation->followEnd().has_value(); });
    EXPECT_EQ(conversation->followEnd()->reason, FollowEnd::Reason::BeganAnew);
    EXPECT_EQ(conversation->followEnd()->words(), "");
    // The old conversation stays readable; nothing of the new one is mixed in.
    EXPECT_THAT(messagesOf(*conversation->snapshot()), ElementsAre("One", "Hello 1"));
}

TEST_F(ConversationsTest, HaveAllSlashCommands)
{
    std::string commands;
    // The descriptions alone make 128 times 400, or 51,200 bytes, in a single update.
    for (int i = 0; i < 128; ++i)
        commands +=
            fmt::format(R"({}{{"name":"c{}","description":"{}"}})", i == 0 ? "" : ",", i, std::string(400, 'd'));
    host.serve();
    host.startAcp(fmt::format(
        R"({}> {{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"native","update":{{"sessionUpdate":"available_commands_update","availableCommands":[{}]}}}}}}
        < never)",
        RunningHost::acpOpening(), commands));
    AppClient app(folder / "app", host.socket());
    const auto conversation = app.follow(host.session());
    app.runUntil([&] { return conversation->snapshot() && conversation->snapshot()->slashCommands; });
    EXPECT_EQ(conversation->snapshot()->slashCommands->commands.size(), 128u);
    // The last one in full shows that the end wasn't cut.
    EXPECT_EQ(conversation->snapshot()->slashCommands->commands[127].description, std::string(400, 'd'));
}

} // namespace
} // namespace korvo
