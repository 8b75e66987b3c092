/*
 * Takes the residency to its limits of memory and warm entries and checks what each step evicts.
 * The fixture opens and closes conversations by number, keeps the latest lease of each and returns
 * the evicted targets. The steps of a test build on one another, so their order decides which
 * entry is the longest unused.
 */
#include "core/decisions/Residency.h"

#include "core/testing/SessionEvents.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

using testing::ElementsAre;

// A quarter of the desktop budget and the whole of the watch's: four conversations fill the one, a
// single one the other.
constexpr std::uint64_t share = 40 * 1024 * 1024;

struct ResidencyTest : testing::Test {
    std::vector<SessionTarget> open(std::uint32_t session)
    {
        const auto plan = residency.acquire(targetOf(1, session), share);
        EXPECT_TRUE(plan) << session;
        leases[session] = plan->lease;
        return plan->evicted;
    }
    std::vector<SessionTarget> close(std::uint32_t session) { return residency.release(leases[session])->evicted; }

    Residency residency{Residency::desktop};
    std::map<std::uint32_t, Residency::Lease> leases;
};

TEST_F(ResidencyTest, KeepsWhatIsHeldAndRefusesMore)
{
    for (std::uint32_t session = 1; session <= 4; ++session)
        EXPECT_THAT(open(session), ElementsAre());
    // All four are held, so nothing can make room; the counts after it show that the refusal left
    // no trace.
    EXPECT_FALSE(residency.acquire(targetOf(1, 5), share));
    EXPECT_EQ(residency.counts(), (Residency::Counts{.active = 4, .warm = 0, .leases = 4, .bytes = 4 * share}));

    EXPECT_THAT(close(2), ElementsAre());
    EXPECT_THAT(open(5), ElementsAre(targetOf(1, 2)));
    EXPECT_FALSE(residency.release(leases[2])) << "its lease went with it";
}

TEST_F(ResidencyTest, KeepsTheLastThreeWarm)
{
    for (std::uint32_t session = 1; session <= 3; ++session)
        open(session), close(session);
    open(1);
    // This lease isn't kept, so 2 stays held until `dropAll`.
    EXPECT_TRUE(residency.acquire(targetOf(1, 2), share)->reused);
    close(1);
    open(4);
    EXPECT_THAT(close(4), ElementsAre()) << "2 is still held";
    // 1 to 4 fill the budget. Of the warm ones, 3 was last touched in the loop, 1 and 4 were
    // closed after it.
    open(5);
    EXPECT_EQ(residency.counts().warm, 2u) << "3, longest unused, made room";
    EXPECT_THAT(residency.dropWarm().evicted, testing::UnorderedElementsAre(targetOf(1, 1), targetOf(1, 4)));
    EXPECT_THAT(residency.dropAll().evicted.size(), 2u);
    EXPECT_EQ(residency.counts(), Residency::Counts());
}

TEST_F(ResidencyTest, ChangesSizesWithinTheBudget)
{
    open(1), open(2), close(2);
    // A second lease on 1 raises it from one share to two; with the warm 2 that makes three.
    const Residency::Lease other = residency.acquire(targetOf(1, 1), 2 * share)->lease;
    EXPECT_EQ(residency.counts().bytes, 3 * share);
    EXPECT_FALSE(residency.resize(other, share)) << "another lease holds it";
    EXPECT_FALSE(residency.resize(other, 5 * share));
    // Growing is allowed although two leases hold it. It needs two more shares where one is free,
    // so 2 goes.
    EXPECT_THAT(residency.resize(other, 4 * share)->evicted, ElementsAre(targetOf(1, 2)));
    EXPECT_THAT(residency.drop(targetOf(1, 1).host).evicted, ElementsAre(targetOf(1, 1)));
}

TEST(Residency, KeepsNothingWarmOnAWatch)
{
    Residency residency(Residency::watch);
    const auto plan = residency.acquire(targetOf(1, 1), share);
    EXPECT_THAT(residency.release(plan->lease)->evicted, ElementsAre(targetOf(1, 1)));
}

} // namespace
} // namespace korvo::core
