#include "host/ingest/RecordLines.h"

#include "core/records/provider/RecordReader.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr std::size_t mostBytes = 2'097'152;
constexpr std::size_t longestNote = 16'384; // so that there is room for one in place of each record

// Where a record came from, as far as it says so.
struct RecordSource {
    ProviderRecordKind kind{};
    ProviderRecord::Text eventId, messageId, contentId;
    std::optional<std::uint32_t> blockIndex;
    ProviderRecord::Text toolId, parentToolId, requestId;
    std::optional<std::int64_t> requestNumber;
};

constexpr auto members(Record<RecordSource>)
{
    using S = RecordSource;
    return record(required("kind", &S::kind), optional("event_id", &S::eventId), optional("message_id", &S::messageId),
                  optional("content_id", &S::contentId), optional("block_index", &S::blockIndex),
                  optional("tool_id", &S::toolId), optional("parent_tool_id", &S::parentToolId),
                  optional("request_id", &S::requestId), optional("request_number", &S::requestNumber));
}

struct Truncation {
    std::uint64_t bytes = 0;
    std::span<const TruncatedValue> values;
    RecordSource source;
};

constexpr auto members(Record<Truncation>)
{
    return record(required("provider_record_bytes", &Truncation::bytes),
                  required("truncated_values", &Truncation::values), required("source", &Truncation::source));
}

std::size_t sizeOf(const RecordLine& line)
{
    return line.text.size() + 1;
}

Result<RecordLine> writeLine(const ProviderRecord& record, Arena& arena)
{
    const std::string_view text = TRY(stringifyJsonLimited(arena, record, {}, core::maximumRecordLine));
    // `data` is taken as the agent wrote it; a line feed between its tokens would cut the line in two.
    if (text.contains('\n'))
        return Error::InvalidRecord;
    return RecordLine{text, TRY(core::readProviderRecord(text, arena))};
}

Result<RecordLine> writeTruncation(const ProviderRecord& record, std::size_t bytes, Arena& arena)
{
    const Truncation truncation{.bytes = bytes,
                                .values = record.truncatedValues.value_or(std::span<const TruncatedValue>()),
                                .source = {.kind = record.kind,
                                           .eventId = record.eventId,
                                           .messageId = record.messageId,
                                           .contentId = record.contentId,
                                           .blockIndex = record.blockIndex,
                                           .toolId = record.toolId,
                                           .parentToolId = record.parentToolId,
                                           .requestId = record.requestId,
                                           .requestNumber = record.requestNumber}};
    ProviderRecord note{.provider = record.provider,
                        .kind = ProviderRecordKind::Status,
                        .sessionId = record.sessionId,
                        .turnId = record.turnId,
                        .scope = record.scope,
                        .name = truncatedRecordName,
                        .data = {},
                        .at = record.at};
    if (const auto data = stringifyJsonLimited(arena, truncation, {}, longestNote)) {
        note.data = {*data};
        if (auto line = writeLine(note, arena); line || line.error() == Error::OutOfMemory)
            return line;
    }
    // Whatever spoiled the record may have come along. What is left is all the host's own.
    note.sessionId = {};
    note.data = {TRY(stringifyJsonLimited(arena, Truncation{.bytes = bytes, .source = {.kind = record.kind}}, {},
                                          longestNote))};
    return writeLine(note, arena);
}

} // namespace

Result<std::span<RecordLine>> writeRecordLines(std::span<const ProviderRecord> records, Arena& arena)
{
    auto* const lines = arena.tryArray<RecordLine>(records.size());
    if (!lines)
        return Error::OutOfMemory;
    std::size_t total = 0;
    for (std::size_t place = 0; place < records.size(); ++place) {
        auto line = writeLine(records[place], arena);
        if (!line && line.error() != Error::OutOfMemory) {
            const auto text = stringifyJsonLimited(arena, records[place], {}, json::unlimited);
            line = writeTruncation(records[place], text ? text->size() : 0, arena);
        }
        total += sizeOf(*new (&lines[place]) RecordLine(TRY(std::move(line))));
    }
    const std::span written(lines, records.size());
    while (total > mostBytes) {
        const auto longest = std::ranges::max_element(written, {}, &sizeOf);
        const auto place = static_cast<std::size_t>(longest - written.begin());
        total -= sizeOf(*longest);
        *longest = TRY(writeTruncation(records[place], longest->text.size(), arena));
        total += sizeOf(*longest);
    }
    return written;
}

} // namespace korvo::host
