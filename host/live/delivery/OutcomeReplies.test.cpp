/*
 * Runs the replies on a real event loop and store, but with a clock that is set by hand, so that
 * seconds pass at once. The client records the last thing it was told, and an empty string means
 * that it is still waiting.
 */
#include "host/live/delivery/OutcomeReplies.h"

#include "base/testing/SettableClock.h"
#include "host/request/CommandJournal.h"
#include "host/request/testing/TestCall.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

class ToldClient final : public Answers {
public:
    void answer(const ReplyAddress&, std::string_view reply) override { told = reply; }
    void refuse(const ReplyAddress&, Error error, bool, const ErrorDetail&) override { told = errorName(error); }

    std::string told;
};

using OutcomeRepliesTest = testing::SessionTest;

// An agent program that has to be qualified first can take longer than anybody waits for a start.
TEST_F(OutcomeRepliesTest, TellHowItStandsThreeSecondsAfterThePreparation)
{
    korvo::testing::SettableClock clock;
    const auto loop = EventLoop::open(clock).value();
    CommandJournal commands(*store, target(1).host);
    ToldClient client;
    OutcomeReplies replies(*loop, clock, commands, client);
    testing::TestCall call(R"({"id":"a","op":"session.start","command_id":"c"})");
    // One pass of the loop is needed after the clock has moved, since the timer fires there and
    // not in `advance`.
    const auto toldAfter = [&](std::int64_t milliseconds) {
        clock.advance(milliseconds);
        loop->pass(0).value();
        return client.told;
    };

    replies.waitForPreparation(call.call, "c");
    EXPECT_EQ(toldAfter(20'000), "");
    replies.prepared("c");
    // One millisecond short of the limit, counted from `prepared`. The next one makes it exactly
    // 3,000, which is already late.
    EXPECT_EQ(toldAfter(2'999), "");
    EXPECT_EQ(toldAfter(1), "StorageBusy") << "nothing of it is in the store";
}

} // namespace
} // namespace korvo::host
