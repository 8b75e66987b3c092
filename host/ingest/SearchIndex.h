#pragma once

#include "core/records/provider/ItemIdentity.h"
#include "host/ingest/RecordLedger.h"

// The messages of all sessions, to be found by their words: the latest 200,000. Each is named by the item that clients
// make of it.
namespace korvo::host {

// Takes in a whole message of the person or the agent; anything else is passed over. `sequence` is that of the event in
// which it begins.
Outcome indexMessage(Store& store, const core::SessionTarget& session, const ProviderRecord& record,
                     const core::ItemId& item, std::int64_t sequence);

// Some agents write a message only piece by piece. It is taken in when the last one has come: `lines` are the present
// batch up to there, `first` the event in which they begin, and what was before stands in the ledger.
Outcome indexStreamedMessage(Store& store, const core::SessionTarget& session, std::span<const RecordLine> lines,
                             const core::ItemId& item, std::int64_t first);

} // namespace korvo::host
