/*
 * Stores a batch of record lines twice: as base64 pieces in `events` and as one JSON array in
 * `provider_records`. `ledgerKey` names the batch by its place in the session, `findStoredBatch`
 * looks whether that place is taken, and `storeBatch` fills it. A batch that is taken in again
 * from the same place is thus found instead of stored twice.
 */
#include "host/ingest/RecordLedger.h"

#include "base/Hash.h"
#include "database/Store.h"

namespace korvo::host {
namespace {

constexpr Sql selectBatch =
    "SELECT last_sequence,digest FROM provider_records WHERE session=? AND incarnation=? AND key=?";
constexpr Sql insertEvent = "INSERT INTO events(session,incarnation,sequence,kind,data,message,correlation) "
                            "VALUES(?,?,?,'structured',?,?,?)";
constexpr Sql insertBatch = "INSERT INTO provider_records(session,incarnation,key,first_sequence,last_sequence,data,"
                            "digest) VALUES(?,?,?,?,?,?,?)";

// Lines "a" and "b" with "[", "," and "]" give "[a,b]". No lines give just the two ends. The first
// line is known by its address, so the loop must go by reference. The size counts one separator
// too many, which only reserves a little more.
std::string joined(std::span<const RecordLine> lines, std::string_view before, std::string_view between,
                   std::string_view after)
{
    std::size_t size = before.size() + after.size();
    for (const RecordLine& line : lines)
        size += line.text.size() + between.size();
    std::string text;
    text.reserve(size);
    text += before;
    for (const RecordLine& line : lines) {
        text += &line == &lines.front() ? std::string_view() : between;
        text += line.text;
    }
    return text += after;
}

} // namespace

// The first digest covers the session, the run and the last sequence, but not the bytes; the
// second covers the turn and the bytes. So other content at the same place shows as a conflict.
// The slot must have an agent, and its sequence must not have moved on when a batch is looked up
// again.
LedgerKey ledgerKey(const SessionSlot& slot, std::string_view bytes)
{
    std::array<Byte, 8> count;
    storeBigEndian(count.data(), static_cast<std::uint64_t>(slot.lastSequence));
    const core::SessionTarget& run = slot.target;
    return {{digest<Sha256>("korvo.provider.ingestion.v1", run.session.text(), run.incarnation.text(), count)},
            {digest<Sha256>(slot.agent->tracker.turn.bytes(), bytes)}};
}

Result<std::optional<std::int64_t>> findStoredBatch(Store& store, const core::SessionTarget& session,
                                                    const LedgerKey& key)
{
    const std::string id = session.session.text();
    const std::string incarnation = session.incarnation.text();
    auto row = TRY(store.prepare(selectBatch, id, incarnation, key.key.bytes()));
    if (!TRY(row.step()))
        return std::nullopt;
    // The place is taken by other content, so the stored batch can't stand for this one.
    if (!std::ranges::equal(row.columnBlob(1), key.content.bytes()))
        return Error::CorruptStorage;
    return row.columnInteger(0);
}

Result<std::int64_t> storeBatch(Store& store, const SessionSlot& slot, const LedgerKey& key,
                                std::span<const RecordLine> lines)
{
    const std::string session = slot.target.session.text();
    const std::string incarnation = slot.target.incarnation.text();
    const std::string correlation = slot.correlation.text();
    const core::MessageId message = messageOf(key);
    const std::string events = joined(lines, "", "\n", "\n");

    std::int64_t last = slot.lastSequence;
    // Pieces are cut by size, not at line ends, and each is encoded by itself. Text of two and a
    // half times `eventPiece` makes three events, and a line may run from one into the next. The
    // limit is checked before `last` is raised, as it would overflow otherwise.
    for (std::size_t start = 0; start < events.size(); start += eventPiece) {
        if (last == INT64_MAX)
            return Error::EventLimit;
        const std::string piece = base64Text(asBytes(std::string_view(events).substr(start, eventPiece)));
        TRY(store.execute(insertEvent, session, incarnation, ++last, piece, message.bytes(), correlation));
    }
    // The row spans the sequences of all the pieces. The slot isn't changed here; the caller
    // learns the new last sequence from the result.
    TRY(store.execute(insertBatch, session, incarnation, key.key.bytes(), slot.lastSequence + 1, last,
                      joined(lines, "[", ",", "]"), key.content.bytes()));
    return last;
}

// Taken from the start of the place's digest, so all events of a batch share one message id, and
// it comes out the same each time.
core::MessageId messageOf(const LedgerKey& key)
{
    return core::MessageId::from(key.key.bytes().first<core::MessageId().value.size()>()).value();
}

} // namespace korvo::host
