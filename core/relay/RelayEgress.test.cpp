/*
 * Drives the planner with made-up times, so no test has to wait. `Egress` owns the state memory,
 * lets the init function build the planner there, and keeps the last ticket and cancel result for
 * the next step. The tests follow records from offer through plan to complete or cancel, and check
 * spacing, order, the limit of one record a session and the refusals. After a refused time they
 * make a valid call, to see that the state didn't move.
 */
#include "core/relay/RelayEgress.h"

#include "core/StateSizes.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

constexpr std::uint64_t millisecond = 1'000'000;

// Sessions are numbered. Everything goes through the C interface.
class Egress {
public:
    // The planner begins at `now`, so the first batch is due 50 ms after it.
    explicit Egress(std::uint32_t mode, std::uint64_t now = 0)
    {
        EXPECT_EQ(korvo_relay_egress_init(state(), memory.size(), now, mode), 0u);
    }

    korvo_status offer(Byte session, std::size_t length = 33)
    {
        // 33 bytes is the shortest frame. Its header carries the session, which must equal the one
        // passed beside it.
        ByteVector frame(length);
        std::ranges::copy(channelHeader({session}, 0), frame.begin());
        return korvo_relay_egress_offer(state(), memory.size(), ChannelSessionId{session}.data(), frame.data(), length,
                                        &ticket);
    }

    korvo_relay_egress_plan_record plan(std::uint64_t now, bool dispatch = true)
    {
        korvo_relay_egress_plan_record record{};
        EXPECT_EQ(korvo_relay_egress_plan(state(), memory.size(), now, dispatch, &record), 0u);
        return record;
    }

    korvo_status complete(korvo_plan_token batch)
    {
        return korvo_relay_egress_complete(state(), memory.size(), batch.owner, batch.id);
    }

    korvo_status cancel(korvo_plan_token record)
    {
        return korvo_relay_egress_cancel(state(), memory.size(), record.owner, record.id, &cancelled);
    }

    void* state() { return memory.data(); }

    // The state remembers its address, so an `Egress` must stay where it was made. Init also asks
    // for the alignment of 8.
    alignas(8) std::array<Byte, stateSize::relayEgress> memory{};
    korvo_plan_token ticket{};
    std::uint8_t cancelled = 9;
};

