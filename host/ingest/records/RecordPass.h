#pragma once

#include "database/Store.h"
#include "host/ingest/records/RecordProcessor.h"
#include "host/provider/Translation.h"

// The stages that each record of a batch goes through, and what they share. A stage may change the record, put others
// before it, leave it out, or end the agent with an error.
namespace korvo::host {

class RecordPass {
public:
    // `turn` is that of the batch, and lives as long as the records that come out.
    RecordPass(Store& store, const RecordBatch& batch, std::string_view turn, Arena& arena);

    Store& store;
    const RecordBatch& batch;
    Arena& arena;

    // As the store's rows have them. Whatever is bound to a statement has to outlive it.
    const std::string session;
    const std::string incarnation;

    const std::string_view turn; // the present one, or the last; empty before the first
    RecordList output;
    bool turnClosed = false;

    const core::SessionTarget& target() const { return batch.slot.target; }
    std::string_view turnOf(const ProviderRecord& record) const { return record.turnId.value_or(turn); }
};

enum class Next : std::uint8_t { Continue, LeaveOut };
using Stage = Result<Next>(RecordPass& pass, ProviderRecord& record);

// RequestReplies.cpp: what agents say of requests, the host's and their own
Stage checkClosing;
Stage checkHostReply;
Stage settleFollowup;
Stage checkPromptReply;

// CodexTurns.cpp
Stage bindCodexTurn;

// ClaudeTurns.cpp: whose turn a sub-agent's record belongs to
Stage placeClaudeRecord;

// ClaudeMessages.cpp
Stage bindClaudeMessage;

// RequestStages.cpp: approvals and questions
Stage nameFollowup;
Stage reviewCodexItem;
Stage reviewFileAndRisk;
Stage recordRequest;

// ToolRecords.cpp
Stage recordTool;

// TurnEnd.cpp
Stage closeTask;
Stage closeTurn;

} // namespace korvo::host
