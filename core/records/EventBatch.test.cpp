/*
 * Tests the C functions for batches and channel frames on bytes that are built here. One batch
 * test looks at what is read and where its data stands; the other spoils a good batch in one place
 * at a time and expects the status for that fault. The frame test does both for frames. Refused
 * calls are also checked for leaving nothing behind in their outputs.
 */
#include "core/testing/SessionEvents.h"
#include "core/records/EventExport.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

SessionEvent event(std::uint64_t sequence, Bytes data = {})
{
    return {targetOf(1, 2), sequence, idOf<MessageId>(7), SessionEvent::recordData, data};
}

korvo_status decode(const ByteVector& batch, std::span<korvo_event> events, std::size_t& count)
{
    return korvo_stream_decode(batch.data(), batch.size(), events.data(), events.size(), &count);
}

TEST(EventBatch, GivesEachEventWhereItStands)
{
    const ByteVector data(maximumEventData, 'x');
    const ByteVector batch = buildBatch(std::array{event(5, {}), event(9, Bytes(data).first(3))});
    // More room than a batch can fill: the decoder uses 32 of these at most.
    std::array<korvo_event, 40> events{};
    std::size_t count = 0;
    ASSERT_EQ(decode(batch, events, count), KORVO_SUCCESS);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(importTarget(events[1].target), targetOf(1, 2));
    EXPECT_EQ(events[1].sequence, 9u);
    EXPECT_EQ(events[1].kind, SessionEvent::recordData);
    // The 3 bytes of the second event end the batch, so the pointer has to stand 3 before its end,
    // in the caller's memory and not in a copy.
    EXPECT_EQ(events[1].data, batch.data() + batch.size() - 3);
    EXPECT_EQ(events[1].length, 3u);

    // 4 bytes of head, 80 of record and 16'300 of data make 16'384, exactly the largest batch.
    const ByteVector longest = buildBatch(std::array{event(1, data)});
    EXPECT_EQ(decode(longest, events, count), KORVO_SUCCESS);
}

TEST(EventBatch, RefusesWhatIsOutOfForm)
{
    // A head of 4 bytes and two records of 80, so 164 in all. Offsets written as 4 plus a number
    // point into the first record: its sequence ends at 55, its kind is at 72, and 75 is the last
    // reserved byte. The last byte of the batch belongs to the second record's data length.
    const ByteVector good = buildBatch(std::array{event(1), event(2)});
    const auto changed = [&](std::size_t at, Byte to) {
        ByteVector batch = good;
        batch[at] = to;
        return batch;
    };
    ByteVector longer = good;
    longer.push_back(0);
    const struct {
        const char* fault;
        ByteVector batch;
        korvo_status status;
    } cases[] = {
        {"no record", {0x30, 1, 0, 1}, KORVO_MALFORMED},
        {"three bytes", {0x30, 1, 0}, KORVO_MALFORMED},
        {"another format", changed(0, 0x31), KORVO_MALFORMED},
        {"count 0", changed(3, 0), KORVO_TOO_LARGE},
        {"count 33", changed(3, 33), KORVO_TOO_LARGE},
        {"count 3", changed(3, 3), KORVO_MALFORMED},
        {"a byte too many", longer, KORVO_MALFORMED},
        {"sequence 0", changed(4 + 55, 0), KORVO_MALFORMED},
        {"kind 0", changed(4 + 72, 0), KORVO_MALFORMED},
        {"kind 6", changed(4 + 72, 6), KORVO_MALFORMED},
        {"a reserved byte", changed(4 + 75, 1), KORVO_MALFORMED},
        {"data past the end", changed(good.size() - 1, 1), KORVO_MALFORMED},
        {"too long", ByteVector(16385, 0), KORVO_TOO_LARGE},
    };
    for (const auto& each : cases) {
        korvo_event events[4] = {};
        // Not 0, so that a decoder which forgets to clear the count is caught.
        std::size_t count = 9;
        EXPECT_EQ(decode(each.batch, events, count), each.status) << each.fault;
        EXPECT_EQ(count, 0u) << each.fault;
        // With the count 3, two good records are read before the fault shows. Even then the
        // caller's array must be untouched.
        EXPECT_EQ(events[0].sequence, 0u) << each.fault;
    }
    korvo_event one{};
    std::size_t count = 0;
    // Two records with room for one: neither is handed over.
    EXPECT_EQ(decode(good, {&one, 1}, count), KORVO_TOO_SHORT);
    EXPECT_EQ(one.sequence, 0u);
}

TEST(ChannelFrame, IsTakenApartWithoutBeingOpened)
{
    // The kind is byte 0, the session bytes 1 to 8 and the counter bytes 9 to 16. The body begins
    // at 17, so 65 bytes leave 48 for it.
    const auto frame = [](std::size_t size, std::uint64_t counter) {
        ByteVector bytes(size, 0);
        bytes[0] = 1;
        bytes[8] = 0xAB;
        storeBigEndian(bytes.data() + 9, counter);
        return bytes;
    };
    const auto parse = [](const ByteVector& bytes, korvo_frame_info& info) {
        return korvo_frame_parse(bytes.data(), bytes.size(), &info);
    };
    korvo_frame_info info;
    const ByteVector handshake = frame(65, UINT64_MAX);
    ASSERT_EQ(parse(handshake, info), KORVO_SUCCESS);
    EXPECT_EQ(info.kind, 1u);
    EXPECT_EQ(info.session[7], 0xAB);
    EXPECT_EQ(info.body, handshake.data() + 17);
    EXPECT_EQ(info.length, 48u);
    EXPECT_EQ(parse(frame(33, 4), info), KORVO_SUCCESS);
    EXPECT_EQ(info.counter, 4u);
    EXPECT_EQ(parse(frame(34, UINT64_MAX - 1), info), KORVO_MALFORMED);
    // The call before left 16 here, from 33 less 17. A refusal has to clear it.
    EXPECT_EQ(info.length, 0u);
}

} // namespace
} // namespace korvo::core
