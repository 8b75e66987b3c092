/*
 * Drives the window's Decisions and Composer against a running daemon and a scripted agent. A
 * decision is held in the window for a while before it goes out, so the tests move the window's
 * clock themselves. Answers travel on the client's thread to the daemon and on to the agent, and
 * what comes of them returns in the conversation's snapshot, which until() shows to Decisions
 * again and again. A test calls begin() first and then request(), which waits for the agent's
 * question and returns the id that later calls need.
 */
#include "app/SavedData.h"
#include "app/composer/Composer.h"
#include "app/requests/Decisions.h"
#include "client/observe/SocketLoop.h"
#include "client/observe/WorkLoop.h"
#include "tests/testing/RunningHost.h"

#include <csignal>
#include <fmt/format.h>
#include <future>
#include <gmock/gmock.h>

namespace korvo {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using testing::RunningHost;
using Phase = Decisions::Phase;

constexpr std::string_view listens = "<< \"type\":\"user\"\n";

// The number gives both the request id and the tool use id, so 1 becomes r1 and t1. The input is
// pasted as it is and has to be valid JSON.
std::string asks(int number, std::string_view tool, std::string_view input)
{
    return fmt::format(R"(> {{"type":"control_request","request_id":"r{0}","request":{{"subtype":"can_use_tool","tool_name":"{1}","tool_use_id":"t{0}","input":{2}}}}}
)", number, tool, input);
}

// The words are also the uuid and the message id, so they must need no escaping in JSON.
std::string says(std::string_view words)
{
    return fmt::format(R"(> {{"type":"assistant","uuid":"{0}","session_id":"native","message":{{"id":"{0}","role":"assistant","model":"m","content":[{{"type":"text","text":"{0}"}}]}}}}
)", words);
}

// A person before the window, an agent that plays a script, and the real daemon between them. The window's time is passed by
// the test, everybody else takes their own.
class DecisionsTest : public ::testing::Test {
protected:
    void begin(const std::string& script, std::vector<std::string> options = {})
    {
        // The daemon has to serve before an agent can start, and the session has to exist before
        // the conversation can be opened and followed.
        host.serve(std::move(options));
        host.startClaude(std::string(listens) + script, R"(,"data":"Go")");
        client = std::make_shared<HostClient>(thread, host.socket());
        conversation = conversations->open(host.session()).value();
        conversation->follow(client);
    }

    void TearDown() override
    {
        conversations->closeAll(); // or they would still save
        conversation.reset();
        conversations.reset();
        people.reset();
        client.reset();
        window.passTime(1s);
        for (int letsGo = 0; letsGo < 4; ++letsGo) { // of one thing after the other, each on its thread
            for (LoopThread* const one : {&thread, &storage}) {
                // The wait ends when the thread has come as far as this task. Going round both
                // threads several times lets work finish that one of them hands to the other.
                std::promise<void> done;
                (*one)->post([&] { done.set_value(); });
                done.get_future().wait();
            }
        }
    }

    void until(const std::function<bool()>& happened)
    {
        // The limit of 60 seconds is real time, while the window moves on by 1 ms in each round. A
        // held decision therefore also gets nearer to being sent while a test waits here.
        const auto end = std::chrono::steady_clock::now() + 60s;
        while (!happened() && std::chrono::steady_clock::now() < end) {
            window.passTime(1ms);
            decisions.show(conversation, client);
            std::this_thread::sleep_for(1ms);
        }
        // The condition is asked once more after the loop, so it must bear being repeated. A
        // failure ends this function but not the test that called it.
        ASSERT_TRUE(happened());
    }

    // The one that waits now.
    std::string request()
    {
        until([&] { return conversation->snapshot() && !conversation->snapshot()->pending().empty(); });
        return conversation->snapshot()->pending().front()->id;
    }

    void untilSaid(std::string_view words)
    {
        until([&] {
            // The snapshot is used without a check, so a test has to call request() before, which
            // waits until there is one.
            return std::ranges::any_of(conversation->snapshot()->items, [&](const auto& item) { return item->text == words; });
        });
    }

