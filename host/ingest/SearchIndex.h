#pragma once

#include "core/records/provider/ItemIdentity.h"
#include "host/ingest/RecordLedger.h"

// The messages of all sessions, to be found by their words.
namespace korvo::host {

// A line of a batch with the item that clients make of it.
struct IndexedLine {
    const RecordLine& line;
    const core::ItemId& item;
    std::int64_t sequence; // of the event that it begins in
};

// Takes in a message of the person or the agent; anything else is passed over, and so are the pieces of one that comes
// whole later. The index keeps the latest 200,000.
Outcome indexMessage(Store& store, const core::SessionTarget& session, const IndexedLine& line);

} // namespace korvo::host
