/*
 * Drives the queue of owner confirmations with a clock that the tests move by hand, so limits,
 * waits and expiry come out to the second. The fixture's `ask` files a request under a fresh id
 * and keeps that id in `last`, for the `confirm`, `decline`, `withdraw` or `check` that follows.
 * The limits overlap: by process, login session, topmost ancestor, all processes and the whole
 * queue. Each test therefore picks its ids so that just one of them is reached.
 */
#include "host/request/OwnerConfirmations.h"

#include "core/protocol/ErrorDetail.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::int64_t second = 1'000'000'000;

class Confirmations : public ::testing::Test {
protected:
    static ConfirmationRequester process(pid_t id, pid_t session = 1, pid_t ancestor = 0)
    {
        return {.process = {id, 1}, .name = "tool", .session = session, .topAncestor = {ancestor, 0}};
    }

    // "ok", or the error and how many seconds to wait.
    std::string ask(const ConfirmationRequester& requester)
    {
        ErrorDetail detail;
        // Padded to the 32 hexadecimal digits that an id must have. A refused request uses up a
        // number too, and `last` then names one that isn't waiting.
        last = fmt::format("{:032x}", ++count);
        const Outcome asked =
            confirmations.ask({.id = last, .phrase = "Do it", .requester = requester}, now, detail);
        return asked ? "ok" : fmt::format("{} {}", errorName(asked.error()), detail.retryAfter.value_or(0));
    }

    OwnerConfirmations confirmations;
    std::int64_t now = 1'000 * second;
    std::string last;
    int count = 0;
};

TEST_F(Confirmations, AreLimitedForAProcessAndAllAroundIt)
{
    EXPECT_EQ(ask(process(10, 1, 5)), "ok");
    EXPECT_EQ(ask(process(10, 1, 5)), "ok");
    // The first deadline is at 1600 s and the clock now at 1000.5 s: the 599.5 s left are told as
    // 600, rounded up.
    now += second / 2;
    EXPECT_EQ(ask(process(10, 1, 5)), "OwnerConfirmationBusy 600");
    EXPECT_EQ(ask(process(11, 1, 5)), "ok");
    EXPECT_EQ(ask(process(12, 1, 5)), "ok");
    EXPECT_EQ(ask(process(13, 1, 5)), "OwnerConfirmationBusy 600") << "four of a login session";
    EXPECT_EQ(ask(process(14, 2, 5)), "ok");
    EXPECT_EQ(ask(process(15, 3, 5)), "ok");
    EXPECT_EQ(ask(process(16, 4, 5)), "OwnerConfirmationBusy 600") << "six below one ancestor";
    EXPECT_EQ(ask(process(17, 5)), "ok");
    EXPECT_EQ(ask(process(18, 6)), "ok");
    EXPECT_EQ(ask(process(19, 7)), "OwnerConfirmationBusy 600") << "two of all that have none";
    // Six more, each in a session of its own, bring the processes to 6 + 2 + 6 = 14. The device
    // below still gets in, as two of the sixteen places are out of reach for processes.
    for (pid_t id = 20; id < 26; ++id)
        EXPECT_EQ(ask(process(id, id, 6)), "ok");
    EXPECT_EQ(ask(process(30, 30, 7)), "OwnerConfirmationBusy 600") << "fourteen of all processes";
    EXPECT_EQ(ask({.device = "phone"}), "ok");
    now += 600 * second;
    EXPECT_EQ(ask(process(30, 30, 7)), "ok") << "all have expired";
}

TEST_F(Confirmations, HaveRoomAgainWhenTheFirstExpires)
{
    for (std::size_t index = 0; index < OwnerConfirmations::most; ++index) {
        EXPECT_EQ(ask({.device = fmt::format("phone {}", index)}), "ok");
        now += second;
    }
    // Sixteen were asked from 1000 s to 1015 s. It is 1016 s now and the first one ends at 1600 s,
    // which leaves 584.
    EXPECT_EQ(ask({.device = "late"}), "OwnerConfirmationBusy 584");
    now += 584 * second;
    EXPECT_EQ(ask({.device = "late"}), "ok");
}

TEST_F(Confirmations, SlowDownWhoGivesUpAgainAndAgain)
{
    constexpr std::int64_t pauses[] = {0, 0, 0, 5, 10, 20, 30, 30};
    for (const std::int64_t pause : pauses) {
        ASSERT_EQ(ask(process(10 + count, 1, 5)), "ok") << "a new process each time";
        ASSERT_TRUE(confirmations.withdraw(last, now));
        if (pause == 0)
            continue;
        // Process 10 pays for what its neighbours withdrew. Being refused here doesn't lengthen
        // the wait: the next round succeeds exactly when the pause is over.
        EXPECT_EQ(ask(process(10, 1, 5)), fmt::format("OwnerConfirmationBusy {}", pause));
        now += pause * second;
    }
}

TEST_F(Confirmations, EndWithTheOwnersWordForAllOfOneRequester)
{
    int changes = 0;
    confirmations.changed = [&] { ++changes; };
    ASSERT_EQ(ask(process(10, 1, 5)), "ok");
    const std::string first = last;
    ASSERT_EQ(ask(process(11, 1, 5)), "ok");
    const std::string second = last;
    ASSERT_EQ(ask(process(12, 2, 6)), "ok");
    // Asking counts as a change as well. The two that follow are the first decline, which takes
    // `second` along in one call, and the first confirmation; a wrong phrase or a repeated
    // decision adds none.
    EXPECT_EQ(changes, 3);
    EXPECT_EQ(confirmations.confirm(first, "Do", now).error(), Error::OwnerConfirmationMismatch);
    EXPECT_TRUE(confirmations.decline(first, now));
    EXPECT_TRUE(confirmations.decline(first, now)) << "again";
    EXPECT_EQ(confirmations.confirm(second, "Do it", now).error(), Error::OwnerConfirmationDecided);
    EXPECT_TRUE(confirmations.confirm(last, "Do it", now));
    EXPECT_TRUE(confirmations.confirm(last, "Do it", now));
    EXPECT_EQ(changes, 5);
    EXPECT_EQ(ask(process(13, 1, 5)), "OwnerConfirmationBusy 600");
    EXPECT_EQ(confirmations.decline("unknown", now).error(), Error::OwnerConfirmationExpired);
}

TEST_F(Confirmations, AreGoneWithTheirProcessAndAtTheirTime)
{
    ASSERT_EQ(ask(process(::getpid())), "ok"); // which started at another time: the id was used again
    confirmations.sweep(now);
    EXPECT_EQ(confirmations.check(last, {}, now).error(), Error::OwnerConfirmationDeclined);

    ASSERT_EQ(ask({.device = "phone"}), "ok");
    EXPECT_EQ(confirmations.check(last, {1}, now).error(), Error::OwnerConfirmationMismatch);
    EXPECT_EQ(confirmations.check(last, {}, now + OwnerConfirmations::lifetime - 1).error(),
              Error::OwnerConfirmationRequired);
    // The deadline itself is already too late: the last moment to decide is one nanosecond before.
    EXPECT_EQ(confirmations.check(last, {}, now + OwnerConfirmations::lifetime).error(),
              Error::OwnerConfirmationExpired);
}

} // namespace
} // namespace korvo::host
