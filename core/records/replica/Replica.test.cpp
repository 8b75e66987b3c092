/*
 * Drives the replica through its C interface, with the state held in a plain byte array as a
 * caller would hold it. The fixture's helpers build batches from host 1 and leave the resulting
 * mask and token in its fields, where the next call picks them up. Four tests fix single rules
 * with small numbers; the last runs thousands of random operations against a map-based model and
 * compares statuses, masks and cursors after each step.
 */
#include "core/testing/SessionEvents.h"
#include "core/records/EventExport.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace korvo::core {
namespace {

class ReplicaTest : public testing::Test {
protected:
    ReplicaTest() { EXPECT_EQ(korvo_replica_init(state, sizeof state), KORVO_SUCCESS); }

    korvo_status bind(const SessionTarget& target, std::uint64_t cursor = 0)
    {
        const korvo_target exported = exportTarget(target);
        return korvo_replica_bind(state, &exported, cursor);
    }

    // Overwrites `mask` and `token` even when the batch is refused; a test that needs an earlier
    // token has to copy it first.
    korvo_status prepare(std::initializer_list<SessionEvent> events)
    {
        const ByteVector batch = buildBatch({events.begin(), events.size()});
        return korvo_replica_prepare(state, idOf<HostId>(1).value.data(), batch.data(), batch.size(), &mask, &token);
    }

    korvo_status extend(std::initializer_list<SessionEvent> events)
    {
        const ByteVector batch = buildBatch({events.begin(), events.size()});
        return korvo_replica_extend(state, idOf<HostId>(1).value.data(), batch.data(), batch.size(), &mask, &token,
                                    nullptr);
    }

    std::optional<std::uint64_t> cursor(const SessionTarget& target, const korvo_plan_token* at = nullptr)
    {
        const korvo_target exported = exportTarget(target);
        std::uint64_t found = 0;
        return korvo_replica_cursor(state, &exported, at, &found) == KORVO_SUCCESS ? std::optional(found)
                                                                                   : std::nullopt;
    }

    static SessionEvent event(std::uint64_t sequence, const SessionTarget& target = targetOf(1, 1), Bytes data = {})
    {
        return {target, sequence, {}, 1, data};
    }

