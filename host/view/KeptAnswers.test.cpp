/*
 * Drives a `KeptAnswers` with invented times, real workers and a `disk` semaphore that holds each
 * search back until a test releases it. `ask` puts one question at a given time and turns the
 * outcome into text: the answer, the milliseconds left to wait, or "does without". `letRead` lets
 * searches finish and runs the loop until `arrived` is set.
 */
#include "host/view/KeptAnswers.h"

#include "base/EventLoop.h"
#include "host/request/testing/TestCall.h"

#include <gtest/gtest.h>
#include <semaphore>

namespace korvo::host {
namespace {

constexpr std::int64_t start = seconds(100);

class KeptAnswersTest : public ::testing::Test {
protected:
    KeptAnswersTest()
    {
        workers.emplace(*loop);
        answers.emplace(
            *workers,
            [this](const std::string& question) {
                disk.acquire();
                // The running number tells a kept answer from one that was looked for again.
                return fmt::format("{} {}", question, ++found);
            },
            seconds(60), [this] { arrived = true; });
    }

    // The answer, or for how many milliseconds more a request waits for it that came at `since`.
    std::string ask(const std::string& question, std::int64_t now, std::int64_t since)
    {
        testing::TestCall call(R"({"id":"a","op":"session.list"})");
        call.call.now.monotonic = now;
        call.call.waitingSince = since;
        AnswerWait wait(call.call);
        const std::string* const answer = answers->find(question, wait);
        if (answer)
            return *answer;
        return wait.isWorthwhile() ? fmt::format("waits {}", (wait.until() - now) / 1'000'000) : "does without";
    }
    std::string ask(const std::string& question, std::int64_t now) { return ask(question, now, now); }

    void letRead(int questions)
    {
        disk.release(questions);
        arrived = false;
        while (!arrived)
            loop->pass(seconds(10)).value();
    }

    const std::unique_ptr<EventLoop> loop = EventLoop::open(systemClock()).value();
    std::counting_semaphore<> disk{0};
    int found = 0;
    bool arrived = false;
    std::optional<KeptAnswers<std::string>> answers;
    std::optional<Workers> workers; // goes first
};

TEST_F(KeptAnswersTest, AreWaitedForOnceAndNotLong)
{
    EXPECT_EQ(ask("a", start), "waits 250");
    EXPECT_EQ(ask("a", start + milliseconds(100), start), "waits 150");
    // By itself b may be waited for until 350 ms, but this request came at 0 and gives up at 250,
    // so 150 are left.
    EXPECT_EQ(ask("b", start + milliseconds(100), start), "waits 150") << "no longer for a second question";
    EXPECT_EQ(ask("a", start + milliseconds(250), start), "does without");
    EXPECT_EQ(ask("a", start + seconds(5)), "does without") << "its disk hangs";
    // b was asked while a was being looked for, so it goes in a second round, and `arrived` is set
    // only after both.
    letRead(2);
    EXPECT_EQ(ask("a", start + seconds(6)), "a 1");
    EXPECT_EQ(ask("b", start + seconds(6)), "b 2");
}

TEST_F(KeptAnswersTest, ServeWhileNewOnesAreLookedFor)
{
    ask("a", start);
    letRead(1);
    EXPECT_EQ(ask("a", start + seconds(59)), "a 1");
    // At 60 seconds the answer is due again: the old one still serves, and this call starts the
    // next search.
    EXPECT_EQ(ask("a", start + seconds(60)), "a 1");
    letRead(1);
    EXPECT_EQ(ask("a", start + seconds(61)), "a 2");
}

} // namespace
} // namespace korvo::host
