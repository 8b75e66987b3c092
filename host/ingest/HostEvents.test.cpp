/*
 * Appends events after numbers that the test picks and checks the result along with the rows and
 * the cursor that are left.
 */
#include "host/ingest/HostEvents.h"

#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

class HostEvents : public testing::SessionTest {
protected:
    // Gives the new number or the error's name as text. The number is set by hand, as appending
    // doesn't move the slot.
    std::string append(std::int64_t after)
    {
        slot.lastSequence = after;
        const auto sequence = inTransaction([&] { return appendHostEvent(*store, slot, "output", "eA=="); });
        return sequence ? std::to_string(*sequence) : std::string(errorName(sequence.error()));
    }

    SessionSlot slot{.target = addSession(1, "terminal"), .provider = ProviderKind::Terminal};
};

TEST_F(HostEvents, FollowEachOther)
{
    EXPECT_EQ(append(0), "1");
    EXPECT_EQ(append(1), "2");
    // Neither this refusal nor the next moves the cursor, which stays at 2.
    EXPECT_EQ(append(0), "CorruptStorage") << "another event has this number";
    EXPECT_EQ(append(INT64_MAX), "EventLimit");
    EXPECT_EQ(rows("SELECT sequence,kind,data FROM events ORDER BY sequence"), "1|output|eA==\n2|output|eA==");
    EXPECT_EQ(rows("SELECT cursor FROM sessions"), "2");
}

} // namespace
} // namespace korvo::host
