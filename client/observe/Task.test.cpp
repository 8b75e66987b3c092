/*
 * Steps tasks through a WorkLoop by hand, mostly without real waiting, and checks what they leave
 * in a shared text. Words are added as a task goes on, and a name with a minus when a frame lets
 * go of its locals, so the text shows both the order of the steps and the moment each frame is
 * destroyed. One test uses a second thread and real time.
 */
#include "client/observe/Task.h"
#include "client/observe/WorkLoop.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <thread>

namespace korvo {
namespace {

using namespace std::chrono_literals;

struct Notes {
    std::string text;
    void add(std::string_view word) { text += fmt::format("{} ", word); }
};

// Says when it goes, so that a test sees what a task still held.
struct Held {
    Notes& notes;
    std::string name;
    ~Held() { notes.add("-" + name); }
};

class TaskTest : public testing::Test {
protected:
    Task<std::string> later(std::string text, std::chrono::milliseconds time = 1ms)
    {
        co_await pause(time);
        co_return text;
    }
    Task<std::string> refused()
    {
        const Held held(notes, "refused");
        co_await pause(1ms);
        // The error ends the task here but leaves its frame suspended. So `held` goes only when
        // the waiting side destroys that frame.
        co_await Result<int>(Error::Expired);
        notes.add("never");
        co_return "";
    }

    // Declared before `tasks`, so it is destroyed after them: frames still left at the end write
    // here as they go.
    Notes notes;
    WorkLoop loop;
    Tasks tasks;
};

TEST_F(TaskTest, GoesOnWithValuesAndEndsWithErrors)
{
    const auto work = [this]() -> Task<> {
        const Held held(notes, "work");
        notes.add(co_await later("one") + co_await later("two"));
        // The awaited task is a temporary of this line, so its frame is gone before the next one:
        // "-refused" comes before "Expired".
        const Result<std::string> answer = co_await outcome(refused());
        notes.add(errorName(answer.error()));
        const std::string text = co_await refused();
        notes.add("never");
    };
    tasks.start(work());
    EXPECT_EQ(notes.text, "");
    loop.passTime(1s);
    EXPECT_EQ(notes.text, "onetwo -refused Expired ");
    // Both frames were still suspended at the second refusal. Destroying the outer one first drops
    // the task it awaits, then its own locals.
    tasks.stop();
    EXPECT_EQ(notes.text, "onetwo -refused Expired -refused -work ");
}

TEST_F(TaskTest, NeverGoesOnWithoutItsOwner)
{
    std::optional<Answer<int>> late;
    {
        Tasks owned;
        const auto work = [&]() -> Task<> {
            const Held held(notes, "work");
            notes.add(fmt::format("{}", co_await answered<int>([&](Answer<int> answer) { late.emplace(std::move(answer)); })));
        };
        owned.start(work());
    }
    (*late)(1);
    // Nothing is ready: when the frame went, its wait marked the place as no longer awaited, so
    // the late answer returned without posting.
    loop.runReady();
    EXPECT_EQ(notes.text, "-work ");
}

TEST_F(TaskTest, ThousandsThatEndAtOnceNeedNoStack)
{
    int sum = 0;
    // Ends while it is being begun, so the awaiting side sees the result itself and goes on in its
    // own frame instead of being resumed from inside.
    const auto one = []() -> Task<int> { co_return 1; };
    const auto work = [&]() -> Task<> {
        for (int count = 0; count < 200'000; ++count)
            sum += co_await one();
    };
    tasks.start(work());
    EXPECT_EQ(sum, 200'000);
}

TEST_F(TaskTest, WorksOnAnotherThreadAndComesBack)
{
    std::atomic<Loop*> other = nullptr;
    std::thread thread([&] {
        WorkLoop mine;
        other = &mine;
        mine.run();
    });
    while (!other)
        std::this_thread::yield();

    std::thread::id there;
    const auto work = [&]() -> Task<> {
        const auto here = std::this_thread::get_id();
        const std::string text = co_await on(*other, [&]() -> Task<std::string> {
            there = std::this_thread::get_id();
            co_await pause(1ms);
            co_return "done";
        });
        notes.add(text);
        EXPECT_EQ(std::this_thread::get_id(), here);
        loop.stop();
    };
    tasks.start(work());
    loop.run();
    EXPECT_EQ(notes.text, "done ");
    // Compared before the join, after which the thread object has no id any more.
    EXPECT_EQ(there, thread.get_id());
    static_cast<WorkLoop&>(*other.load()).stop();
    thread.join();
}

} // namespace
} // namespace korvo