    Phase phase(const std::string& id)
    {
        // Something nobody has decided on has no entry and counts as open. A test that must tell a
        // missing entry from an open one asks states() directly.
        const auto found = decisions.states().find(id);
        return found == decisions.states().end() ? Phase::Open : found->second.phase;
    }

    RunningHost host;
    testing::TemporaryFolder folder;
    WorkLoop window;
    LoopThread thread;
    LoopThread storage;
    SavedData saved{storage, folder / "client/sessions.sqlite"};
    // These are optional so that TearDown can end them in its own order while the threads and the
    // window still exist.
    std::optional<OpenConversations> conversations{std::in_place, thread, saved.conversations()};
    std::shared_ptr<HostClient> client;
    OpenConversations::Handle conversation;
    std::optional<Decisions> people{std::in_place};
    // Refers into people, so it must not be used once TearDown has reset that.
    Decisions& decisions = *people;
};

TEST_F(DecisionsTest, LeaveOnlyWhenNobodyTookThemBack)
{
    begin(asks(1, "Bash", R"({"command":"rm -rf build"})") + "< \"behavior\":\"allow\"\n" + says("removed"));
    const std::string id = request();
    decisions.deny(id);
    EXPECT_EQ(phase(id), Phase::Held);
    // After 3.9 seconds the refusal is still in the window and can be taken back. The 10 seconds
    // after that would be enough to send it if undoing had failed.
    window.passTime(3900ms);
    decisions.undoLatest();
    window.passTime(10s);
    EXPECT_EQ(phase(id), Phase::Open) << "or the agent would have read a refusal";

    decisions.allow(id);
    // While something rests on the decision its time stands still, so 10 seconds don't send it.
    // When that ends, the rounds of until() let the remaining time pass, and the agent reads the
    // approval.
    decisions.rest(id, true);
    window.passTime(10s);
    EXPECT_EQ(phase(id), Phase::Held) << "somebody is about to take it back";
    decisions.rest(id, false);
    untilSaid("removed"); // what destroys something needs its name, too
}

TEST_F(DecisionsTest, AnswerAllQuestions)
{
    begin(asks(1, "AskUserQuestion", R"({"questions":[{"question":"Which?","multiSelect":true,"options":[{"label":"A"},{"label":"B"}]},{"question":"Why?","options":[{"label":"C"}]}]})") +
          R"(< "answers":{"Which?":"B, mine","Why?":"C"})" + "\n" + says("thanks"));
    const std::string id = request();
    // Question 0, option 1, which is B. As this question allows several answers, the person's own
    // words are added to the choice, without the spaces around them: "B, mine".
    decisions.pick(id, 0, 1);
    decisions.write(id, 0, " mine ");
    decisions.answer(id);
    EXPECT_EQ(phase(id), Phase::Open) << "one has no answer yet";
    decisions.write(id, 1, "own words");
    // The second question takes a single answer, so the choice of C replaces "own words" instead
    // of joining them.
    decisions.pick(id, 1, 0); // in their place
    decisions.answer(id);
    // Answers to one question are joined by commas, and questions are set apart by a semicolon.
    // The agent's script checks the same answers again, there under the text of each question.
    EXPECT_EQ(decisions.states().at(id).subject, "B, mine; C");
    untilSaid("thanks");
}

TEST_F(DecisionsTest, AreNotSentWhenSomebodyElseWasFaster)
{
    begin(asks(1, "Bash", R"({"command":"ls"})") + "< \"behavior\":\"deny\"\n" + says("refused"));
    const std::string id = request();
    decisions.allow(id);
    // Somebody answers through the host while the approval is still held in the window, so the
    // agent reads a refusal.
    EXPECT_THAT(host.tell(R"("op":"session.deny","provider_request_id":"r1")"), HasSubstr("\"ok\":true"));
    untilSaid("refused");
    window.passTime(10s);
    // phase() would also say Open for an entry that is still there, so this looks for the entry
    // itself.
    EXPECT_FALSE(decisions.states().contains(id)) << "neither held nor refused: the conversation says what became of it";
}

TEST_F(DecisionsTest, AreOpenAgainWhenTheHostRefuses)
{
    begin(asks(1, "Bash", R"({"command":"ls"})") + "< \"behavior\":\"deny\"\n" + says("refused"), {"--owner-proof", "required"});
    const std::string id = request();
    decisions.allow(id);
    window.passTime(5s);
    // The approval is held at first, so being open again means that it was sent and came back
    // refused. Its entry stays and carries the reason, and a refusal can still be sent for the
    // same request.
    until([&] { return phase(id) == Phase::Open; });
    EXPECT_NE(decisions.states().at(id).problem, "");
    decisions.deny(id);
    untilSaid("refused");
}

TEST_F(DecisionsTest, CanBeMadeAgainWhenTheyNeverArrived)
{
    // The agent waits for a text that nobody sends, so the request remains open across the crash.
    begin(asks(1, "Bash", R"({"command":"ls"})") + "< never\n");
    const std::string id = request();
    Composer composer(client, saved.database());
    composer.show(std::make_shared<const SessionEntry>(
        SessionEntry{.id = "one", .target = host.session(), .isLive = true, .group = SessionEntry::Group::Working}));
    composer.text = "Then write a test";
    host.daemon().signal(SIGSTOP); // it takes connections, and reads nothing
    composer.press();
    decisions.allow(id);
    window.passTime(5s);
    // The commands go out on the client's thread. Waiting until it has reached this task gives it
    // the chance to hand them to the stopped daemon before that is killed.
    std::promise<void> connected;
    thread->post([&] { connected.set_value(); });
    connected.get_future().wait();
    host.crash();
    // Without a reply neither side can know whether its command arrived, so both have to say so
    // instead of sending it again by themselves.
    until([&] { return composer.isUnconfirmed() && phase(id) == Phase::Unconfirmed; });

    host.serve();
    // Checking asks the new daemon about the old commands. It knows nothing of them, so the text
    // is back for another try, the decision is open, and both tell the person why.
    composer.check();
    decisions.check(id);
    until([&] { return !composer.isUnconfirmed() && phase(id) == Phase::Open; });
    EXPECT_EQ(composer.text(), "Then write a test");
    EXPECT_NE(composer.notice(), "");
    EXPECT_NE(decisions.states().at(id).problem, "");
}

// Beside an agent that waits for a decision, so that its turn goes on.
TEST_F(DecisionsTest, LeaveMessagesInTheQueue)
{
    begin(asks(1, "Bash", R"({"command":"ls"})") + "< never\n");
    // The id isn't needed, but the wait is: the turn must be held up by the question before the
    // message is written.
    request();
    Composer composer(client, saved.database());
    // The composer learns about the session from this entry alone, so the test decides what it
    // sees in the queue.
    const auto show = [&](std::vector<protocol::QueuedInput> queued) {
        composer.show(std::make_shared<const SessionEntry>(SessionEntry{.id = "one",
                                                                        .target = host.session(),
                                                                        .isLive = true,
                                                                        .group = SessionEntry::Group::Working,
                                                                        .queued = std::move(queued)}));
    };
    show({});
    composer.text = "Then write a test";
    EXPECT_EQ(composer.does(), "queue");
    composer.press();
    composer.press(); // it's on its way already
    until([&] { return composer.text().empty(); });
    const std::string queued = testing::memberOf(host.statusUntil("\"queued\":[{"), "queued");
    // The first and the last match are the same place, so the second press hasn't queued the
    // message again.
    EXPECT_EQ(queued.find("Then write"), queued.rfind("Then write")) << queued;

    const std::string command = testing::memberOf(queued, "command");
    // The id comes as raw JSON, and its first and last character are the quotes. The entry shows
    // just "Then" and is marked as truncated, so editing has to fetch the whole text from the
    // host.
    show({{.command = command.substr(1, command.size() - 2), .text = "Then", .truncated = true}});
    composer.edit(0);
    until([&] { return !composer.isSending() && composer.text() == "Then write a test"; });
    // Editing also takes the message out of the host's queue, or it would be sent in its old form
    // as well.
    until([&] { return !host.statusUntil("\"ok\":true").contains("Then write"); });
}

} // namespace
} // namespace korvo
