#pragma once

#include "host/ingest/RecordLines.h"
#include "host/session/SessionSlot.h"

namespace korvo {
class Store;
}

// Every batch of an agent's records is a row of `provider_records`, and the same lines are the session's events. The
// row says what the batch was made from, so that one which comes again is known.
namespace korvo::host {

struct LedgerKey {
    StoredDigest key;     // the run and how far its events had come
    StoredDigest content; // the turn and the bytes that were read
};

LedgerKey ledgerKey(const SessionSlot& slot, std::string_view bytes);

// The last event of this very batch when it is stored already; none for a new one. `CorruptStorage` when another batch
// stands in its place.
Result<std::optional<std::int64_t>> findStoredBatch(Store& store, const core::SessionTarget& session,
                                                    const LedgerKey& key);

// Events hold the lines in pieces of 4,096 bytes.
inline constexpr std::size_t eventPiece = 4096;

// The number of its last event. `EventLimit` when there are no numbers left.
Result<std::int64_t> storeBatch(Store& store, const SessionSlot& slot, const LedgerKey& key,
                                std::span<const RecordLine> lines);

// The message whose records these are, as clients know it.
core::MessageId messageOf(const LedgerKey& key);

} // namespace korvo::host
