/*
 * Checks what replyCommandReceipt answers for commands written straight into the store, as time
 * passes and as different requesters ask. `add` puts a row in place; `receipt` sends a request
 * with a shifted clock and turns the outcome into text, either the reply or how long it would
 * wait. The tests then change a command's state, the id in `inFlight` or the grants, and ask
 * again.
 */
#include "host/view/CommandReceipt.h"

#include "host/request/CommandJournal.h"
#include "host/request/testing/TestCall.h"
#include "host/session/testing/SessionTest.h"

#include <gmock/gmock.h>

namespace korvo::host {
namespace {

using ::testing::HasSubstr;
using testing::TestCall;

// Expected both for an id that has no command and for a command that doesn't concern whoever asks,
// so that the two can't be told apart.
constexpr std::string_view unknown = R"({"id":"a","ok":true,"state":"not_found"})";

class CommandReceipts : public testing::SessionTest {
protected:
    void add(std::string_view id, const core::SessionTarget& session, std::string_view op, std::string_view state)
    {
        store->execute("INSERT INTO commands(id,digest,session,incarnation,op,state) VALUES(?,x'',?,?,?,?)", id,
                       session.session.text(), session.incarnation.text(), op, state)
            .value();
    }

    // The reply, or until when it waits, in milliseconds since the request came.
    std::string receipt(std::string_view id, const Requester& by = {}, std::uint32_t wait = 0, std::int64_t waited = 0)
    {
        TestCall call(fmt::format(R"({{"id":"a","op":"command.receipt","command_id":"{}","wait_ms":{}}})", id, wait),
                      by);
        const std::int64_t since = call.call.now.monotonic;
        call.call.waitingSince = since;
        // The clock counts nanoseconds: with `waited` at 2'999 the request looks as if it came
        // 2.999 seconds ago, without the test having to sleep.
        call.call.now.monotonic += waited * 1'000'000;
        const auto answer =
            replyCommandReceipt(call, *store, commands, [&](std::string_view other) { return other == inFlight; });
        if (answer && answer->waitsUntil())
            return fmt::format("waits {}", (*answer->waitsUntil() - since) / 1'000'000);
        return testing::textOf(answer);
    }

    const core::SessionTarget own = addSession(1);
    const core::SessionTarget other = addSession(2);
    CommandJournal commands{*store, own.host};
    std::string inFlight;
};

TEST_F(CommandReceipts, ComeWhenTheCommandIsSettledOrTimeIsUp)
{
    add("one", own, "session.message", "pending");
    EXPECT_THAT(receipt("one"), HasSubstr(R"("state":"pending")"));
    EXPECT_EQ(receipt("one", {}, 500), "waits 500");
    // The limit of three seconds counts from when the request came, not from now: after 2'999 ms
    // the answer is still due at 3000.
    EXPECT_EQ(receipt("one", {}, 10'000, 2'999), "waits 3000");
    EXPECT_THAT(receipt("one", {}, 10'000, 3'000), HasSubstr(R"("state":"pending")"));
    setCommandState(*store, "one", CommandState::Dispatched).value();
    EXPECT_THAT(receipt("one", {}, 500), HasSubstr(R"("state":"dispatched")"));

    EXPECT_EQ(receipt("two", {}, 500), unknown);
    // The store has no row for this id, so the callback alone keeps the answer from being
    // not_found. When the wait is over there is still no state to tell, and an error comes
    // instead.
    inFlight = "two";
    EXPECT_EQ(receipt("two", {}, 500), "waits 500");
    EXPECT_EQ(receipt("two", {}, 500, 500), "PublicationPending");
}

TEST_F(CommandReceipts, LookLikeNoneToThoseWhomTheyDontConcern)
{
    add("own", own, "session.message", "dispatched");
    add("other", other, "session.message", "pending");
    const Requester agent{.agent = AgentIdentity{own.session, own.incarnation}, .limited = true};
    EXPECT_THAT(receipt("own", agent), HasSubstr("dispatched"));
    // Answered at once in spite of the wait it asks for, since waiting would give away that the
    // command exists.
    EXPECT_EQ(receipt("other", agent, 500), unknown);
    recordDeliveredGrant(*store, "other", {own.session.text(), "grant", "rule"}).value();
    EXPECT_THAT(receipt("other", agent), HasSubstr("pending")) << "a grant let it out of the tree";

    RemoteDevice device{.isAuthenticated = true};
    const Requester issuer{.road = Requester::Road::remote, .device = device};
    device.key.fill(1);
    const Requester stranger{.road = Requester::Road::remote, .device = device};
    add("ship", own, "repo.ship", "dispatched");
    store->execute("INSERT INTO admin_results VALUES('ship',?,'{}')", std::string(64, '0')).value();
    // One device gets the stored result as `ship`, while the other is told not_found of the same
    // dispatched command.
    EXPECT_THAT(receipt("ship", issuer), HasSubstr(R"("ship":{})"));
    EXPECT_EQ(receipt("ship", stranger), unknown);
}

} // namespace
} // namespace korvo::host
