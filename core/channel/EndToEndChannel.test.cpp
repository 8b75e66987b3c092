/*
 * Seals records at one end of a channel and opens them at the other, to pin down frame lengths,
 * the replay window, the end of the numbering and the order of refusals. The fixture holds a
 * client and a host with mirrored keys. A test picks a frame's number through the client's
 * counter, and the host's state decides whether that number still counts. Steps within a test
 * build on each other, so their order matters.
 */
#include "core/channel/EndToEndChannel.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

EndToEndChannel endOf(ChannelDirection direction)
{
    // What the initiator sends with, the responder receives with; swapping the two keys is what
    // makes the ends fit.
    const bool initiates = direction == ChannelDirection::FromInitiator;
    EndToEndChannel channel;
    channel.sessionId = {'s', 'e', 's', 's', 'i', 'o', 'n', 1};
    channel.context = {'c', 'o', 'n', 't', 'e', 'x', 't'};
    channel.direction = direction;
    std::array<Byte, 32> forth{1};
    std::array<Byte, 32> back{2};
    channel.begin(
        {.sendKey = Secret<32>(initiates ? forth : back), .receiveKey = Secret<32>(initiates ? back : forth)});
    return channel;
}

struct EndToEndChannelTest : testing::Test {
    // The frame that carries this number.
    ByteVector sealed(std::uint64_t counter, Bytes record = {})
    {
        // The counter stays changed after the call, so the next frame sealed without a new number
        // follows on from this one.
        client.sendCounter = counter;
        ByteVector frame(maximumChannelFrame);
        frame.resize(client.seal(record, frame).value().size());
        return frame;
    }

    Error refusal(Bytes frame) { return host.open(frame, opened).error(); }

    EndToEndChannel client = endOf(ChannelDirection::FromInitiator);
    EndToEndChannel host = endOf(ChannelDirection::FromResponder);
    ByteVector opened = ByteVector(maximumChannelFrame);
};

TEST_F(EndToEndChannelTest, HidesHowLongARecordIs)
{
    // Lengths grow in steps of 256: 252 bytes fit a frame of 289, which is 33 + 256, and 253 need
    // 545, which is 33 + 512. Beyond 131'068 the next size is the maximum itself.
    for (const auto& [length, frame] :
         {std::pair(0, 289), {252, 289}, {253, 545}, {131'068, 131'105}, {131'069, 262'144}, {262'107, 262'144}}) {
        const ByteVector record(static_cast<std::size_t>(length), 5);
        // Going on from the current number keeps the host from refusing later frames as replays.
        const ByteVector sealedRecord = sealed(client.sendCounter, record);
        EXPECT_EQ(sealedRecord.size(), static_cast<std::size_t>(frame));
        EXPECT_TRUE(std::ranges::equal(host.open(sealedRecord, opened).value(), record));
    }
    EXPECT_EQ(client.seal(ByteVector(262'108), opened).error(), Error::Malformed);
    EXPECT_EQ(client.seal({}, std::span(opened).first(288)).error(), Error::BufferTooSmall);
}

TEST_F(EndToEndChannelTest, AcceptsEachNumberOnceWithinItsWindow)
{
    const auto accepts = [&](std::uint64_t counter) { return host.open(sealed(counter), opened).has_value(); };
    for (const std::uint64_t counter : {5, 3, 4, 5'000, 2'953, 4'999, 9'000, 6'953, 8'999})
        EXPECT_TRUE(accepts(counter)) << counter;
    // With 9'000 as the newest, the window starts 2'047 below it, at 6'953. So 6'952 is too old
    // although it was never used, while 6'953 and 9'000 are repeats.
    for (const std::uint64_t counter : {3, 5'000, 2'952, 2'953, 9'000, 6'952, 6'953})
        EXPECT_FALSE(accepts(counter)) << counter;
}

TEST_F(EndToEndChannelTest, EndsWithItsNumbers)
{
    EXPECT_TRUE(host.open(sealed(UINT64_MAX - 2), opened)) << "the last number of all";
    EXPECT_EQ(client.seal({}, opened).error(), Error::NonceExhausted);
    // Back at 0 the client can seal again, so the errors below come from the close and not from
    // used-up numbers.
    const ByteVector frame = sealed(0);
    client.close();
    EXPECT_EQ(client.seal({}, opened).error(), Error::Closed);
    EXPECT_EQ(client.open(frame, opened).error(), Error::Closed);
}

TEST_F(EndToEndChannelTest, RefusesInTheAgreedOrder)
{
    const ByteVector frame = sealed(7, asBytes("hello"));
    ByteVector changed = frame;
    changed.resize(36);
    EXPECT_EQ(refusal(changed), Error::Malformed);
    changed = frame;
    changed[8] ^= 1;
    EXPECT_EQ(refusal(changed), Error::WrongSession);
    changed = frame;
    changed[200] ^= 1;
    EXPECT_EQ(refusal(changed), Error::AuthenticationFailed);
    // A genuine frame with too little room must not use up its number: the same frame is opened
    // below.
    EXPECT_EQ(host.open(frame, std::span(opened).first(255)).error(), Error::BufferTooSmall);

    ByteVector control(33);
    ASSERT_TRUE(ChannelFrame::wrap(ChannelFrameKind::Control, host.sessionId, {}, control));
    EXPECT_EQ(refusal(control), Error::ControlFrame);
    control.back() = 1;
    EXPECT_EQ(refusal(control), Error::Malformed);

    EXPECT_EQ(asText(host.open(frame, opened).value()), "hello") << "nothing of all that has changed the channel";
    EXPECT_EQ(refusal(frame), Error::Replay);
}

} // namespace
} // namespace korvo::core
