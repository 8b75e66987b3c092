/*
 * Plays a user's session with the app against a host that crashes and comes back. The test's own
 * loop does nothing but poll: `until` runs it till a condition holds, while the app works on the
 * `client` and `storage` loops. `open` and `close` build and take down the app around the same
 * database, so one test can start it twice and see what was kept.
 */
#include "app/App.h"

#include "client/observe/WorkLoop.h"
#include "tests/testing/RunningHost.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace korvo {
namespace {

using namespace std::chrono_literals;

// The app without its window, on a running host.
class AppTest : public ::testing::Test {
protected:
    AppTest() { host.serve(); }

    void open()
    {
        saved.emplace(storage, folder / "client/sessions.sqlite");
        client.emplace();
        app.emplace(*client, *saved, App::Places{.hostSocket = host.socket(), .host = {}});
    }
    // Lets the app finish closing on the loop before anything is destroyed. The app goes first
    // because it was built on `*client` and `*saved`.
    void close()
    {
        Tasks tasks;
        tasks.start([](App& app, WorkLoop& loop) -> Task<> {
            (void)co_await outcome(app.close());
            loop.stop();
        }(*app, loop));
        loop.run();
        app.reset();
        client.reset();
        saved.reset();
    }

    // Asks every 10 ms, at most 3000 times, so it gives up after about 30 seconds of pauses. The
    // condition is asked once more at the end, so it must bear being called again after it has
    // held.
    void until(std::function<bool()> happened)
    {
        Tasks tasks;
        // What the coroutine needs comes as parameters, which live in its frame. Captures would be
        // gone with the temporary lambda after this statement, before the loop has run.
        tasks.start([](AppTest& self, std::function<bool()> happened) -> Task<> {
            for (int tries = 0; tries < 3000 && !happened(); ++tries)
                co_await pause(10ms);
            EXPECT_TRUE(happened()) << self.shown();
            self.loop.stop();
        }(*this, std::move(happened)));
        loop.run();
    }
    std::string shown() const
    {
        std::string all = app->screen.doing() + ' ' + app->screen.composer.notice() + ' ' + app->screen.composer.text();
        for (const ThreadRowPointer& row : app->screen.thread.rows())
            all += fmt::format("\n{}: {}", nameOf(row->kind), row->text());
        return all;
    }

    // The row that shows these words, or what the agent asks now.
    ThreadRowPointer find(const std::function<bool(const ThreadRow&)>& fits) const
    {
        for (const ThreadRowPointer& row : app->screen.thread.rows())
            if (fits(*row))
                return row;
        return nullptr;
    }
    ThreadRowPointer asked() const
    {
        return find([](const ThreadRow& row) { return row.kind == ThreadRow::Kind::Request && row.isPending(); });
    }
    int count(std::string_view words) const
    {
        return static_cast<int>(std::ranges::count_if(app->screen.thread.rows(), [&](const auto& row) {
            return row->kind == ThreadRow::Kind::You && row->text() == words;
        }));
    }

    testing::TemporaryFolder folder;
    testing::RunningHost host;
    WorkLoop loop;
    LoopThread storage;
    std::optional<SavedData> saved;
    std::optional<LoopThread> client;
    std::optional<App> app;
};

TEST_F(AppTest, TalksWithAnAgentAndKeepsWhatIsTyped)
{
    open();
    until([&] { return app->isLive(); });
    app->newSession.choose("practice");
    app->newSession.start();
    ThreadRowPointer approval, question;
    until([&] { return (approval = asked()) != nullptr; });
    app->screen.decisions().allow(approval->id);
    // The approval may still be pending for a moment after it is allowed, so only a request with
    // another id counts as the question.
    until([&] { return (question = asked()) && question->id != approval->id; });
    app->screen.decisions().choose(question->id, 0);
    until([&] { return app->screen.doing() == "idle"; });

    host.crash();
    // Without waiting for the loss, the next wait could be met by the old connection.
    until([&] { return !app->isLive(); });
    host.serve();
    until([&] { return app->isLive(); });

    app->screen.composer.text = "Thank you";
    app->screen.composer.press();
    // Exactly one row must have these words, so a message shown twice fails as well as a lost one.
    until([&] { return count("Thank you") == 1 && app->screen.composer.text().empty(); });
    app->screen.composer.text = "Half a sen";
    // Taken before `close`, which destroys the app and its sidebar.
    const std::string session = app->sidebar.selected();
    close();

    host.crash();
    open(); // what was saved is there without a host
    host.serve();
    until([&] { return app->isLive(); });
    app->open(session);
    until([&] { return app->screen.composer.text() == "Half a sen" && count("Thank you") == 1; });
    close();
}

} // namespace
} // namespace korvo
