/*
 * Turns an item's value into the little-endian bytes that the caller stores, and back.
 * `eachItemField` drives both the writer and the reader, and `itemTexts` orders the texts, so the
 * two directions can't disagree on the order of fields. The version comes first, then the fixed
 * fields, then each text behind its 32-bit length. The reader remembers its first fault and gives
 * empty values from there on, so a run of fields needs only one check at its end.
 */
#include "core/records/history/ItemMetadata.h"

#include "base/Text.h"
#include "core/records/provider/RecordReader.h"

namespace korvo::core {
namespace {

constexpr std::uint32_t version = 1;
// Bytes of the version and of what `eachItemField` writes; the texts are counted apart. The buffer
// is cut to this size, so a new field must be added here too.
constexpr std::size_t fixedSize = 120;
constexpr std::uint32_t absentCode = ~std::uint32_t{0};
constexpr std::uint64_t absentTime = ~std::uint64_t{0};
constexpr std::uint64_t latestTime = std::numeric_limits<std::int64_t>::max();

// Codes are 32 bits, absent ones all set. Numbers that may be 0 stand behind a flag; a time of 0 is none.
class MetadataWriter {
public:
    explicit MetadataWriter(ByteWriter& writer) : writer_(writer) {}

    void flag(bool value) { writer_.littleEndian(std::uint32_t{value}); }
    void flag(const std::optional<bool>& value) { writer_.littleEndian(value ? std::uint32_t{*value} : absentCode); }
    template <class Code>
    void code(Code value) { writer_.littleEndian(static_cast<std::uint32_t>(value)); }
    template <class Code>
    void code(const std::optional<Code>& value)
    {
        writer_.littleEndian(value ? static_cast<std::uint32_t>(*value) : absentCode);
    }
    // An absent number is written as two zeros, and -1 as a 1 followed by 32 set bits.
    void number(const std::optional<std::int32_t>& value)
    {
        flag(value.has_value());
        writer_.littleEndian(static_cast<std::uint32_t>(value.value_or(0)));
    }
    void time(const std::optional<std::uint64_t>& value) { writer_.littleEndian(value.value_or(0)); }
    // A duration of 0 is a real value, unlike a time of 0, hence the flag. `time` serves only to
    // write the eight bytes.
    void duration(const std::optional<std::uint64_t>& value)
    {
        flag(value.has_value());
        time(value);
    }
    // Takes 24 bytes with or without a notice: two codes of 4 and two numbers of 8. This keeps the
    // fixed part fixed.
    void notice(const std::optional<ProviderNotice>& notice)
    {
        code(notice ? std::optional(notice->reason) : std::nullopt);
        code(notice ? std::optional(notice->recovery) : std::nullopt);
        const bool resets = notice && notice->resetsAt, retries = notice && notice->retryDelay;
        writer_.littleEndian(resets ? static_cast<std::uint64_t>(*notice->resetsAt) : absentTime);
        writer_.littleEndian(retries ? std::uint64_t{*notice->retryDelay} : absentTime);
    }

private:
    ByteWriter& writer_;
};

// The first fault is kept, and everything after it reads as nothing.
class MetadataReader {
public:
    explicit MetadataReader(Bytes metadata) : reader_(metadata) {}

    Outcome outcome() const { return error_ ? Outcome(*error_) : Outcome(); }
    bool atEnd() const { return reader_.atEnd(); }

    void flag(bool& value) { value = number32(1, Error::InvalidStoredItem) == 1; }
    void flag(std::optional<bool>& value)
    {
        if (const auto code = optionalCode(1))
            value = *code == 1;
    }
    // A code past the enumeration's last is a fault, so the cast doesn't yield a value outside the
    // table.
    template <class Code>
    void code(Code& value) { value = static_cast<Code>(number32(lastOf<Code>(), Error::InvalidStoredItem)); }
    template <class Code>
    void code(std::optional<Code>& value)
    {
        if (const auto code = optionalCode(lastOf<Code>()))
            value = static_cast<Code>(*code);
    }
    void number(std::optional<std::int32_t>& value)
    {
        bool present = false;
        flag(present);
        // An absent number must be stored as 0, so the limit is then 0. A present one may use all
        // 32 bits: 0xFFFFFFFF comes back as -1.
        const std::uint32_t number = number32(present ? absentCode : 0, Error::InvalidStoredItem);
        if (present)
            value = static_cast<std::int32_t>(number);
    }
    void time(std::optional<std::uint64_t>& value)
    {
        if (const std::uint64_t time = number64(latestTime); time != 0)
            value = time;
    }
    void duration(std::optional<std::uint64_t>& value)
    {
        bool present = false;
        flag(present);
        // As with numbers, what stands behind a cleared flag must be 0.
        const std::uint64_t duration = number64(present ? latestTime : 0);
        if (present)
            value = duration;
    }
    void notice(std::optional<ProviderNotice>& notice)
    {
        std::optional<ProviderLimitReason> reason;
        std::optional<NoticeRecovery> recovery;
        code(reason);
        code(recovery);
        // Read without a limit, because the mark for an absent time lies above `latestTime`. The
        // ranges are checked below, once absent ones are set aside.
        const std::uint64_t resetsAt = number64(absentTime), retryDelay = number64(absentTime);
        // Reason and recovery are there together or not at all.
        if (reason.has_value() != recovery.has_value())
            return fail(Error::InvalidStoredItem);
        if (!reason) {
            // Without a notice both times must carry the absent mark; a plain 0 is refused.
            if (resetsAt != absentTime || retryDelay != absentTime)
                fail(Error::InvalidStoredItem);
            return;
        }
        notice = ProviderNotice{.reason = *reason, .recovery = *recovery};
        if (resetsAt != absentTime) {
            // Keeps the time small enough to be multiplied by 1000 within a signed 64-bit number.
            if (resetsAt > latestTime / 1000)
                return fail(Error::InvalidProviderField);
            notice->resetsAt = static_cast<std::int64_t>(resetsAt);
        }
        if (retryDelay != absentTime) {
            // `absentCode` serves here as the largest 32-bit number, since the delay is stored in
            // 64 bits but held in 32.
            if (retryDelay > absentCode)
                return fail(Error::InvalidStoredItem);
            notice->retryDelay = static_cast<std::uint32_t>(retryDelay);
        }
    }

