/*
 * Holds the items that a build step touches in memory, and writes each changed one as a single new
 * revision. Lookups go through `load`, which fills `items_` from the newest stored revision;
 * `store` then changes the item there and first has `remember` note its earlier state. `keep` or
 * `undo` ends a batch of such changes, and `write` puts what is left into the database. An item's
 * stored text is never loaded whole: `textFrom` says how long it is, and `text` holds just what
 * comes after.
 */
#include "client/store/history/StoredItems.h"

#include "base/Hash.h"
#include "client/store/history/HistoryRecords.h"
#include "core/records/history/ItemMetadata.h"

namespace korvo {
namespace {

using core::HistoryEntry;
using core::ItemId;

// Pieces begin at multiples of this within an epoch, as `writeText` fills one up before it begins
// the next.
constexpr std::size_t pieceSize = 64 * 1024;

constexpr Sql selectItem = "SELECT r.header,m.record FROM history_revisions r JOIN history_metadata m "
                           "ON m.digest=r.metadata WHERE r.generation=? AND r.id=? ORDER BY r.sequence DESC,r.line DESC LIMIT 1";
// Only an item's latest revision counts: a request that was pending at sequence 5 and isn't at 9
// still has the row of 5, but the later row rules it out.
constexpr Sql selectOpenRequests =
    "SELECT id FROM history_revisions r WHERE generation=? AND request=? AND pending=1 AND NOT EXISTS(SELECT 1 FROM "
    "history_revisions n WHERE n.generation=r.generation AND n.id=r.id AND (n.sequence,n.line)>(r.sequence,r.line)) "
    "ORDER BY sequence DESC,line DESC";

constexpr Sql hasMetadata = "SELECT COUNT(*) FROM history_metadata WHERE digest=?";
constexpr Sql insertMetadata = "INSERT INTO history_metadata(digest,record,labels,name,detail) VALUES(?,?,?,?,?)";
constexpr Sql insertItem = "INSERT INTO history_items(generation,id,first_sequence,first_line) VALUES(?,?,?,?)";
constexpr Sql insertRevision = "INSERT INTO history_revisions(generation,id,sequence,line,header,metadata,pending,"
                               "request) VALUES(?,?,?,?,?,?,?,?)";
constexpr Sql insertGap = "INSERT INTO history_text_gaps(generation,id,epoch_sequence,epoch_line,offset,sequence,line) "
                          "VALUES(?,?,?,?,?,?,?)";
constexpr Sql selectLastPiece = "SELECT offset,data FROM history_text WHERE generation=? AND id=? AND "
                                "epoch_sequence=? AND epoch_line=? ORDER BY offset DESC LIMIT 1";
// It replaces because the last piece is written again at its old offset once it has grown.
constexpr Sql writePiece = "INSERT OR REPLACE INTO history_text(generation,id,epoch_sequence,epoch_line,offset,data) "
                           "VALUES(?,?,?,?,?,?)";

// SQLite's integers are signed. The bits stay as they are, so the cast back in `writeText` gives
// the same value.
std::int64_t number(std::uint64_t value)
{
    return static_cast<std::int64_t>(value);
}

} // namespace

// An item that isn't stored is kept too, with an empty `now`, so it is looked up just once. The
// pointer stays good while more items are loaded, since an `unordered_map` doesn't move its
// elements and nothing here erases them.
Result<StoredItems::Item*> StoredItems::load(const ItemId& id, Arena& arena)
{
    if (const auto known = items_.find(id); known != items_.end())
        return &known->second;
    Item item;
    {
        auto row = TRY(store_.prepare(selectItem, asBytes(generation_), id.bytes()));
        if (TRY(row.step())) {
            const HistoryEntry entry = TRY(readEntry(asText(row.columnBlob(0)), target_));
            // The header carries the id as well; if it differs from the row's, the row can't be
            // trusted to describe this item.
            if (entry.id != id)
                return Error::InvalidStoredItem;
            item.now = Stored{entry, TRY(core::readMetadata(row.columnBlob(1), arena, memory_))};
            // New text goes on from the end of the stored one. With 100 stored bytes, `text` is
            // empty and its first byte will have offset 100.
            item.textFrom = entry.textBytes;
        }
    }
    return &items_.emplace(id, std::move(item)).first->second;
}

Result<std::optional<core::HistorySink::Stored>> StoredItems::findItem(const ItemId& id, Arena& arena)
{
    return TRY(load(id, arena))->now;
}

// The database knows requests from earlier steps, and `items_` those of this one. Once the stored
// ones are loaded, `items_` alone decides; a request that this step has already closed is found
// there as no longer pending, whatever its row says.
Result<std::optional<core::HistorySink::Stored>> StoredItems::findOpenRequest(std::string_view requestId, Arena& arena)
{
    // The ids are gathered first, so that the query is over before `load` runs its own for each.
    std::vector<ItemId> stored;
    {
        auto rows = TRY(store_.prepare(selectOpenRequests, asBytes(generation_), asBytes(requestId)));
        while (TRY(rows.step()))
            stored.push_back(TRY(ItemId::from(rows.columnBlob(0))));
    }
    for (const ItemId& id : stored)
        TRY(load(id, arena));

    const Stored* newest = nullptr;
    for (const auto& [id, item] : items_) {
        const bool fits = item.now && item.now->entry.pending && item.now->value.requestId.view() == requestId;
        if (fits && (!newest || newest->entry.revision < item.now->entry.revision))
            newest = &*item.now;
    }
    return newest ? std::optional(*newest) : std::nullopt;
}

// Only the first change of a batch is noted, as later ones must not overwrite the state to go back
// to. The reference holds until the next item is remembered, which may move `undo_`.
StoredItems::Undo& StoredItems::remember(const ItemId& id, Item& item)
{
    if (item.undo == 0) {
        undo_.push_back({.id = id,
                         .now = item.now,
                         .isNew = item.isNew,
                         .isChanged = item.isChanged,
                         .textFrom = item.textFrom,
                         .textSize = item.text.size(),
                         .gapCount = item.gaps.size()});
        item.undo = undo_.size();
    }
    return undo_[item.undo - 1];
}

// With 100 bytes stored, appending 20 must give an entry of 120 bytes; replacing by 30 sets
// `textFrom` to 0 and must give 30. The length is checked last, so after an error the item has
// already changed, and `undo` takes that back.
Outcome StoredItems::store(const HistoryEntry& entry, const core::ItemValue& value, core::TextChange change,
                           std::string_view text, Arena& arena)
{
    Item& item = *TRY(load(entry.id, arena));
    Undo& before = remember(entry.id, item);
    if (change == core::TextChange::Replace) {
        // What this batch appended is cut off first, so that the text as it was before the batch
        // is set aside. A second replacement in the batch has nothing more to save.
        if (!before.replaced) {
            item.text.resize(before.textSize);
            item.gaps.resize(before.gapCount);
            before.replaced.emplace(std::move(item.text), std::move(item.gaps));
        }
        item.text.clear();
        item.gaps.clear();
        item.textFrom = 0;
    } else if (change == core::TextChange::AppendAfterGap) {
        // The gap lies where the text ends now, so this must come before the new text is added.
        item.gaps.push_back({item.textFrom + item.text.size(), entry.revision});
    }
    item.text += text;
    // Must be asked before `now` is set below; an item counts as new if it had neither a row nor
    // an earlier change.
    item.isNew |= !item.now;
    changed_ += !item.isChanged;
    item.isChanged = true;
    item.now = Stored{entry, value};
    return item.textFrom + item.text.size() == entry.textBytes ? Outcome() : Error::InvalidStoredItem;
}

// Setting the places to 0 lets the next change to an item note a new state to go back to.
void StoredItems::keep()
{
    for (const Undo& undo : undo_)
        items_.at(undo.id).undo = 0;
    undo_.clear();
}

void StoredItems::undo()
{
    for (Undo& undo : undo_) {
        Item& item = items_.at(undo.id);
        // The old text has to be back before the cuts below, which then change nothing. Without a
        // replacement, the cuts alone drop what was appended.
        if (undo.replaced)
            std::tie(item.text, item.gaps) = std::move(*undo.replaced);
        item.text.resize(undo.textSize);
        item.gaps.resize(undo.gapCount);
        item.now = std::move(undo.now);
        item.isNew = undo.isNew;
        // Takes off only items that this batch was the first to change, and needs `isChanged` as
        // it was until here.
        changed_ -= item.isChanged && !undo.isChanged;
        item.isChanged = undo.isChanged;
        item.textFrom = undo.textFrom;
        item.undo = 0;
    }
    undo_.clear();
}

// The items stay marked as changed, so a second call would insert the same revisions again. An
// error ends the loop with the rows of earlier items already inserted.
Outcome StoredItems::write()
{
    for (auto& [id, item] : items_) {
        if (item.isChanged)
            TRY(writeItem(item));
    }
    return {};
}

Outcome StoredItems::writeItem(Item& item)
{
    const HistoryEntry& entry = item.now->entry;
    const core::ItemValue& value = item.now->value;
    const Bytes generation = asBytes(generation_);

    Arena arena;
    const Bytes record = TRY(core::writeMetadata(value, arena));
    const core::Digest hash = digest<Sha256>(record);
    // `selectItem` joins a revision with its metadata by this hash, and wouldn't find a revision
    // that lacks it.
    TRY(writeMetadata(value, hash, record));
    if (item.isNew)
        TRY(store_.execute(insertItem, generation, entry.id.bytes(), number(entry.first.sequence), entry.first.line));
    const std::string header = entryText(entry);
    // `pending` and the request's id get columns of their own besides the header, for
    // `selectOpenRequests` to search by.
    TRY(store_.execute(insertRevision, generation, entry.id.bytes(), number(entry.revision.sequence),
                       entry.revision.line, asBytes(header), Bytes(hash), entry.pending,
                       asBytes(value.requestId.view())));
    // These are just the gaps added since the item was loaded, so none is inserted twice.
    for (const TextGap& gap : item.gaps)
        TRY(store_.execute(insertGap, generation, entry.id.bytes(), number(entry.epoch.sequence), entry.epoch.line,
                           number(gap.offset), number(gap.revision.sequence), gap.revision.line));
    return writeText(item);
}

// Most revisions differ in nothing but their text, and share this.
Outcome StoredItems::writeMetadata(const core::ItemValue& value, Bytes digest, Bytes record)
{
    if (TRY(store_.queryInteger(hasMetadata, digest)) != 0)
        return {};
    const std::string labels = labelsText(labelsOf(value));
    TRY(store_.execute(insertMetadata, digest, record, asBytes(labels), asBytes(value.name.view()),
                       asBytes(value.detail.view())));
    return {};
}

// The last piece is filled up first, so that a text which grows by a few words a step still lies in whole pieces. Older
// snapshots read no further than their own end.
Outcome StoredItems::writeText(const Item& item)
{
    const HistoryEntry& entry = item.now->entry;
    std::string_view text = item.text;
    std::uint64_t offset = item.textFrom;
    const auto write = [&](std::uint64_t place, std::string_view piece) {
        return store_.execute(writePiece, asBytes(generation_), entry.id.bytes(), number(entry.epoch.sequence),
                              entry.epoch.line, number(place), asBytes(piece));
    };
    // At offset 0 the epoch has no piece to go on from. Otherwise, with 70,000 bytes stored and
    // 100,000 new ones, the last piece begins at 65,536 and holds 4,464; it takes 61,072 more, and
    // the other 38,928 go to a new piece at 131,072.
    if (!text.empty() && offset != 0) {
        std::uint64_t place = 0;
        std::string piece;
        {
            auto row = TRY(store_.prepare(selectLastPiece, asBytes(generation_), entry.id.bytes(),
                                          number(entry.epoch.sequence), entry.epoch.line));
            if (!TRY(row.step()))
                return Error::InvalidStoredItem;
            place = static_cast<std::uint64_t>(row.columnInteger(0));
            // A copy, because the column's bytes don't outlast the row.
            piece = asText(row.columnBlob(1));
        }
        // The stored pieces must end exactly where the new text begins, or the text would get a
        // hole or an overlap.
        if (place + piece.size() != offset)
            return Error::InvalidStoredItem;
        if (piece.size() < pieceSize) {
            const std::string_view more = text.substr(0, pieceSize - piece.size());
            piece += more;
            text.remove_prefix(more.size());
            offset += more.size();
            TRY(write(place, piece));
        }
    }
    for (; !text.empty(); offset += pieceSize) {
        const std::string_view piece = text.substr(0, pieceSize);
        TRY(write(offset, piece));
        text.remove_prefix(piece.size());
    }
    return {};
}

} // namespace korvo
