/*
 * Sends commands through HostCommands to a running daemon and compares what became of them: the
 * result the caller gets, the command saved in the app's store, and the number of prompts the
 * agent has answered. A BreakingRoad wraps real connections and cuts them at a chosen point, which
 * decides whether the saved state is Failed or Uncertain. An uncertain command is then settled by
 * lookUp, or sent again under the same id.
 */
#include "client/host/HostCommands.h"

#include "client/host/LocalConnection.h"
#include "client/host/OwnerQuestion.h"
#include "client/host/testing/Awaited.h"
#include "client/store/testing/AppStoreTest.h"
#include "core/protocol/SessionPages.h"
#include "tests/testing/AgentScripts.h"
#include "tests/testing/RunningHost.h"

#include <gmock/gmock.h>

// Commands of the app on their way to a real daemon and its agents, with the app's own database.
namespace korvo {
namespace {

using State = core::Delivery::State;
using protocol::Method;
using testing::awaited;
using testing::RunningHost;

// To a real host, over connections that break at the first command: before a byte has left, on the way, or instead of its
// reply.
class BreakingRoad final : public HostRoad {
public:
    // With request the command is dropped and left isn't called; with way it is dropped as well,
    // but left is called as if it had gone out; with reply it really goes to the host, and what
    // comes back is turned into a disconnection.
    enum class At { request, way, reply };

    BreakingRoad(SocketLoop& loop, std::string path, At at) : road_(loop, std::move(path)), at_(at) {}

    Task<std::unique_ptr<HostConnection>> connect() override
    {
        co_return std::make_unique<Connection>(co_await road_.connect(), at_);
    }

private:
    class Connection final : public HostConnection {
    public:
        Connection(std::unique_ptr<HostConnection> real, At at) : real_(std::move(real)), at_(at) {}

        void listen(Listener listener) override
        {
            // Kept first, since the handlers given to the real connection below take closed from
            // it and call received on it.
            listener_ = std::move(listener);
            real_->listen({.received =
                               [this](HostMessage message) {
                                   if (isCommand_)
                                       return fail();
                                   listener_.received(std::move(message));
                               },
                           .closed = listener_.closed});
        }
        void send(ByteVector envelope, std::function<void()> left) override
        {
            // Decided anew for each envelope, so questions that aren't commands pass unharmed.
            isCommand_ = asText(envelope).contains(R"("command_id")");
            // Posted, not called at once, so that send has returned before its caller hears of
            // left or the end.
            if (isCommand_ && at_ != At::reply)
                return Loop::current().post([this, left = std::move(left)] {
                    if (at_ == At::way)
                        left();
                    fail();
                });
            real_->send(std::move(envelope), std::move(left));
        }
        void hold(bool holds) override { real_->hold(holds); }

    private:
        void fail()
        {
            // A copy, because closed may let go of this connection and of listener_ with it.
            const auto closed = listener_.closed;
            closed(Error::Disconnected);
        }

        const std::unique_ptr<HostConnection> real_;
        const At at_;
        Listener listener_;
        bool isCommand_ = false;
    };

    LocalRoad road_;
    const At at_;
};

class HostCommandsTest : public testing::AppStoreTest {
protected:
    void SetUp() override
    {
        AppStoreTest::SetUp();
        host.serve();
        host.startAcp(testing::greeter(), R"(,"data":"Hi")");
        host.activityUntil("Hello 1");
        // Idle, so the next message is the agent's second prompt and is answered with Hello 2.
        host.statusUntil(R"("session_state":"idle")");
    }

    Result<HostCommands::Sent> say(HostClient& to, const Uuid& id, bool isAgain = false)
    {
        // A new HostCommands for each call, so it brings no memory of its own of earlier sends.
        HostCommands commands(to, **store);
        return awaited<HostCommands::Sent>([&] {
            return commands.sendMessage({.target = host.session(), .text = "Again"}, {.id = id, .isAgain = isAgain});
        });
    }

    std::optional<SavedCommand> saved(const Uuid& id)
    {
        return store->wait((**store).read([=](Store& from) { return journal::findCommand(from, id); })).value();
    }

    Result<HostCommands::Found> lookUp(SavedCommand command)
    {
        HostCommands commands(client, **store);
        return awaited<HostCommands::Found>([&] { return commands.lookUp(std::move(command)); });
    }

    // How often the agent was told something since its first prompt.
    bool hasHeard(int prompts)
    {
        const std::string history = host.history();
        const auto has = [&](int prompt) { return history.contains(fmt::format("Hello {}", prompt)); };
        // For prompts = 1 Hello 2 has to be there and Hello 3 not: Hello 1 answered the prompt of
        // SetUp, and a command delivered twice would bring Hello 3.
        return has(prompts + 1) && !has(prompts + 2);
    }

