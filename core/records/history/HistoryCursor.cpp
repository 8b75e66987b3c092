/*
 * Turns a cursor into one flat little-endian checkpoint and back. The writer and the reader go
 * through the same fields in the same order, so a change to one needs the same change in the other
 * and in the fixed size. `checkpointSize` tells how much room the writer needs. The reader bounds
 * each length before it takes the bytes, and checks how the fields fit together once they are all
 * read.
 */
#include "core/records/history/HistoryCursor.h"

#include "base/Text.h"

namespace korvo::core {
namespace {

constexpr std::string_view magic = "KRVH";
constexpr std::uint32_t version = 1;
// All but the session id and the partial text, which add their own lengths: with 10 and 5 bytes of
// them a checkpoint takes 214.
constexpr std::size_t fixedSize = 199;
constexpr std::size_t largestCheckpoint = 2'097'664;

// An absent value takes the same room as a present one, which keeps the fixed size true.
template <class Id>
void writeOptional(ByteWriter& writer, const std::optional<Id>& value)
{
    writer.littleEndian(static_cast<Byte>(value.has_value()));
    if (value)
        writer.bytes(value->value);
    else
        writer.zeros(sizeof(Id));
}

// The fields of a checkpoint; running out of them is its fault.
class CheckpointFields {
public:
    explicit CheckpointFields(Bytes bytes) : reader_(bytes) {}

    Result<Bytes> bytes(std::size_t size)
    {
        const auto taken = reader_.bytes(size);
        return taken ? taken : Error::InvalidCheckpoint;
    }

    template <std::unsigned_integral Number>
    Result<Number> number()
    {
        return loadLittleEndian<Number>(TRY(bytes(sizeof(Number))).data());
    }

    Result<bool> flag()
    {
        const Byte value = TRY(number<Byte>());
        return value <= 1 ? Result<bool>(value == 1) : Error::InvalidCheckpoint;
    }

    // A flag and room for the value, which is zeros when it is absent.
    template <class Id>
    Result<std::optional<Id>> optional()
    {
        const bool present = TRY(flag());
        const Id id = TRY(Id::from(TRY(bytes(sizeof(Id)))));
        // Zeros are the one form of an absent value. Anything else would be lost when the
        // checkpoint is written again.
        if (!present && !id.isZero())
            return Error::InvalidCheckpoint;
        return present ? std::optional(id) : std::nullopt;
    }

