/*
 * Holds the writer against `buildBatch` and the reader, then tries its size limits from both
 * sides. The sizes follow from 4 bytes for the head and 80 for each event besides its data.
 */
#include "core/records/EventBatchWriter.h"

#include "core/testing/SessionEvents.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

TEST(EventBatchWriter, WritesWhatClientsRead)
{
    const ByteVector data{1, 2, 3};
    const std::vector<SessionEvent> events = {
        {.target = targetOf(1, 2), .sequence = 1, .message = idOf<MessageId>(9), .kind = 5, .data = data},
        {.target = targetOf(1, 2), .sequence = 2, .message = idOf<MessageId>(8), .kind = 1, .data = {}},
    };
    std::array<Byte, maximumBatchSize> room;
    const auto batch = writeEventBatch(events, room);
    ASSERT_TRUE(batch);
    EXPECT_EQ(ByteVector(batch->begin(), batch->end()), buildBatch(events));

    std::array<SessionEvent, maximumBatchEvents> read;
    EXPECT_EQ(readEventBatch(*batch, read).value().size(), 2u);
    // One byte less than the 167 that these events need: 4, then 83, then 80.
    EXPECT_EQ(writeEventBatch(events, MutableBytes(room).first(batch->size() - 1)).error(), Error::BufferTooSmall);
}

TEST(EventBatchWriter, KeepsToTheSizesThatClientsTake)
{
    std::array<Byte, maximumBatchSize> room;
    const ByteVector data(maximumEventData + 1);
    SessionEvent event{.sequence = 1, .kind = 5, .data = Bytes(data).first(maximumEventData)};
    // 4 and 80 and 16'300 fill a batch to the last byte, so one more byte of data below is too
    // much.
    EXPECT_EQ(writeEventBatch({&event, 1}, room).value().size(), maximumBatchSize);
    event.data = data;
    EXPECT_EQ(writeEventBatch({&event, 1}, room).error(), Error::BatchLimit);

    // 205 empty events would take 16'404 bytes, over the limit of 16'384. Without the last one it
    // is 4 and 204 times 80, which fits.
    std::vector<SessionEvent> many(205, {.sequence = 1, .kind = 5});
    EXPECT_EQ(writeEventBatch(many, room).error(), Error::BatchLimit);
    many.pop_back();
    EXPECT_EQ(writeEventBatch(many, room).value().size(), 16'324u);
    // Only the last event is bad, so the check has to go through the whole list.
    many.back().sequence = 0;
    EXPECT_EQ(writeEventBatch(many, room).error(), Error::Malformed);
}

} // namespace
} // namespace korvo::core