    // The size has to be exactly what init asks for: a smaller array fails in the constructor, and
    // with a larger one `sizeof state - 1` would no longer be refused in
    // `IsRefusedOnceMovedOrEnded`.
    alignas(8) Byte state[4192];
    std::uint32_t mask = 0;
    korvo_plan_token token{};
};

TEST_F(ReplicaTest, TakesEachEventOnceAndInOrder)
{
    const SessionTarget session = targetOf(1, 1);
    ASSERT_EQ(bind(session, 4), KORVO_SUCCESS);
    // The cursor is at 4, so 5 must come next and 6 leaves a gap.
    EXPECT_EQ(prepare({event(6)}), KORVO_SEQUENCE_GAP);
    ASSERT_EQ(prepare({event(4), event(5)}), KORVO_SUCCESS);
    // Event 4 was seen before, so only bit 1, that of event 5, is set.
    EXPECT_EQ(mask, 0b10u);
    const korvo_plan_token first = token;
    ASSERT_EQ(extend({event(6), event(7), event(6)}), KORVO_SUCCESS);
    // The second 6 is a repeat within the batch: it is passed over and its bit 2 stays clear.
    EXPECT_EQ(mask, 0b011u);
    // The refused batch leaves the plan at 7 and its token valid, which the planned cursor and the
    // commit below rely on.
    EXPECT_EQ(extend({event(9)}), KORVO_SEQUENCE_GAP);

    EXPECT_EQ(cursor(session), 4u);
    EXPECT_EQ(cursor(session, &token), 7u);
    // `extend` renewed the id, so the token copied before it no longer names the plan.
    EXPECT_EQ(korvo_replica_commit(state, &first), KORVO_BAD_STATE);
    EXPECT_EQ(korvo_replica_commit(state, &token), KORVO_SUCCESS);
    EXPECT_EQ(cursor(session), 7u);
    EXPECT_EQ(korvo_replica_commit(state, &token), KORVO_BAD_STATE);
}

TEST_F(ReplicaTest, RefusesEventsOfOthers)
{
    const ByteVector longest(maximumEventData, 'x');
    ASSERT_EQ(bind(targetOf(1, 1)), KORVO_SUCCESS);
    // Another session, another host and another incarnation are separate errors inside the
    // replica, but share one status here.
    EXPECT_EQ(prepare({event(1, targetOf(1, 2))}), KORVO_WRONG_TARGET);
    EXPECT_EQ(prepare({event(1, targetOf(2, 1))}), KORVO_WRONG_TARGET);
    EXPECT_EQ(prepare({event(1, targetOf(1, 1, 2))}), KORVO_WRONG_TARGET);
    EXPECT_EQ(token.id, 0u);
    EXPECT_EQ(prepare({event(1, targetOf(1, 1), longest)}), KORVO_SUCCESS);
    EXPECT_EQ(prepare({event(2)}), KORVO_BUSY);
    EXPECT_EQ(bind(targetOf(1, 2)), KORVO_BUSY);
    EXPECT_EQ(korvo_replica_discard(state, nullptr), KORVO_BAD_STATE);
}

TEST_F(ReplicaTest, IsRefusedOnceMovedOrEnded)
{
    // The bytes are the same but the address isn't, and the state's header records the address it
    // was made at.
    alignas(8) Byte moved[sizeof state];
    std::memcpy(moved, state, sizeof state);
    const korvo_target target = exportTarget(targetOf(1, 1));
    EXPECT_EQ(korvo_replica_bind(moved, &target, 0), KORVO_BAD_STATE);
    korvo_replica_deinit(state);
    EXPECT_EQ(korvo_replica_bind(state, &target, 0), KORVO_BAD_STATE);
    EXPECT_EQ(korvo_replica_init(state, sizeof state - 1), KORVO_INVALID_ARGUMENT);
}

TEST_F(ReplicaTest, CountsWhatABatchCosts)
{
    ASSERT_EQ(bind(targetOf(1, 1)), KORVO_SUCCESS);
    ASSERT_EQ(bind(targetOf(1, 2)), KORVO_SUCCESS);
    const ByteVector batch = buildBatch(std::array{event(1, targetOf(1, 2)), event(2, targetOf(1, 2)), event(5)});
    // Starts with numbers no count here can reach, to show that the counts are written even though
    // the batch is refused.
    korvo_replica_work work{99, 99};
    EXPECT_EQ(korvo_replica_prepare_observed(state, idOf<HostId>(1).value.data(), batch.data(), batch.size(), &mask,
                                             &token, &work), KORVO_SEQUENCE_GAP);
    EXPECT_EQ(work.events, 3u);
    // Session 1 sits in the first slot and session 2 in the second. The two events of session 2
    // cost two comparisons each and the one of session 1 costs one: 2 + 2 + 1 = 5.
    EXPECT_EQ(work.comparisons, 5u);
}

// The replica beside the plainest thing that could do its work.
TEST_F(ReplicaTest, AgreesWithAModelOverALongRandomRun)
{
    struct Bound {
        SessionTarget target;
        std::uint64_t cursor;
    };
    using Table = std::map<SessionId, Bound>;
    Table committed;
    std::optional<Table> plan;
    // The seed is fixed, so a failing run can be repeated with the same build.
    std::mt19937 random(5);
    const auto below = [&](std::uint32_t limit) { return static_cast<std::uint32_t>(random() % limit); };

    for (int step = 0; step < 10'000; ++step) {
        // Forty possible sessions for 32 places let the table fill up. The last argument is 2 in
        // one draw out of twenty and 1 otherwise, so now and then a session turns up in another
        // incarnation.
        const SessionTarget target = targetOf(1, below(40), 1 + below(20) / 19);
        const auto found = committed.find(target.session);
        const bool isBound = found != committed.end();
        // Half of the draws, 4 to 7, go to the default case and send a batch.
        switch (below(8)) {
        case 0:
            ASSERT_EQ(bind(target), plan                      ? KORVO_BUSY
                                    : isBound                 ? KORVO_WRONG_TARGET
                                    : committed.size() == 32u ? KORVO_TOO_LARGE
                                                              : KORVO_SUCCESS);
            if (!plan && !isBound && committed.size() < 32)
                committed[target.session] = {target, 0};
            break;
        case 1: {
            // Three of four unbinds are skipped; otherwise the table would hardly ever reach its
            // limit.
            if (below(4) != 0)
                break;
            const bool matches = isBound && found->second.target == target;
            const korvo_target exported = exportTarget(target);
            ASSERT_EQ(korvo_replica_unbind(state, &exported), plan      ? KORVO_BUSY
                                                              : matches ? KORVO_SUCCESS
                                                                        : KORVO_WRONG_TARGET);
            if (!plan && matches)
                committed.erase(found);
            break;
        }
        case 2:
            // Without a plan the token is either still empty or left from a plan that has ended,
            // and both must be refused.
            ASSERT_EQ(korvo_replica_commit(state, &token), plan ? KORVO_SUCCESS : KORVO_BAD_STATE);
            if (plan)
                committed = *std::exchange(plan, std::nullopt);
            break;
        case 3:
            ASSERT_EQ(korvo_replica_discard(state, &token), plan ? KORVO_SUCCESS : KORVO_BAD_STATE);
            plan.reset();
            break;
        default: {
            Table moved = plan ? *plan : committed;
            std::vector<SessionEvent> events;
            std::uint32_t applied = 0;
            korvo_status status = KORVO_SUCCESS;
            for (std::uint32_t i = 0, count = 1 + below(5); i < count; ++i) {
                const SessionTarget whose = below(3) ? target : targetOf(1, below(40));
                const auto bound = moved.find(whose.session);
                const std::uint64_t at = bound == moved.end() ? 0 : bound->second.cursor;
                // The draw divided by 14 gives 0 for 0 to 13, 1 for 14 to 27 and 2 for 28 and 29:
                // a repeat, the next event or, rarely, a gap. The lower bound of 1 turns a repeat
                // at cursor 0 into the next event.
                events.push_back(event(std::max<std::uint64_t>(1, at + below(30) / 14), whose));
                // The first bad event decides the status, but later ones are still added, so that
                // the replica meets batches with a fault in the middle.
                if (status != KORVO_SUCCESS)
                    continue;
                if (bound == moved.end() || bound->second.target != whose)
                    status = KORVO_WRONG_TARGET;
                else if (events.back().sequence > at + 1)
                    status = KORVO_SEQUENCE_GAP;
                else if (events.back().sequence == at + 1)
                    bound->second.cursor = at + 1, applied |= 1u << i;
            }
            const ByteVector batch = buildBatch(events);
            const auto take = [&] {
                return plan ? korvo_replica_extend(state, idOf<HostId>(1).value.data(), batch.data(), batch.size(),
                                                   &mask, &token, nullptr)
                            : korvo_replica_prepare(state, idOf<HostId>(1).value.data(), batch.data(), batch.size(),
                                                    &mask, &token);
            };
            ASSERT_EQ(take(), status);
            ASSERT_EQ(mask, status == KORVO_SUCCESS ? applied : 0);
            // After a refusal `moved` is dropped, so the model keeps its old plan or stays without
            // one.
            if (status == KORVO_SUCCESS)
                plan = moved;
            break;
        }
        }
        for (const auto& [session, bound] : committed)
            ASSERT_EQ(cursor(bound.target), bound.cursor);
        // Runs after refused batches too, and so shows that a failed extension left both the plan
        // and its token usable.
        for (const auto& [session, bound] : plan.value_or(Table()))
            ASSERT_EQ(cursor(bound.target, &token), bound.cursor);
    }
}

} // namespace
} // namespace korvo::core