    std::string_view text(const ItemText& rules)
    {
        // The length is held to the text's own limit before any bytes are taken; more than that is
        // `RecordLimit`.
        const std::string_view text =
            asText(bytes(number32(static_cast<std::uint32_t>(rules.most), Error::RecordLimit)));
        if (!isUtf8(text) || (!rules.mayHoldZeros && text.contains('\0')))
            fail(Error::InvalidStoredItem);
        return text;
    }

    // Gives 0 for a number over the limit, so a length that is too large takes no bytes at all.
    std::uint32_t number32(std::uint32_t most, Error tooLarge)
    {
        const Bytes taken = bytes(4);
        const std::uint32_t number = taken.empty() ? 0 : loadLittleEndian<std::uint32_t>(taken.data());
        if (number > most)
            fail(tooLarge);
        return number > most ? 0 : number;
    }

private:
    template <class Code>
    static constexpr std::uint32_t lastOf()
    {
        // Codes run from 0, so a table of five numbers ends at code 4.
        return static_cast<std::uint32_t>(enumerationTable<Code>().numbers.size() - 1);
    }

    // Unlike `number32`, gives back even a number that is too large. The fault it records is what
    // keeps the value from being used.
    std::uint64_t number64(std::uint64_t most)
    {
        const Bytes taken = bytes(8);
        const std::uint64_t number = taken.empty() ? 0 : loadLittleEndian<std::uint64_t>(taken.data());
        if (number > most)
            fail(Error::InvalidStoredItem);
        return number;
    }

    // The absent mark is looked for before the range, as it lies above every code in the
    // enumeration.
    std::optional<std::uint32_t> optionalCode(std::uint32_t last)
    {
        const std::uint32_t code = number32(absentCode, Error::InvalidStoredItem);
        if (code == absentCode)
            return std::nullopt;
        if (code > last)
            fail(Error::InvalidStoredItem);
        return code;
    }

    Bytes bytes(std::size_t size)
    {
        const auto taken = reader_.bytes(size);
        if (!taken)
            fail(Error::InvalidCheckpoint);
        // After a fault nothing more is handed out, even if the bytes are there. The number
        // readers take the empty result as 0.
        return error_ ? Bytes() : *taken;
    }

    void fail(Error error)
    {
        if (!error_)
            error_ = error;
    }

    ByteReader reader_;
    std::optional<Error> error_;
};

} // namespace

Result<Bytes> writeMetadata(const ItemValue& value, Arena& arena)
{
    const std::size_t size = fixedSize + itemTexts.size() * 4 + value.textBytes();
    // Checked before the arena is asked, so a value that is too large costs no memory.
    if (size > largestMetadata)
        return Error::RecordLimit;
    ByteWriter writer({static_cast<Byte*>(arena.allocate(size, 1)), size});
    writer.littleEndian(version);
    MetadataWriter form(writer);
    eachItemField(form, value);
    for (const ItemText& each : itemTexts) {
        const std::string_view text = (value.*each.place).view();
        writer.littleEndian(static_cast<std::uint32_t>(text.size()));
        writer.bytes(asBytes(text));
    }
    return Bytes(TRY(writer.finish()));
}

Result<ItemValue> readMetadata(Bytes metadata, Arena& arena, std::pmr::memory_resource& memory)
{
    MetadataReader reader(metadata);
    // Metadata shorter than four bytes reads as version 0 but has left a fault, which is returned
    // instead of `UnsupportedVersion`. An intact 2 has no fault and gives that error.
    if (reader.number32(absentCode, Error::InvalidCheckpoint) != version)
        return reader.outcome() ? Error::UnsupportedVersion : reader.outcome().error();
    ItemValue value;
    eachItemField(reader, value);
    TRY(reader.outcome());
    for (const ItemText& each : itemTexts) {
        const std::string_view text = reader.text(each);
        // Asked after each text, so that one with a fault is never copied into `memory`.
        TRY(reader.outcome());
        value.*each.place = SharedText(text, memory);
    }
    // Bytes left over mean that the lengths don't add up to the record.
    if (!reader.atEnd())
        return Error::InvalidCheckpoint;
    TRY(checkRecordData(value.detail.view(), arena));
    return value;
}

} // namespace korvo::core