TEST(RelayEgress, SendsABatchEveryFiftyMilliseconds)
{
    Egress egress(KORVO_EGRESS_WEBSOCKET, 1'000 * millisecond);
    EXPECT_EQ(egress.plan(1'000 * millisecond).action, KORVO_EGRESS_IDLE);
    ASSERT_EQ(egress.offer(1), 0u);
    ASSERT_EQ(egress.offer(2), 0u);

    auto plan = egress.plan(1'010 * millisecond);
    EXPECT_EQ(plan.action, KORVO_EGRESS_WAIT);
    EXPECT_EQ(plan.deadline, 1'050 * millisecond);
    // Without dispatch nothing is taken and the next time stays as it is, so the same moment can
    // still be used for the send below.
    EXPECT_EQ(egress.plan(1'050 * millisecond, false).action, KORVO_EGRESS_READY);

    plan = egress.plan(1'050 * millisecond);
    EXPECT_EQ(plan.action, KORVO_EGRESS_SEND);
    EXPECT_EQ(plan.count, 2u);
    EXPECT_EQ(plan.bytes, 2 * 37u);
    EXPECT_EQ(plan.tickets[1].id, egress.ticket.id);
    EXPECT_EQ(plan.batch.id, plan.tickets[0].id);

    ASSERT_EQ(egress.offer(3), 0u);
    // The spacing ended at 1,100 ms, so it is the batch still under way that holds this one back.
    EXPECT_EQ(egress.plan(2'000 * millisecond).action, KORVO_EGRESS_BLOCKED);
    EXPECT_EQ(egress.complete(plan.batch), 0u);
    EXPECT_EQ(egress.complete(plan.batch), KORVO_BAD_STATE);
    EXPECT_EQ(egress.plan(2'000 * millisecond).action, KORVO_EGRESS_SEND);
}

TEST(RelayEgress, PutsTheOldestThatFitIntoABatch)
{
    Egress egress(KORVO_EGRESS_HTTP);
    for (Byte session = 1; session <= 5; ++session)
        ASSERT_EQ(egress.offer(session, maximumChannelFrame), 0u);
    const auto first = egress.plan(50 * millisecond);
    EXPECT_EQ(first.count, 3u);
    EXPECT_EQ(first.bytes, 3 * 262'148u);
    ASSERT_EQ(egress.complete(first.batch), 0u);
    ASSERT_EQ(egress.offer(6), 0u); // takes the place of the first, but not its turn

    const auto second = egress.plan(100 * millisecond);
    EXPECT_EQ(second.action, KORVO_EGRESS_SEND) << "over HTTP several batches may be under way";
    ASSERT_EQ(second.count, 3u);
    // Ids 1 to 3 went first. Record 6 sits in the first slot, yet it comes behind 4 and 5, because
    // the ids decide.
    EXPECT_EQ(second.tickets[0].id, 4u);
    EXPECT_EQ(second.tickets[2].id, 6u);
}

TEST(RelayEgress, TakesOneRecordASession)
{
    Egress egress(KORVO_EGRESS_WEBSOCKET);
    ASSERT_EQ(egress.offer(1), 0u);
    const korvo_plan_token first = egress.ticket;
    EXPECT_EQ(egress.offer(1), KORVO_BAD_STATE);
    const auto plan = egress.plan(50 * millisecond);
    EXPECT_EQ(egress.offer(1), KORVO_BAD_STATE) << "while it is under way";
    EXPECT_EQ(egress.cancel(first), 0u);
    // The call succeeds, but 0 says that the record is under way and can't be taken back.
    EXPECT_EQ(egress.cancelled, 0);
    EXPECT_EQ(egress.complete({plan.batch.owner + 1, plan.batch.id}), KORVO_BAD_STATE);
    EXPECT_EQ(egress.complete(plan.batch), 0u);

    for (Byte session = 1; session <= 32; ++session)
        ASSERT_EQ(egress.offer(session), 0u);
    EXPECT_EQ(egress.offer(33), KORVO_TOO_LARGE);
    // The refused offer is expected to leave the ticket alone, so this names the record of session
    // 32 and frees its slot for session 33.
    EXPECT_EQ(egress.cancel(egress.ticket), 0u);
    EXPECT_EQ(egress.cancelled, 1);
    EXPECT_EQ(egress.cancel(egress.ticket), KORVO_BAD_STATE);
    EXPECT_EQ(egress.cancel({egress.ticket.owner, 0}), KORVO_BAD_STATE);
    EXPECT_EQ(egress.offer(33), 0u);
}

TEST(RelayEgress, SpacesHttpRequests)
{
    Egress egress(KORVO_EGRESS_HTTP, 10);
    std::uint64_t start = 0;
    const auto reserve = [&](std::uint64_t now) {
        return korvo_relay_egress_http(egress.state(), egress.memory.size(), now, &start);
    };
    EXPECT_EQ(reserve(10), 0u);
    EXPECT_EQ(start, 10u);
    EXPECT_EQ(reserve(10), 0u);
    EXPECT_EQ(start, 10 + 250 * millisecond);
    EXPECT_EQ(reserve(9), KORVO_MALFORMED);
    // The start itself would fit, but the time 250 ms later doesn't fit into 64 bits. Had the
    // refused time been kept, the 11 below would be too early.
    EXPECT_EQ(reserve(UINT64_MAX - 1), KORVO_TOO_LARGE);
    EXPECT_EQ(reserve(11), 0u) << "a refusal changes nothing";
}

TEST(RelayEgress, RefusesTimesThatCannotBe)
{
    Egress egress(KORVO_EGRESS_WEBSOCKET, 10);
    // The overflow below needs this record: an idle plan computes no next time and would accept
    // UINT64_MAX - 1.
    ASSERT_EQ(egress.offer(1), 0u);
    korvo_relay_egress_plan_record plan;
    const auto planAt = [&](std::uint64_t now) {
        return korvo_relay_egress_plan(egress.state(), egress.memory.size(), now, 1, &plan);
    };
    EXPECT_EQ(planAt(9), KORVO_MALFORMED);
    EXPECT_EQ(planAt(UINT64_MAX - 1), KORVO_TOO_LARGE);
    EXPECT_EQ(planAt(10 + 50 * millisecond), 0u) << "a refusal changes nothing";
    EXPECT_EQ(plan.action, KORVO_EGRESS_SEND);
}

TEST(RelayEgress, RefusesWhatIsNoState)
{
    Egress egress(KORVO_EGRESS_WEBSOCKET);
    const std::size_t size = egress.memory.size();
    korvo_relay_egress_plan_record plan;
    EXPECT_EQ(korvo_relay_egress_plan(nullptr, size, 0, 0, &plan), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_relay_egress_plan(egress.state(), size - 1, 0, 0, &plan), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_relay_egress_plan(egress.state(), size, 0, 2, &plan), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_relay_egress_plan(egress.state(), size, 0, 0, nullptr), KORVO_INVALID_ARGUMENT);
    // The plan would be written into the state and destroy the planner. Offset 600 is a multiple
    // of 8, so alignment isn't the reason for the refusal.
    EXPECT_EQ(korvo_relay_egress_plan(egress.state(), size, 0, 0,
                                      reinterpret_cast<korvo_relay_egress_plan_record*>(egress.memory.data() + 600)),
              KORVO_INVALID_ARGUMENT);
    // Byte for byte the same, but the address in its header is still that of the original.
    alignas(8) auto copy = egress.memory;
    EXPECT_EQ(korvo_relay_egress_complete(copy.data(), size, 1, 1), KORVO_INVALID_ARGUMENT) << "a copied state";

    ByteVector frame(33);
    std::ranges::copy(channelHeader({1}, 0), frame.begin());
    const auto offer = [&](Byte session, std::size_t length) {
        return korvo_relay_egress_offer(egress.state(), size, ChannelSessionId{session}.data(), frame.data(), length,
                                        &egress.ticket);
    };
    // The frame belongs to session 1: cut to 32 bytes it is no frame, and offered for session 2 it
    // has the wrong target.
    EXPECT_EQ(offer(1, 32), KORVO_MALFORMED);
    EXPECT_EQ(offer(2, 33), KORVO_WRONG_TARGET);

    EXPECT_EQ(korvo_relay_egress_init(copy.data(), size, 0, 3), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_relay_egress_init(copy.data(), SIZE_MAX, 0, 1), KORVO_INVALID_ARGUMENT);
    // The first batch would be due 50 ms after the last time that can be expressed.
    EXPECT_EQ(korvo_relay_egress_init(copy.data(), size, UINT64_MAX, 1), KORVO_TOO_LARGE);
    EXPECT_EQ(korvo_relay_egress_deinit(egress.state(), size), 0u);
    EXPECT_THAT(egress.memory, testing::Each(0));
    // The wiped header no longer marks a state, so a second deinit is refused.
    EXPECT_EQ(korvo_relay_egress_deinit(egress.state(), size), KORVO_INVALID_ARGUMENT);
}

} // namespace
} // namespace korvo::core
