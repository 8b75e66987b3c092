/*
 * Turns a projection into one self-checking record and back. A header of fixed size holds the
 * magic, version, layout, target, cursor, body size and SHA-256 digest, and the body behind it
 * holds the rest. CheckpointWriter and CheckpointReader walk the projection in the same order with
 * no field names in between, so a step added, dropped or moved in one has to be matched in the
 * other, and the layout changed. Both are also passed to eachItemField, which is why their methods
 * share names. Reading checks the header step by step and builds a projection only when the digest
 * agrees.
 */
#include "core/records/projection/ProjectionCheckpoint.h"

#include "base/Text.h"
#include "core/records/memory/ByteCounter.h"

namespace korvo::core {
namespace {

constexpr std::string_view magic = "KRVK";
constexpr std::uint32_t version = 1;

// Counts up with every change of the body's layout or of what a field means: older checkpoints are then built anew from
// the events, and not misread.
constexpr std::string_view layout = "korvo-projection-layout-00000001";
static_assert(layout.size() == 32);

// 4 magic + 4 version + 32 layout + 48 target + 8 cursor + 4 body size + 32 digest = 132. The body
// starts at this offset, so a change to the header has to change the number too.
constexpr std::size_t headerSize = 132;
constexpr std::size_t longestText = 524'288; // pinned items may have more

template <class Writer>
class CheckpointWriter {
public:
    explicit CheckpointWriter(Writer& writer) : writer_(writer) {}

    void projection(const Projection& projection)
    {
        const RecordStream& stream = projection.stream;
        code(stream.provider);
        // The session goes out as a block of the greatest size, with zeros behind the used part,
        // and its real size follows. The reader can so take a fixed number of bytes first and cut
        // them afterwards.
        std::array<Byte, ProviderSession::maximumSize> session{};
        std::ranges::copy(asBytes(stream.session.view()), session.begin());
        writer_.bytes(session);
        count(stream.session.view().size());
        bytes(stream.message ? std::optional(stream.message->bytes()) : std::nullopt);
        count(stream.messageBytes);
        count(stream.messageRecords);
        const auto& link = stream.memo.link;
        bytes(link ? std::optional(Bytes(link->stream)) : std::nullopt);
        // Has no flag of its own: the one written with the stream part above stands for both
        // halves of the link, and the reader asks for it once.
        if (link)
            writer_.bytes(link->item.value);
        flag(projection.truncated);
        count(projection.historyStart);
        flag(stream.midRecord);
        // No count is written, so this relies on turns() being equally long in a new projection.
        // Vacant places are written too, which brings each turn back to the place it had.
        for (const TurnTable::Turn& turn : projection.turns.turns())
            this->turn(turn);
        text(stream.partial);
        writer_.bigEndian(static_cast<std::uint32_t>(projection.items.size()));
        for (std::size_t place = 0; place < projection.items.size(); ++place)
            item(projection.items.at(place));
    }

    void count(std::uint64_t number) { writer_.bigEndian(number); }
    void flag(bool value) { writer_.bigEndian(static_cast<Byte>(value)); }
    void flag(const std::optional<bool>& value)
    {
        if (present(value))
            flag(*value);
    }
    template <class Code>
    void code(Code value) { count(static_cast<std::uint64_t>(value)); }
    template <class Code>
    void code(const std::optional<Code>& value)
    {
        if (present(value))
            code(*value);
    }
    void number(const std::optional<std::int32_t>& value)
    {
        // Widened with its sign: -1 goes out as eight bytes of FF, and the reader gets -1 again by
        // going back the same way.
        if (present(value))
            count(static_cast<std::uint64_t>(std::int64_t{*value}));
    }
    void time(const std::optional<std::uint64_t>& value) { code(value); }
    void duration(const std::optional<std::uint64_t>& value) { code(value); }
    void notice(const std::optional<ProviderNotice>& notice)
    {
        if (present(notice)) {
            code(notice->reason);
            code(notice->recovery);
        }
        // Both times are written even without a notice, then as two 0 flags. An absent notice thus
        // takes three bytes, and the reader has to take the times in either case.
        code(notice ? notice->resetsAt : std::nullopt);
        code(notice ? notice->retryDelay : std::nullopt);
    }

private:
    template <class Value>
    bool present(const std::optional<Value>& value)
    {
        flag(value.has_value());
        return value.has_value();
    }

