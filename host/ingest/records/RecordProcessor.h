#pragma once

#include "host/ingest/AgentRuntime.h"
#include "host/request/Call.h"
#include "host/session/SessionSlot.h"

namespace korvo {
class Store;
}

// Holds what an agent said against what the store knows of its turns, tools and requests, before any of it is stored.
namespace korvo::host {

struct RecordBatch {
    const SessionSlot& slot;
    const AgentRuntime& runtime;
    std::span<const ProviderRecord> records;
    Moment now;
};

// The records to store, at most 64: noise and what came before is left out, contradictions end the agent by name
// (`WrongProviderTurn`, `ProviderToolConflict`, `ToolOutcomeConflict` …), open tools and requests are closed with their
// turn. The rows about turns, tools and requests are written here, so only within a write transaction, which is to be
// undone when this fails. Everything lies in the arena or where the batch's records have it.
Result<std::span<ProviderRecord>> processProviderRecords(Store& store, const RecordBatch& batch, Arena& arena);

} // namespace korvo::host
