/*
 * Turns a turn tracker into JSON text and back, and keeps that text sealed in the agent's
 * checkpoint row. Writing goes from `TurnTracker` through `StoredTracker` to text, then to a
 * sealed blob; reading takes the same way back and checks the lengths of lists and the cursor
 * before it gives out a tracker. Both ways must use the same session and the same
 * `RuntimePurpose`.
 */
#include "host/ingest/CheckpointTracker.h"

#include "base/JsonRecord.h"
#include "database/Store.h"
#include "host/session/RuntimeRecords.h"

namespace korvo::host {
namespace {

// This changes a row that is there and creates none, so the checkpoint of this session and
// incarnation has to be stored first.
constexpr Sql updateTracker = "UPDATE runtime_checkpoints SET tracker=?3 WHERE session=?1 AND incarnation=?2";
constexpr Sql selectTracker = "SELECT tracker FROM runtime_checkpoints WHERE session=? AND incarnation=?";

using Keys = std::span<const std::optional<AttentionKey>>;
using Flags = std::span<const bool>;

// The defaults are what a missing member reads as, and have to agree with those of a new
// `TurnTracker`: "{}" must give exactly that. The lists are views and own nothing: of the tracker
// when writing, of the arena when reading.
struct StoredTracker {
    TurnPhase phase = TurnPhase::Finished;
    bool providerWaiting = false;
    StoredDigest turn;
    bool started = false;
    bool exited = false;
    std::optional<Keys> pending;
    std::optional<Keys> resolved;
    std::uint8_t resolvedCursor = 0;
    std::optional<Flags> nonblocking;
    std::optional<Flags> persistent;
    bool wake = false;
};

// The names are the stored form. Each is optional, so that text written before a member existed
// can still be read; renaming one would make older text unreadable, since an unknown name is
// refused.
constexpr auto members(Record<StoredTracker>)
{
    using T = StoredTracker;
    return record(optional("phase", &T::phase), optional("provider_waiting", &T::providerWaiting),
                  optional("turn", &T::turn), optional("started", &T::started), optional("exited", &T::exited),
                  optional("pending", &T::pending), optional("resolved", &T::resolved),
                  optional("resolved_cursor", &T::resolvedCursor), optional("nonblocking", &T::nonblocking),
                  optional("persistent", &T::persistent), optional("wake", &T::wake));
}

// A list that is there has exactly as many entries as the tracker.
template <class Entry, std::size_t size>
bool take(const std::optional<std::span<const Entry>>& stored, std::array<Entry, size>& into)
{
    // A list that is missing leaves the tracker's entries as they were initialised.
    if (!stored)
        return true;
    if (stored->size() != size)
        return false;
    std::ranges::copy(*stored, into.begin());
    return true;
}

} // namespace

SecretBytes encodeTurnTracker(const TurnTracker& tracker)
{
    const StoredTracker stored{.phase = tracker.phase,
                               .providerWaiting = tracker.providerWaiting,
                               .turn = tracker.turn,
                               .started = tracker.started,
                               .exited = tracker.exited,
                               .pending = tracker.pending,
                               .resolved = tracker.resolved,
                               .resolvedCursor = tracker.resolvedCursor,
                               .nonblocking = tracker.nonblocking,
                               .persistent = tracker.persistent,
                               .wake = tracker.wake};
    std::string text = json::toText(stored).value();
    SecretBytes encoded(asBytes(text));
    // The text has been copied into `encoded`; the plain string is wiped before it gives its
    // memory back.
    wipe({reinterpret_cast<Byte*>(text.data()), text.size()});
    return encoded;
}

// The lists in `stored` point into the arena, which ends with this function, so `take` copies
// their entries into the tracker's own arrays.
Result<TurnTracker> decodeTurnTracker(std::string_view text)
{
    Arena arena;
    const auto stored = json::read<StoredTracker>(text, arena);
    if (!stored)
        return Error::CorruptStorage;
    TurnTracker tracker{.phase = stored->phase,
                        .providerWaiting = stored->providerWaiting,
                        .turn = stored->turn,
                        .started = stored->started,
                        .exited = stored->exited,
                        .pending = {},
                        .resolved = {},
                        .resolvedCursor = stored->resolvedCursor,
                        .wake = stored->wake};
    // The cursor is a place in `resolved`, which has 64 entries: 63 is the last that fits, and 64
    // is refused, as it would point past the end.
    const bool fits = take(stored->pending, tracker.pending) && take(stored->resolved, tracker.resolved) &&
                      take(stored->nonblocking, tracker.nonblocking) && take(stored->persistent, tracker.persistent) &&
                      tracker.resolvedCursor < tracker.resolved.size();
    return fits ? Result<TurnTracker>(tracker) : Error::CorruptStorage;
}

Outcome writeCheckpointTracker(Store& store, const StoreKeyMaterial& keys, const core::SessionTarget& session,
                               const TurnTracker& tracker, RandomSource& random)
{
    const SecretBytes text = encodeTurnTracker(tracker);
    // When sealing fails, this returns before the update, and the tracker stored earlier stays.
    const ByteVector sealed = TRY(sealCheckpointValue(keys, session, RuntimePurpose::Tracker, text, random));
    TRY(store.execute(updateTracker, session.session.text(), session.incarnation.text(), sealed));
    return {};
}

Result<TurnTracker> readCheckpointTracker(Store& store, const StoreKeyMaterial& keys,
                                          const core::SessionTarget& session)
{
    const std::string id = session.session.text();
    const std::string incarnation = session.incarnation.text();
    auto row = TRY(store.prepare(selectTracker, id, incarnation));
    // No row and an empty blob both mean that nothing was written yet, which is no error. A blob
    // that is there but can't be opened or read is one, and is never taken for a new agent.
    if (!TRY(row.step()) || row.columnBlob(0).empty())
        return TurnTracker();
    const SecretBytes text = TRY(openRuntimeRecord(keys, session, RuntimePurpose::Tracker, row.columnBlob(0)));
    return decodeTurnTracker(text.text());
}

} // namespace korvo::host