    void bytes(const std::optional<Bytes>& value)
    {
        if (present(value))
            writer_.bytes(*value);
    }

    void turn(const TurnTable::Turn& turn)
    {
        // The phase doubles as the mark of a used place: without one, a single 0 byte is written
        // and not even the key.
        if (!present(turn.phase))
            return;
        writer_.bytes(turn.key);
        code(*turn.phase);
        code(turn.startedAt);
        code(turn.endedAt);
    }

    void text(const ChunkedText& text)
    {
        // The whole size goes first and the chunks follow without borders, so the reader gets one
        // run of bytes and the division into chunks is not kept.
        writer_.bigEndian(static_cast<std::uint32_t>(text.size()));
        text.forEachChunk([&](std::string_view chunk) { writer_.bytes(asBytes(chunk)); });
    }

    void item(const Item& item)
    {
        writer_.bytes(item.id.value);
        eachItemField(*this, item.value);
        // Each of these texts is a 32-bit length and its bytes, so an empty one still takes four 0
        // bytes. They have to stay behind the fields, where the reader looks for them.
        for (const ItemText& each : itemTexts) {
            const std::string_view text = (item.value.*each.place).view();
            writer_.bigEndian(static_cast<std::uint32_t>(text.size()));
            writer_.bytes(asBytes(text));
        }
        text(item.text);
        count(item.changedAt);
        flag(item.pinned);
        flag(item.streaming);
        flag(item.textIncomplete);
    }

    Writer& writer_;
};

// Reads what the writer wrote. After the first fault everything reads as nothing, and `isSound` tells.
class CheckpointReader {
public:
    CheckpointReader(Bytes body, std::pmr::memory_resource& memory) : reader_(body), memory_(memory) {}

    // Bytes left over count as a fault too: the body has to be used up exactly.
    bool isSound() const { return sound_ && reader_.atEnd(); }

    // Needs stream.cursor to be set beforehand, as historyStart and each item's changedAt are
    // bounded by it. With a cursor of 0, an item with changedAt 5 would be a fault.
    void projection(Projection& projection, std::size_t itemLimit)
    {
        RecordStream& stream = projection.stream;
        code(stream.provider);
        const Bytes session = bytes(ProviderSession::maximumSize);
        const std::uint64_t sessionSize = count(ProviderSession::maximumSize);
        stream.session = ProviderSession(asText(session).substr(0, sessionSize));
        if (flag())
            stream.message = id<MessageId>();
        stream.messageBytes = static_cast<std::uint32_t>(count(RecordStream::maximumMessage));
        stream.messageRecords = static_cast<std::uint32_t>(count(Projection::mostLines));
        // A braced list is evaluated from left to right, so the stream part is read before the
        // item, as it was written. Function arguments would not promise that order.
        if (flag())
            stream.memo.link = {id<ItemId>().value, id<ItemId>()};
        projection.truncated = flag();
        projection.historyStart = count(stream.cursor);
        stream.midRecord = flag();
        for (TurnTable::Turn& turn : projection.turns.turns())
            this->turn(turn);
        stream.partial.append(text(RecordStream::maximumMessage));
        // The number is held against the limit before room is made for it, so the body cannot ask
        // for more items than are allowed. The loop below ends at the first fault instead of
        // making empty items for the rest.
        const std::size_t items = small(itemLimit);
        projection.items.makeRoomFor(sound_ ? items : 0);
        for (std::size_t i = 0; i < items && sound_; ++i)
            item(projection);
    }

