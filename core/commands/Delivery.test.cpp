/*
 * Takes deliveries through their steps and checks the state or the error that comes out. Because a
 * step returns a new value, one pending delivery can be the start of many short paths. The second
 * test runs host receipts from a table and compares the resulting state, not the byte count.
 */
#include "core/commands/Delivery.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

using State = Delivery::State;

TEST(Delivery, GoesFromReservedToSettledAndStaysThere)
{
    const Delivery pending = Delivery{.total = 10}.reserved().value();
    EXPECT_EQ(pending.wrote(4)->state, State::Pending);
    EXPECT_EQ(pending.wrote(10)->state, State::Dispatched);
    EXPECT_EQ(pending.wrote(11).error(), Error::InvalidTransition);
    EXPECT_EQ(pending.failed()->state, State::Failed);
    EXPECT_EQ(pending.wrote(4)->failed()->state, State::Partial);
    EXPECT_EQ(pending.restarted().state, State::Uncertain);
    EXPECT_EQ(pending.wrote(10)->restarted().state, State::Dispatched);
    EXPECT_EQ(pending.wrote(10)->failed().error(), Error::InvalidTransition);
    // With a total of 0 there is no byte to write, so `completed` settles it straight from
    // `Pending`.
    EXPECT_EQ(Delivery().reserved()->completed()->state, State::Dispatched);
}

TEST(Delivery, BelievesAReceiptOnlyIfItFits)
{
    // A row without a `result` expects a refusal. 9 of 10 bytes isn't `Dispatched`, and 10 of 10
    // isn't `Partial`. In the last row the count does fit `Failed`, but a draft takes no receipt.
    const struct {
        Delivery from;
        State told;
        std::uint64_t written;
        std::optional<State> result;
    } cases[] = {
        {{State::Uncertain, 0, 10}, State::Dispatched, 10, State::Dispatched},
        {{State::Uncertain, 0, 10}, State::Pending, 0, State::Uncertain},
        {{State::Uncertain, 0, 10}, State::Dispatched, 9, {}},
        {{State::Uncertain, 0, 10}, State::Partial, 10, {}},
        {{State::Uncertain, 5, 10}, State::Failed, 0, {}},
        {{State::Uncertain, 0, 10}, State::Draft, 0, {}},
        {{State::Dispatched, 10, 10}, State::Dispatched, 10, State::Dispatched},
        {{State::Dispatched, 10, 10}, State::Failed, 10, {}},
        {{State::Draft, 0, 10}, State::Failed, 0, {}},
    };
    for (const auto& each : cases) {
        const auto next = each.from.reconciled(each.told, each.written);
        EXPECT_EQ(next ? std::optional(next->state) : std::nullopt, each.result);
    }
}

} // namespace
} // namespace korvo::core
