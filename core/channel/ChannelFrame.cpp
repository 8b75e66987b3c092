/*
 * Takes frames apart and builds those that carry no data. The counter alone decides the kind: its
 * two highest values mean handshake and control, and the body must then fit that kind. Data frames
 * are refused by `wrap`; whoever builds them gets the header from `channelHeader`.
 */
#include "core/channel/ChannelFrame.h"

#include <algorithm>

namespace korvo::core {
namespace {

constexpr Byte version = 1;
constexpr std::size_t sessionOffset = 1;
constexpr std::size_t counterOffset = 9;

bool isHandshakeBody(Bytes body)
{
    return body.size() >= 48 && body.size() <= 65'535;
}

bool isControlBody(Bytes body)
{
    return body.size() == 16 && std::ranges::all_of(body, [](Byte byte) { return byte == 0; });
}

} // namespace

Result<ChannelFrame> ChannelFrame::parse(Bytes bytes)
{
    // The length is tested first, because the version and the eight counter bytes at offset 9 are
    // read without further checks.
    if (bytes.size() < minimumChannelFrame || bytes.size() > maximumChannelFrame || bytes[0] != version)
        return Error::Malformed;
    // Data until the counter says otherwise. Such a body has at least 33 - 17 = 16 bytes and isn't
    // inspected here.
    ChannelFrame frame{.kind = ChannelFrameKind::Data,
                       .session = {},
                       .counter = loadBigEndian<std::uint64_t>(bytes.data() + counterOffset),
                       .body = bytes.subspan(channelHeaderLength)};
    std::ranges::copy(bytes.subspan(sessionOffset, frame.session.size()), frame.session.begin());
    if (frame.counter == handshakeCounter) {
        frame.kind = ChannelFrameKind::Handshake;
        if (!isHandshakeBody(frame.body))
            return Error::Malformed;
    } else if (frame.counter == controlCounter) {
        frame.kind = ChannelFrameKind::Control;
        if (!isControlBody(frame.body))
            return Error::Malformed;
    }
    return frame;
}

Result<MutableBytes> ChannelFrame::wrap(ChannelFrameKind kind, const ChannelSessionId& session, Bytes body,
                                        MutableBytes output)
{
    const bool isHandshake = kind == ChannelFrameKind::Handshake && isHandshakeBody(body);
    // A control body is passed in empty and written as 16 zeros, so the body that `parse` returns
    // for such a frame can't be passed back in.
    const bool isControl = kind == ChannelFrameKind::Control && body.empty();
    if (!isHandshake && !isControl)
        return Error::Malformed;
    ByteWriter writer(output);
    writer.bytes(channelHeader(session, isHandshake ? handshakeCounter : controlCounter));
    writer.bytes(body);
    if (isControl)
        writer.zeros(minimumChannelFrame - channelHeaderLength);
    return writer.finish();
}

ChannelHeader channelHeader(const ChannelSessionId& session, std::uint64_t counter)
{
    ChannelHeader header{version};
    std::ranges::copy(session, header.begin() + sessionOffset);
    storeBigEndian(header.data() + counterOffset, counter);
    return header;
}

} // namespace korvo::core