    void flag(bool& value) { value = flag(); }
    void flag(std::optional<bool>& value)
    {
        if (flag())
            value = flag();
    }
    // The greatest code accepted is one less than the table's size: with 5 entries 4 passes and 5
    // is a fault, so the cast gets no number beyond the table.
    template <NamedEnumeration Code>
    void code(Code& value) { value = static_cast<Code>(count(enumerationTable<Code>().numbers.size() - 1)); }
    template <class Code>
    void code(std::optional<Code>& value)
    {
        if (flag())
            code(value.emplace());
    }
    template <std::integral Number>
    void code(Number& value)
    {
        // Bounded by the type's greatest value, so that the narrowing cannot cut off bits: an
        // 8-bit unsigned number would take 255 and refuse 256.
        value = static_cast<Number>(count(static_cast<std::uint64_t>(std::numeric_limits<Number>::max())));
    }
    void number(std::optional<std::int32_t>& value)
    {
        if (!flag())
            return;
        const auto number = static_cast<std::int64_t>(count());
        value = static_cast<std::int32_t>(number);
        // Catches a number that does not fit 32 bits: 2147483648 becomes -2147483648 in the cast
        // and is no longer equal.
        sound_ &= *value == number;
    }
    void time(std::optional<std::uint64_t>& value) { code(value); }
    void duration(std::optional<std::uint64_t>& value) { code(value); }
    void notice(std::optional<ProviderNotice>& notice)
    {
        if (flag()) {
            notice.emplace();
            code(notice->reason);
            code(notice->recovery);
        }
        // Read in any case, to stay in step with the writer, and dropped when there is no notice
        // to hold the times.
        ProviderNotice times;
        code(times.resetsAt);
        code(times.retryDelay);
        if (notice) {
            notice->resetsAt = times.resetsAt;
            notice->retryDelay = times.retryDelay;
        }
    }

private:
    Bytes bytes(std::size_t size)
    {
        const auto taken = reader_.bytes(size);
        // sound_ is only ever and-ed, so a fault sticks: later reads give empty bytes even where
        // enough of the body remains.
        sound_ &= taken.has_value();
        return sound_ ? *taken : Bytes();
    }

    // A number, or 0 and a fault when it is larger.
    template <std::unsigned_integral Number>
    Number bounded(std::uint64_t most)
    {
        const Bytes taken = bytes(sizeof(Number));
        // After a fault `taken` is empty and has no bytes to load, so sound_ has to be asked
        // first.
        const Number number = sound_ ? loadBigEndian<Number>(taken.data()) : Number{0};
        sound_ &= number <= most;
        return sound_ ? number : Number{0};
    }
    std::uint64_t count(std::uint64_t most = std::numeric_limits<std::uint64_t>::max())
    {
        return bounded<std::uint64_t>(most);
    }
    std::uint32_t small(std::size_t most) { return bounded<std::uint32_t>(most); }
    bool flag() { return bounded<Byte>(1) == 1; }

    template <class Id>
    Id id()
    {
        return Id::from(bytes(sizeof(Id))).value_or(Id());
    }

    // The result points into the body and is valid only as long as that is. The length is checked
    // against `most` before any of the text is taken.
    std::string_view text(std::size_t most) { return asText(bytes(small(most))); }

    void turn(TurnTable::Turn& turn)
    {
        if (!flag())
            return;
        turn.key = id<ItemId>().value;
        code(turn.phase.emplace());
        code(turn.startedAt);
        code(turn.endedAt);
    }

    void item(Projection& projection)
    {
        OwnedItem item = makeItem(id<ItemId>(), memory_);
        eachItemField(*this, item->value);
        for (const ItemText& each : itemTexts)
            item->value.*each.place = SharedText(text(RecordStream::maximumMessage), memory_);
        // The length is left open here because `pinned`, read further down, decides whether the
        // text may pass longestText. A length beyond the end of the body already fails in bytes().
        const std::string_view shown = text(std::numeric_limits<std::uint32_t>::max());
        item->text.append(shown);
        item->changedAt = count(projection.stream.cursor);
        item->pinned = flag();
        item->streaming = flag();
        item->textIncomplete = flag();
        // 524288 bytes pass for any item, 524289 only for a pinned one. An item with a fault is
        // still appended, but readCheckpoint then drops the whole projection.
        sound_ &= (item->pinned || shown.size() <= longestText) && isUtf8(shown);
        projection.items.append(std::move(item));
    }

