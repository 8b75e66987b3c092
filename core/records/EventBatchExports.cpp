/*
 * Puts the batch reader and the frame parser behind the C interface. Both functions refuse outputs
 * that overlap the input, run the C++ reader and turn its answer into a status. The pointers that
 * they give out lead into the caller's own bytes, so these have to stay in place for as long as
 * the results are used.
 */
#include "core/CallFrame.h"
#include "core/channel/ChannelFrame.h"
#include "core/records/EventExport.h"

namespace korvo::core {
namespace {

// C callers rely on this layout. The four reserved bytes at 12 bring `counter` to a multiple of 8.
static_assert(sizeof(korvo_frame_info) == 40);
static_assert(offsetof(korvo_frame_info, kind) == 0);
static_assert(offsetof(korvo_frame_info, session) == 4);
static_assert(offsetof(korvo_frame_info, reserved) == 12);
static_assert(offsetof(korvo_frame_info, counter) == 16);
static_assert(offsetof(korvo_frame_info, body) == 24);
static_assert(offsetof(korvo_frame_info, length) == 32);

} // namespace
} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_stream_decode(const uint8_t* batch, size_t length, korvo_event* events, size_t capacity,
                                 size_t* count)
{
    if (count == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *count = 0;
    // `readEventBatch` would call this `Malformed`, so the size needs a status of its own here.
    if (length > maximumBatchSize)
        return KORVO_TOO_LARGE;
    // The cut to 32 also keeps the product in the next check from overflowing when the capacity is
    // huge.
    const std::size_t room = std::min(capacity, maximumBatchEvents);
    if (events == nullptr || !areSeparate({{events, room * sizeof(korvo_event)}}, {{batch, length}}))
        return KORVO_INVALID_ARGUMENT;

    // A batch can fail halfway through, so it is read into this array first and `events` is
    // written only after success.
    std::array<SessionEvent, maximumBatchEvents> scratch;
    const auto decoded = readEventBatch({batch, length}, std::span(scratch).first(room));
    if (!decoded)
        return channelStatuses(decoded.error());
    std::ranges::transform(*decoded, events, exportEvent);
    *count = decoded->size();
    return KORVO_SUCCESS;
}

korvo_status korvo_frame_parse(const uint8_t* frame, size_t length, korvo_frame_info* info)
{
    // Has to come before `*info` is cleared, which would wipe part of an overlapping frame.
    if (!areSeparate({memoryOf(info)}, {{frame, length}}))
        return KORVO_INVALID_ARGUMENT;
    *info = {};
    const auto parsed = ChannelFrame::parse({frame, length});
    if (!parsed)
        return KORVO_MALFORMED;
    info->kind = static_cast<std::uint32_t>(parsed->kind);
    std::ranges::copy(parsed->session, info->session);
    info->counter = parsed->counter;
    info->body = parsed->body.data();
    info->length = parsed->body.size();
    return KORVO_SUCCESS;
}
