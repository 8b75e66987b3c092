/*
 * Connects the history to storage behind C callbacks. Lookups go through `find`, which fetches an
 * entry with its metadata and checks them, and then `findItem` or `findOpenRequest` compares the
 * result with the key; `store` goes the other way. Answers are checked as outside input: an
 * unexpected status becomes `StorageFailed`, an entry that breaks the rules `InvalidStoredItem`,
 * and one of another session `WrongTarget`.
 */
#include "core/records/history/CallbackSink.h"

#include "core/records/EventExport.h"
#include "core/records/history/HistoryCursor.h"
#include "core/records/history/ItemMetadata.h"
#include "core/records/items/ItemExport.h"

namespace korvo::core {
namespace {

using Sink = korvo_history_sink;
// The callbacks' side relies on these offsets, so a field that moves has to fail the build here.
static_assert(sizeof(Sink) == 24 && offsetof(Sink, context) == 0 && offsetof(Sink, lookup) == 8 &&
              offsetof(Sink, store) == 16);

using Entry = korvo_history_entry;
static_assert(offsetof(Entry, target) == 0);
static_assert(offsetof(Entry, id) == 48);
static_assert(offsetof(Entry, first_sequence) == 80);
static_assert(offsetof(Entry, revision_sequence) == 88);
static_assert(offsetof(Entry, text_bytes) == 96);
static_assert(offsetof(Entry, epoch_sequence) == 104);
static_assert(offsetof(Entry, first_line) == 112);
static_assert(offsetof(Entry, revision_line) == 116);
static_assert(offsetof(Entry, epoch_line) == 120);
static_assert(offsetof(Entry, pending) == 124);
static_assert(offsetof(Entry, incomplete) == 128);

// `found` and `stored` may share a number because they answer different callbacks.
constexpr std::uint32_t found = 0, notFound = 1, stored = 0;

Entry exportEntry(const HistoryEntry& entry)
{
    Entry exported{
        .target = exportTarget(entry.target),
        .first_sequence = entry.first.sequence,
        .revision_sequence = entry.revision.sequence,
        .text_bytes = entry.textBytes,
        .epoch_sequence = entry.epoch.sequence,
        .first_line = entry.first.line,
        .revision_line = entry.revision.line,
        .epoch_line = entry.epoch.line,
        .pending = entry.pending,
        .incomplete = entry.incomplete,
    };
    std::ranges::copy(entry.id.value, exported.id);
    return exported;
}

// Turns an entry from the callback into one the core can use, or refuses it. `first` and `epoch`
// are each held against `revision`, but not against each other.
Result<HistoryEntry> importEntry(const Entry& entry, const SessionTarget& target)
{
    const HistoryEntry imported{
        .target = importTarget(entry.target),
        .id = *ItemId::from(entry.id),
        .first = {entry.first_sequence, entry.first_line},
        .revision = {entry.revision_sequence, entry.revision_line},
        .epoch = {entry.epoch_sequence, entry.epoch_line},
        .textBytes = entry.text_bytes,
        .pending = entry.pending == 1,
        .incomplete = entry.incomplete == 1,
    };
    if (imported.target != target)
        return Error::WrongTarget;
    const bool linesFit =
        std::max({entry.first_line, entry.revision_line, entry.epoch_line}) < HistoryCursor::mostLines;
    const bool inOrder = entry.first_sequence >= 1 && entry.epoch_sequence >= 1 &&
                         imported.first <= imported.revision && imported.epoch <= imported.revision;
    // The flags are tested as they came: a 2 was read as false above and would otherwise pass
    // unnoticed.
    if (!linesFit || !inOrder || entry.revision_sequence > HistoryCursor::lastSequence ||
        entry.text_bytes > HistoryCursor::lastSequence || entry.pending > 1 || entry.incomplete > 1)
        return Error::InvalidStoredItem;
    return imported;
}

} // namespace

Result<std::optional<HistorySink::Stored>> CallbackSink::findItem(const ItemId& id, Arena& arena)
{
    auto item = TRY(find(KORVO_HISTORY_ITEM_ID, id.bytes(), arena));
    // The key only told the callback what to look for; the entry has to show that it is that item.
    if (item && item->entry.id != id)
        return Error::InvalidStoredItem;
    return item;
}

Result<std::optional<HistorySink::Stored>> CallbackSink::findOpenRequest(std::string_view requestId, Arena& arena)
{
    auto item = TRY(find(KORVO_HISTORY_PENDING_REQUEST, asBytes(requestId), arena));
    // The key isn't the item's id, so the value's request id has to match. An item no longer
    // pending counts as a wrong answer, not as an absent one.
    if (item && (!item->entry.pending || item->value.requestId.view() != requestId))
        return Error::InvalidStoredItem;
    return item;
}

// Asks twice: for the metadata's length, then for the metadata. The two answers have to agree.
Result<std::optional<HistorySink::Stored>> CallbackSink::find(std::uint32_t keyKind, Bytes key, Arena& arena) const
{
    const korvo_target target = exportTarget(target_);
    // With empty `metadata` the call serves to learn the length, yet it fills the entry both
    // times.
    const auto look = [&](Entry& entry, MutableBytes metadata, std::uint64_t& length) {
        return sink_.lookup(sink_.context, &target, keyKind, key.data(), key.size(), &entry, metadata.data(),
                            metadata.size(), &length);
    };
    Entry first{}, second{};
    std::uint64_t length = 0, copied = 0;
    const std::uint32_t answer = look(first, {}, length);
    if (answer == notFound)
        return std::nullopt;
    if (answer != found)
        return Error::StorageFailed;
    // Bounded before the arena is asked for that many bytes.
    if (length < smallestMetadata || length > largestMetadata)
        return Error::InvalidStoredItem;
    const HistoryEntry entry = TRY(importEntry(first, target_));

    const MutableBytes metadata(static_cast<Byte*>(arena.allocate(length, 1)), length);
    // Even `notFound` is a failure now, since the first call found the item.
    if (look(second, metadata, copied) != found)
        return Error::StorageFailed;
    // An item rewritten between the two calls shows up here if its length or its entry changed.
    if (copied != length || importEntry(second, target_) != entry)
        return Error::InvalidStoredItem;
    return Stored{entry, TRY(readMetadata(metadata, arena, memory_))};
}

// The revision's sequence, the text length and both flags go out twice, in the entry and in the
// fields, from one source.
Outcome CallbackSink::store(const HistoryEntry& entry, const ItemValue& value, TextChange change, std::string_view text,
                            Arena& arena)
{
    const Entry exported = exportEntry(entry);
    const korvo_projection_item fields = exportItem(entry.id, value,
                                                    {.sequence = entry.revision.sequence,
                                                     .textLength = entry.textBytes,
                                                     .pending = entry.pending,
                                                     .textIncomplete = entry.incomplete});
    // Comes before the callback, so a value that can't be written stores nothing.
    const Bytes metadata = TRY(writeMetadata(value, arena));
    // `exported` and `fields` are locals, so the callback has to copy what it wants to keep. The
    // text goes with its length and needs no terminator.
    const std::uint32_t answer = sink_.store(sink_.context, &exported, &fields, metadata.data(), metadata.size(),
                                             static_cast<std::int32_t>(change), asBytes(text).data(), text.size());
    return answer == stored ? Outcome() : Error::StorageFailed;
}

} // namespace korvo::core