    ByteReader reader_;
    std::pmr::memory_resource& memory_;
    bool sound_ = true;
};

// Runs the real writer on a counter instead of buffer space, so the size follows the layout by
// itself and needs no sum kept by hand.
std::size_t bodySize(const Projection& projection)
{
    ByteCounter counter;
    CheckpointWriter(counter).projection(projection);
    return counter.size();
}

} // namespace

std::size_t checkpointSize(const Projection& projection)
{
    return headerSize + bodySize(projection);
}

// The projection must have a target, which is read without a check. `into` may be larger than
// needed, but what lies behind the body must not be passed on to readCheckpoint, which wants the
// body to end where the checkpoint ends.
Outcome writeCheckpoint(const Projection& projection, MutableBytes into)
{
    const std::size_t size = bodySize(projection);
    if (into.size() < headerSize + size)
        return Error::BufferTooSmall;
    const MutableBytes body = into.subspan(headerSize, size);
    // The body comes before the header, because the digest in the header is taken over the
    // finished body.
    ByteWriter bodyWriter(body);
    CheckpointWriter(bodyWriter).projection(projection);

    ByteWriter header(into.first(headerSize));
    header.bytes(asBytes(magic));
    header.bigEndian(version);
    header.bytes(asBytes(layout));
    header.bytes(projection.target->bytes());
    header.bigEndian(projection.stream.cursor);
    header.bigEndian(static_cast<std::uint32_t>(size));
    header.bytes(digest<Sha256>(body));
    return {};
}

Result<Projection> readCheckpoint(Bytes checkpoint, const SessionTarget& target, std::uint64_t accepted,
                                  std::size_t itemLimit, std::pmr::memory_resource& memory)
{
    // A record that ends early is invalid, one of another version is told so as soon as that can be seen.
    ByteReader header(checkpoint);
    const auto field = [&](std::size_t size) -> Result<Bytes> {
        const auto bytes = header.bytes(size);
        return bytes ? *bytes : Result<Bytes>(Error::InvalidCheckpoint);
    };
    if (asText(TRY(field(4))) != magic)
        return Error::InvalidCheckpoint;
    // The version is compared before the layout is taken, so eight bytes with the right magic and
    // version 2 give UnsupportedVersion, while seven bytes give InvalidCheckpoint.
    if (loadBigEndian<std::uint32_t>(TRY(field(4)).data()) != version || asText(TRY(field(layout.size()))) != layout)
        return Error::UnsupportedVersion;
    if (!std::ranges::equal(TRY(field(sizeof target)), target.bytes()))
        return Error::WrongTarget;
    const auto cursor = loadBigEndian<std::uint64_t>(TRY(field(8)).data());
    // Equal is fine: a checkpoint at 40 can be used when 40 events are accepted, but not when 39
    // are.
    if (cursor > accepted)
        return Error::CheckpointAhead;
    const auto size = loadBigEndian<std::uint32_t>(TRY(field(4)).data());
    const Bytes expected = TRY(field(Sha256::size));
    const Bytes body = header.rest();
    if (body.size() != size || !std::ranges::equal(digest<Sha256>(body), expected))
        return Error::InvalidCheckpoint;

    Projection projection(memory);
    projection.target = target;
    // Has to stand before the body is read, which uses the cursor as a bound.
    projection.stream.cursor = cursor;
    CheckpointReader reader(body, memory);
    reader.projection(projection, itemLimit);
    if (!reader.isSound())
        return Error::InvalidCheckpoint;
    return projection;
}

} // namespace korvo::core
