#include "core/channel/ChannelMessage.h"
#include "core/channel/DirectChunks.h"

#include <cstdlib>

// Records of an open channel, one behind the other: each is a length in three bytes, the number of bytes that are given
// in one, and these; zeros make up the rest, so that a short input can have long chunks.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo;
    using namespace korvo::core;
    static ByteVector buffer(150'000);
    static const ByteVector wiped(buffer.size());
    ChunkAssembler assembler(buffer);
    ByteReader reader({data, size});
    for (int records = 0; records < 8 && reader.rest().size() >= 4; ++records) {
        const std::uint32_t head = reader.bigEndian<std::uint32_t>().value();
        const Bytes given = reader.bytes(std::min<std::size_t>(head & 0xFF, reader.rest().size())).value();
        ByteVector record(std::min<std::size_t>(head >> 8, 140'000));
        std::copy_n(given.begin(), std::min(given.size(), record.size()), record.begin());

        const auto message = ChannelMessage::decode(record);
        if (!message || message->kind != ChannelMessageKind::Chunk)
            continue;
        const auto envelope = assembler.push(record);
        if (!envelope && buffer != wiped)
            std::abort(); // a refused chunk leaves nothing of those before it
        if (envelope && *envelope && !decodeEnvelopeFrame(**envelope))
            std::abort();
        if (!envelope || *envelope)
            assembler.reset();
    }
    assembler.reset();
    return 0;
}
