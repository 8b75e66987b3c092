/*
 * Checks when pages reach the disk, how a fast sender is held back, and what a failed save leaves.
 * `told` collects what the saver reports after each save, with 0 for a failure. `addAll` counts
 * the pages that were let in, so a test can see where the sender stopped.
 */
#include "client/conversation/PageSaver.h"

#include "client/conversation/testing/ConversationTest.h"

namespace korvo {
namespace {

using namespace core;
using namespace std::chrono_literals;

class PageSaverTest : public testing::ConversationTest {
protected:
    PageSaver saver{target, saved, [this](Result<std::uint64_t> through) { told.push_back(through.value_or(0)); }};
    std::vector<std::uint64_t> told;
    RecordEvents events{target};

    int added = 0;

    Task<> addAll(std::vector<ByteVector> all)
    {
        for (ByteVector& page : all) {
            co_await saver.add(std::move(page));
            ++added;
        }
    }

    // One event in each page, numbered from 1, so page n brings the saved cursor to n.
    std::vector<ByteVector> pages(int count)
    {
        events = RecordEvents(target);
        for (int i = 0; i < count; ++i)
            events.message({messageLine("text")});
        std::vector<ByteVector> pages;
        for (const SessionEvent& event : events.all())
            pages.push_back(buildBatch({&event, 1}));
        return pages;
    }
};

TEST_F(PageSaverTest, SavesTheFirstAtOnceAndTheRestTogether)
{
    const std::vector<ByteVector> all = pages(30);
    for (const ByteVector& page : all)
        ASSERT_TRUE(wait(saver.add(page)));
    passTimeUntil([&] { return !told.empty(); });
    EXPECT_EQ(told, std::vector<std::uint64_t>{1});
    loop.passTime(900ms);
    EXPECT_EQ(told.size(), 1u);
    loop.passTime(100ms);
    passTimeUntil([&] { return told.size() == 2; });
    EXPECT_EQ(told.back(), 30u);
}

TEST_F(PageSaverTest, MakesWhoeverIsFasterWait)
{
    tasks.start(addAll(pages(200)));
    // The first page leaves the list at once for the disk, the next 64 fill it, and the 66th
    // waits.
    EXPECT_EQ(added, 65) << "one is being saved";
    passTimeUntil([&] { return added == 200; });
    ASSERT_TRUE(wait(saver.finish()));
    EXPECT_EQ(told.back(), 200u);
}

TEST_F(PageSaverTest, EndsWithTheFirstFailure)
{
    const std::vector<ByteVector> all = pages(3);
    // This page holds event 2, and nothing is saved before it. Event 1 would fit afterwards, but
    // the saver has ended by then.
    ASSERT_TRUE(wait(saver.add(all[1])));
    EXPECT_EQ(wait(saver.finish()).error(), Error::SequenceGap);
    EXPECT_EQ(wait(saver.add(all[0])).error(), Error::SequenceGap);
    EXPECT_EQ(wait(saved.cursor(target)).value(), 0u);
}

} // namespace
} // namespace korvo