    RunningHost host;
    LoopThread thread;
    HostClient client{thread, host.socket()};
    const Uuid id = Uuid::draw(systemRandom()).value();
};

TEST_F(HostCommandsTest, ReachTheAgentOnceAndLeaveTheirReceipt)
{
    const auto sent = say(client, id);
    ASSERT_TRUE(sent) << errorName(sent.error());
    ASSERT_TRUE(sent->reply) << sent->reply.refusal().code;
    EXPECT_EQ(sent->command.delivery.state, State::Dispatched);
    EXPECT_EQ(saved(id), sent->command);
    host.activityUntil("Hello 2");

    EXPECT_EQ(say(client, id).error(), Error::AlreadySent);
    host.stop(); // as the host does with idle connections, too
    host.serve();
    EXPECT_TRUE(hasHeard(1));
}

TEST_F(HostCommandsTest, FailWhenTheHostRefusesOrIsAway)
{
    HostCommands commands(client, **store);
    const auto refused = awaited<HostCommands::Sent>([&] {
        return commands.send({.op = Method::HostRename, .name = ""}, {.id = id});
    });
    // A refusal is a reply, so sending itself succeeds; the saved command is marked Failed.
    ASSERT_TRUE(refused) << errorName(refused.error());
    EXPECT_EQ(refused->reply.refusal().code, "InvalidComputerName");
    EXPECT_EQ(saved(id)->delivery.state, State::Failed);

    host.crash();
    const Uuid other = Uuid::draw(systemRandom()).value();
    // Without a connection nothing is written to the store either, so there is no command to look
    // up later.
    EXPECT_EQ(say(client, other).error(), Error::HostUnavailable);
    EXPECT_FALSE(saved(other));
}

TEST_F(HostCommandsTest, AreFailedUntilTheirLastByteHasLeftAndThenUncertain)
{
    HostClient unheard(thread, std::make_unique<BreakingRoad>(thread, host.socket(), BreakingRoad::At::request));
    EXPECT_EQ(say(unheard, id).error(), Error::Disconnected);
    EXPECT_EQ(saved(id)->delivery.state, State::Failed);

    const Uuid other = Uuid::draw(systemRandom()).value();
    HostClient deaf(thread, std::make_unique<BreakingRoad>(thread, host.socket(), BreakingRoad::At::reply));
    EXPECT_EQ(say(deaf, other).error(), Error::Disconnected);
    ASSERT_EQ(saved(other)->delivery.state, State::Uncertain);
    EXPECT_EQ(say(client, other).error(), Error::AlreadySent) << "by itself nothing goes out again";

    // The next start of the app finds the truth.
    restart();
    // The host did carry out the command whose reply was lost, so it knows the id, and the saved
    // state goes from Uncertain to Dispatched.
    const auto found = lookUp(*saved(other));
    ASSERT_TRUE(found) << errorName(found.error());
    EXPECT_TRUE(found->isKnown);
    EXPECT_EQ(found->command.delivery.state, State::Dispatched);
    EXPECT_EQ(saved(other), found->command);
    host.activityUntil("Hello 2");
    // Only the command with the id other counts here: the one before it never left.
    EXPECT_TRUE(hasHeard(1));
}

TEST_F(HostCommandsTest, WaitForTheOwnerWhileAllElseGoesOn)
{
    host.stop();
    host.serve({"--owner-proof", "required"});
    // Hands the question over from the handler, wherever that runs; a promise takes one value, so
    // a second question would throw.
    std::promise<std::shared_ptr<OwnerQuestion>> asked;
    client.confirmOwnerActions([&](std::shared_ptr<OwnerQuestion> question) { asked.set_value(std::move(question)); });
    HostCommands commands(client, **store);
    // On its own thread, because awaited blocks until the command is done, and that needs the
    // question settled below.
    auto renamed = std::async(std::launch::async, [&] {
        return awaited<HostCommands::Sent>(
            [&] { return commands.send({.op = Method::HostRename, .name = "desk"}, {.id = id}); });
    });
    const std::shared_ptr<OwnerQuestion> question = asked.get_future().get();
    EXPECT_THAT(question->phrase, ::testing::HasSubstr("desk"));
    EXPECT_GT(question->expiresIn.count(), 0);
    EXPECT_TRUE(awaited<HostReply<protocol::SessionList<>>>(
        [&] { return client.ask<protocol::SessionList<>>({.op = Method::SessionList}); }));

    question->withdraw();
    const auto sent = renamed.get();
    ASSERT_TRUE(sent) << errorName(sent.error());
    EXPECT_EQ(sent->reply.refusal().code, "OwnerConfirmationWithdrawn");
    EXPECT_EQ(saved(id)->delivery.state, State::Failed);
}

TEST_F(HostCommandsTest, MayBeSentAgainWhenTheHostNeverHadThem)
{
    HostClient broken(thread, std::make_unique<BreakingRoad>(thread, host.socket(), BreakingRoad::At::way));
    EXPECT_EQ(say(broken, id).error(), Error::Disconnected);
    const SavedCommand lost = *saved(id);
    // left was called, so the app can't tell that the host got nothing.
    EXPECT_EQ(lost.delivery.state, State::Uncertain);
    const auto found = lookUp(lost);
    ASSERT_TRUE(found) << errorName(found.error());
    // A command that the host doesn't know stays saved as it was, still Uncertain; it goes out
    // again only when isAgain asks for it.
    EXPECT_FALSE(found->isKnown);
    EXPECT_EQ(found->command, lost);

    EXPECT_EQ(say(client, id).error(), Error::AlreadySent);
    const auto sent = say(client, id, true);
    ASSERT_TRUE(sent) << errorName(sent.error());
    EXPECT_EQ(sent->command.delivery.state, State::Dispatched);
    EXPECT_EQ(say(client, id, true).error(), Error::AlreadySent) << "now it is known";
    host.activityUntil("Hello 2");
    EXPECT_TRUE(hasHeard(1));
}

} // namespace
} // namespace korvo
