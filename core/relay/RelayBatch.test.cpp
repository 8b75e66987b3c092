/*
 * Checks through the C interface that a batch put together from encoded frames can be walked by
 * index, and that one unsound part makes the whole batch be refused. `frameOf` makes a frame,
 * `batchOf` encodes it and repeats the result, and `frameAt` fetches one frame and returns status
 * and length together. Lengths start out as 9, so that an expected 0 shows that the call wrote it.
 * The last test checks the bounds of a direct record's length.
 */
#include "core/relay/RelayBatch.h"

#include "core/channel/ChannelFrame.h"
#include "core/korvo_core.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

ByteVector frameOf(std::size_t length)
{
    ByteVector frame(length, 4);
    std::ranges::copy(channelHeader({1}, 0), frame.begin());
    return frame;
}

ByteVector batchOf(Bytes frame, int count = 1)
{
    // Four bytes of length come before the frame, so 33 bytes become 37.
    ByteVector one(frame.size() + 4);
    std::size_t written = 0;
    EXPECT_EQ(korvo_relay_batch_encode(frame.data(), frame.size(), one.data(), one.size(), &written), 0u);
    EXPECT_EQ(written, one.size());
    ByteVector batch;
    while (count-- > 0)
        append(batch, one);
    return batch;
}

struct Frame {
    korvo_status status;
    std::size_t length;
    friend bool operator==(const Frame&, const Frame&) = default;
    friend void PrintTo(const Frame& frame, std::ostream* to)
    {
        *to << frame.status << ", " << frame.length << " bytes";
    }
};

Frame frameAt(Bytes batch, std::uint32_t index, std::size_t capacity = maximumChannelFrame)
{
    ByteVector output(capacity);
    Frame frame{0, 9};
    frame.status = korvo_relay_batch_frame(batch.data(), batch.size(), index, output.data(), capacity, &frame.length);
    return frame;
}

TEST(RelayBatch, IsWalkedFrameByFrame)
{
    ByteVector batch = batchOf(frameOf(33));
    EXPECT_EQ(frameAt(batch, 0), (Frame{0, 33}));
    // Status 0 with length 0 can't be mistaken for a frame, as 33 bytes is the least a frame has.
    EXPECT_EQ(frameAt(batch, 1), (Frame{0, 0})) << "the end";
    EXPECT_EQ(frameAt(batch, 2), (Frame{KORVO_INVALID_ARGUMENT, 0}));
    EXPECT_EQ(frameAt(batch, 0, 32), (Frame{KORVO_TOO_SHORT, 0}));

    append(batch, batchOf(frameOf(maximumChannelFrame)));
    EXPECT_EQ(frameAt(batch, 1), (Frame{0, maximumChannelFrame}));
    const ByteVector many = batchOf(frameOf(33), 256);
    EXPECT_EQ(frameAt(many, 255), (Frame{0, 33}));
    EXPECT_EQ(frameAt(many, 256), (Frame{0, 0}));
    EXPECT_EQ(frameAt(many, 257), (Frame{KORVO_MALFORMED, 0}));
    // 257 frames are one more than a batch may hold, and since everything is checked first, even
    // index 0 is refused.
    EXPECT_EQ(frameAt(batchOf(frameOf(33), 257), 0), (Frame{KORVO_TOO_LARGE, 0}));
}

TEST(RelayBatch, IsRefusedWholeForOneBadFrame)
{
    // Two records of 37 bytes: the second length stands at 37 to 40 and its frame begins at 41.
    // Frame 0 is the one asked for, so damage to the second shows that the whole batch is checked.
    const ByteVector sound = batchOf(frameOf(33), 2);
    const auto with = [&](auto change) {
        ByteVector batch = sound;
        change(batch);
        return frameAt(batch, 0).status;
    };
    EXPECT_EQ(with([](ByteVector& batch) { batch.resize(batch.size() + 3); }), KORVO_MALFORMED);
    EXPECT_EQ(with([](ByteVector& batch) { batch.pop_back(); }), KORVO_MALFORMED);
    EXPECT_EQ(with([](ByteVector& batch) { batch[40] = 32; }), KORVO_MALFORMED);
    EXPECT_EQ(with([](ByteVector& batch) { batch[41] = 2; }), KORVO_MALFORMED) << "a frame of another version";
    EXPECT_EQ(with([](ByteVector& batch) { batch.clear(); }), KORVO_MALFORMED);
    EXPECT_EQ(with([](ByteVector& batch) { batch.resize(maximumBatch + 1); }), KORVO_MALFORMED);
}

TEST(RelayBatch, HoldsOnlyFrames)
{
    ByteVector frame = frameOf(33);
    ByteVector output(40);
    std::size_t written = 9;
    EXPECT_EQ(korvo_relay_batch_encode(frame.data(), 32, output.data(), 40, &written), KORVO_MALFORMED);
    EXPECT_EQ(korvo_relay_batch_encode(frame.data(), 33, output.data(), 36, &written), KORVO_TOO_SHORT);
    // Output and input are the same memory, which is refused before the room is looked at: 33
    // bytes would otherwise be too short for 37.
    EXPECT_EQ(korvo_relay_batch_encode(frame.data(), 33, frame.data(), 33, &written), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_relay_batch_encode(frame.data(), 33, output.data(), 40, nullptr), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(written, 0u);
}

TEST(DirectRecord, IsAsLongAsAFrameCanBe)
{
    const auto lengthOf = [](std::array<Byte, 4> prefix) {
        Frame frame{0, 9};
        frame.status = korvo_direct_record_length(prefix.data(), &frame.length);
        return frame;
    };
    // The length is big-endian: 0x20 is 32, one less than the shortest frame, and {0, 4, 0, 0} is
    // 4 * 65,536 = 262,144, the longest.
    EXPECT_EQ(lengthOf({0, 0, 0, 0x20}), (Frame{KORVO_MALFORMED, 0}));
    EXPECT_EQ(lengthOf({0, 0, 0, 0x21}), (Frame{0, 33}));
    EXPECT_EQ(lengthOf({0, 4, 0, 0}), (Frame{0, 262'144}));
    EXPECT_EQ(lengthOf({0, 4, 0, 1}), (Frame{KORVO_MALFORMED, 0}));
    std::size_t length = 9;
    EXPECT_EQ(korvo_direct_record_length(nullptr, &length), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_direct_record_length(nullptr, nullptr), KORVO_INVALID_ARGUMENT);
}

} // namespace
} // namespace korvo::core
