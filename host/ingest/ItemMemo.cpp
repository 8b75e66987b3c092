/*
 * Stores the link between a message stream and its item as one JSON text per session, and reads it
 * back for the run that wrote it.
 */
#include "host/ingest/ItemMemo.h"

#include "base/JsonRecord.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

struct StoredMemo {
    core::IncarnationId incarnation;
    std::optional<core::Digest> stream;
    std::optional<core::ItemId> item;
};

constexpr auto members(Record<StoredMemo>)
{
    return record(required("incarnation", &StoredMemo::incarnation), optional("stream", &StoredMemo::stream),
                  optional("item", &StoredMemo::item));
}

// The run isn't part of the key, so a new run overwrites the old one's memo instead of adding
// another.
std::string memoKey(const core::SessionTarget& session)
{
    return "item-memo/v1/" + session.session.text();
}

} // namespace

Result<core::StreamMemo> readItemMemo(Store& store, const core::SessionTarget& session)
{
    const auto text = TRY(readMetaText(store, memoKey(session)));
    Arena arena;
    const auto stored = text ? json::read<StoredMemo>(*text, arena) : StoredMemo();
    // Stream and item stand together or not at all: one alone is damage.
    if (!stored || stored->stream.has_value() != stored->item.has_value())
        return Error::CorruptStorage;
    // No text, no link, or another run's link all give an empty memo, not an error.
    if (!stored->stream || stored->incarnation != session.incarnation)
        return core::StreamMemo();
    return core::StreamMemo{core::StreamMemo::Link{*stored->stream, *stored->item}};
}

Outcome writeItemMemo(Store& store, const core::SessionTarget& session, const core::StreamMemo& memo)
{
    StoredMemo stored{.incarnation = session.incarnation, .stream = {}, .item = {}};
    if (memo.link) {
        stored.stream = memo.link->stream;
        stored.item = memo.link->item;
    }
    return writeMetaText(store, memoKey(session), TRY(json::toText(stored)));
}

} // namespace korvo::host
