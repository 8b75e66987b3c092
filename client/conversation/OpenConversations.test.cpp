/*
 * Checks how many conversations can be held at once, which stay in memory without a holder, and
 * what closing everything leaves. `open` returns a handle only when its conversation is whole, so
 * the tests begin with loaded ones. Holding a handle makes a conversation active, and letting the
 * last one go leaves it warm, which the counts show. The memory test stands apart and feeds texts
 * to one function.
 */
#include "client/conversation/OpenConversations.h"

#include "client/conversation/testing/ConversationTest.h"

namespace korvo {
namespace {

using namespace core;
using namespace std::chrono_literals;

class OpenConversationsTest : public testing::ConversationTest {
protected:
    void TearDown() override
    {
        open_.reset();
        loop.passTime(1s); // what fed them goes on the client's thread
    }

    OpenConversations::Handle open(std::uint32_t session)
    {
        OpenConversations::Handle handle = open_->open(targetOf(1, session)).value();
        passTimeUntil([&] { return handle->isWhole(); });
        return handle;
    }

    std::optional<OpenConversations> open_{std::in_place, loop, saved};
};

TEST_F(OpenConversationsTest, HoldFourAndKeepThreeWarm)
{
    std::vector<OpenConversations::Handle> handles;
    for (std::uint32_t session = 1; session <= 4; ++session)
        handles.push_back(open(session));
    const auto refused = open_->open(targetOf(1, 5));
    EXPECT_EQ(refused.error(), Error::ConversationLimit);
    EXPECT_EQ(openingText(refused.error()),
              "Close another conversation to open this one. Saved history and drafts remain available.");
    const OpenConversation* const third = handles[2].get();
    handles[2]->lastPlace = ConversationPlace{.item = "there", .sequence = 7};

    const OpenConversations::Handle again = open(1);
    EXPECT_EQ(again, handles[0]) << "two windows show the same";
    handles.clear();
    // The vector's handles are gone, but `again` still holds session 1. That leaves one active
    // with one lease, and 2, 3 and 4 warm.
    EXPECT_EQ(open_->counts(), (Residency::Counts{.active = 1, .warm = 3, .leases = 1, .bytes = 160 * 1024 * 1024}));
    const OpenConversations::Handle warm = open_->open(targetOf(1, 3)).value();
    EXPECT_EQ(warm.get(), third);
    EXPECT_NE(warm->snapshot(), nullptr) << "without reading anything";
    EXPECT_EQ(warm->lastPlace->sequence, 7u);
    // This handle goes at the end of the statement, so dropWarm finds only sessions 1 and 3 held,
    // by `again` and `warm`.
    open(5);
    open_->dropWarm();
    EXPECT_EQ(open_->counts().active, 2u);
    EXPECT_EQ(open_->counts().warm, 0u);
}

TEST_F(OpenConversationsTest, CloseAllForGood)
{
    const OpenConversations::Handle one = open(1), other = open(2);
    open_->closeAll();
    EXPECT_EQ(one->snapshot(), nullptr);
    EXPECT_EQ(other->snapshot(), nullptr);
    EXPECT_EQ(open_->open(targetOf(1, 1)).error(), Error::Closed);
    EXPECT_EQ(open_->counts(), Residency::Counts());
    open_.reset(); // handles may stay longer
}

TEST(Memory, IsShortWhenLessThanATenthIsAvailable)
{
    // 99 of 1000 is below a tenth; 100 is exactly a tenth, which isn't short, even with only 5 kB
    // in MemFree.
    EXPECT_TRUE(isMemoryShort("MemTotal:       1000 kB\nMemFree: 500 kB\nMemAvailable:     99 kB\n"));
    EXPECT_FALSE(isMemoryShort("MemTotal:       1000 kB\nMemFree: 5 kB\nMemAvailable:    100 kB\n"));
    EXPECT_FALSE(isMemoryShort(""));
}

} // namespace
} // namespace korvo