    bool atEnd() const { return reader_.atEnd(); }

private:
    ByteReader reader_;
};

using LinkBytes = Identifier<struct LinkTag, sizeof(StreamMemo::Link)>;

// Rules between fields that are each valid alone. A segment can't start ahead of the cursor, the
// omitted range has both ends or neither, and a stream is mid-record just behind a gap. Counts
// need a message to belong to, and a session id needs a provider.
bool isSound(const HistoryCursor& cursor)
{
    const RecordStream& stream = cursor.stream;
    return stream.cursor <= HistoryCursor::lastSequence && cursor.segmentAfter <= stream.cursor &&
           stream.fragmentStart <= stream.cursor && stream.omittedThrough <= stream.cursor &&
           stream.omittedFrom <= stream.omittedThrough && (stream.omittedFrom == 0) == (stream.omittedThrough == 0) &&
           (stream.midRecord ? cursor.segmentAfter != 0 : stream.fragmentStart == 0) &&
           stream.messageBytes <= RecordStream::maximumMessage && stream.messageRecords <= HistoryCursor::mostLines &&
           (stream.message || (stream.messageBytes == 0 && stream.messageRecords == 0)) &&
           (stream.provider || stream.session.empty());
}

} // namespace

std::size_t checkpointSize(const HistoryCursor& cursor)
{
    return fixedSize + cursor.stream.session.view().size() + cursor.stream.partial.size();
}

Outcome writeCheckpoint(const SessionTarget& target, const HistoryCursor& cursor, MutableBytes into)
{
    const RecordStream& stream = cursor.stream;
    const std::string_view session = stream.session.view();
    ByteWriter writer(into);
    writer.bytes(asBytes(magic));
    writer.littleEndian(version);
    writer.bytes(target.bytes());
    writer.littleEndian(stream.cursor);
    // All ones stand for no provider, since zero could be taken for a kind.
    writer.littleEndian(stream.provider ? static_cast<std::uint32_t>(*stream.provider) : ~std::uint32_t{0});
    writer.littleEndian(static_cast<std::uint32_t>(session.size()));
    writer.bytes(asBytes(session));
    writeOptional(writer, stream.message);
    writer.littleEndian(stream.messageBytes);
    writer.littleEndian(stream.messageRecords);
    const auto& link = stream.memo.link;
    writeOptional(writer, link ? std::optional(std::bit_cast<LinkBytes>(*link)) : std::nullopt);
    writer.littleEndian(cursor.segmentAfter);
    writer.littleEndian(static_cast<Byte>(stream.midRecord));
    writer.littleEndian(stream.fragmentStart);
    writer.littleEndian(stream.omittedFrom);
    writer.littleEndian(stream.omittedThrough);
    writer.littleEndian(static_cast<std::uint32_t>(stream.partial.size()));
    stream.partial.forEachChunk([&](std::string_view chunk) { writer.bytes(asBytes(chunk)); });
    TRY(writer.finish());
    return {};
}

// Expects a fresh cursor: an absent provider or link isn't cleared, and the partial text is
// appended. Fields are filled in as they are read, so after a refusal `into` is half changed and
// must be dropped.
Outcome readCheckpoint(Bytes checkpoint, const SessionTarget& target, HistoryCursor& into)
{
    if (checkpoint.size() > largestCheckpoint)
        return Error::RecordLimit;
    CheckpointFields fields(checkpoint);
    if (asText(TRY(fields.bytes(4))) != magic || TRY(fields.number<std::uint32_t>()) != version)
        return Error::UnsupportedVersion;

    RecordStream& stream = into.stream;
    // Remembered, and answered further down: a checkpoint that is cut short is reported as such
    // even when it belongs to another target.
    const bool isOurs = std::ranges::equal(TRY(fields.bytes(sizeof target)), target.bytes());
    stream.cursor = TRY(fields.number<std::uint64_t>());
    const auto provider = TRY(fields.number<std::uint32_t>());
    if (provider <= static_cast<std::uint32_t>(AgentKind::Terminal))
        stream.provider = static_cast<AgentKind>(provider);
    else if (provider != ~std::uint32_t{0})
        return Error::InvalidStoredItem;

    const auto sessionSize = TRY(fields.number<std::uint32_t>());
    if (sessionSize > ProviderSession::maximumSize)
        return Error::RecordLimit;
    const std::string_view session = asText(TRY(fields.bytes(sessionSize)));
    if (!isUtf8(session) || session.contains('\0'))
        return Error::InvalidCheckpoint;
    stream.session = ProviderSession(session);

    stream.message = TRY(fields.optional<MessageId>());
    stream.messageBytes = TRY(fields.number<std::uint32_t>());
    stream.messageRecords = TRY(fields.number<std::uint32_t>());
    if (const auto link = TRY(fields.optional<LinkBytes>()))
        stream.memo.link = std::bit_cast<StreamMemo::Link>(*link);
    into.segmentAfter = TRY(fields.number<std::uint64_t>());
    stream.midRecord = TRY(fields.flag());
    stream.fragmentStart = TRY(fields.number<std::uint64_t>());
    stream.omittedFrom = TRY(fields.number<std::uint64_t>());
    stream.omittedThrough = TRY(fields.number<std::uint64_t>());

    const auto partialSize = TRY(fields.number<std::uint32_t>());
    if (partialSize > RecordStream::maximumMessage)
        return Error::RecordLimit;
    const std::string_view partial = asText(TRY(fields.bytes(partialSize)));
    // Bytes left over are refused, so a checkpoint has exactly the length its two sizes call for.
    if (!fields.atEnd())
        return Error::InvalidCheckpoint;
    if (!isOurs)
        return Error::WrongTarget;
    // The partial text is the end of the message so far, so it can't be longer than the message.
    if (!isSound(into) || partialSize > stream.messageBytes)
        return Error::InvalidCheckpoint;
    stream.partial.append(partial);
    return {};
}

} // namespace korvo::core
