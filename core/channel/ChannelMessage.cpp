/*
 * Tells the records of an open channel apart by their first byte and builds the nine-byte ones.
 */
#include "core/channel/ChannelMessage.h"

namespace korvo::core {

Result<ChannelMessage> ChannelMessage::decode(Bytes record)
{
    if (record.empty())
        return ChannelMessage{ChannelMessageKind::Close};
    // Anything outside 0xF1 to 0xF4 counts as a chunk and isn't checked further here, whatever its
    // length.
    if (record[0] < 0xF1 || record[0] > 0xF4)
        return ChannelMessage{ChannelMessageKind::Chunk};
    if (record.size() != 9)
        return Error::Malformed;
    const ChannelMessage message{static_cast<ChannelMessageKind>(record[0]),
                                 loadBigEndian<std::uint64_t>(record.data() + 1)};
    // The one refusal accepted is thus F3 00 00 00 00 00 00 03 E8.
    if (message.kind == ChannelMessageKind::Refusal && message.value != refusalForCapacity)
        return Error::Malformed;
    return message;
}

std::array<Byte, 9> ChannelMessage::encode() const
{
    std::array<Byte, 9> record{static_cast<Byte>(kind)};
    storeBigEndian(record.data() + 1, value);
    return record;
}

} // namespace korvo::core
