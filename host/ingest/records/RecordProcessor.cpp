/*
 * Passes a batch's records one at a time through a fixed chain of stages and gathers what comes
 * out in the list of one shared RecordPass. A stage can drop its record, which skips the stages
 * after it, or fail, which ends the whole batch. As the list grows record by record, a stage can
 * look at what this batch has put out before. Two sweeps over the finished list then restore the
 * truncation numbers and fill in missing turn ids.
 */
#include "host/ingest/records/RecordProcessor.h"

#include "host/ingest/TurnMoves.h"
#include "host/ingest/records/RecordPass.h"
#include "host/ingest/requests/ProjectLinks.h"

#include <algorithm>
#include <cassert>

namespace korvo::host {
namespace {

constexpr std::chrono::milliseconds patience{250}; // with the disk that the project lies on

// Their order matters: a record has its own turn before it's bound to anything, and its review before it's stored.
constexpr Stage* stages[]{
    checkClosing,     checkHostReply, bindCodexTurn,   settleFollowup,    placeClaudeRecord, bindClaudeMessage,
    checkPromptReply, nameFollowup,   reviewCodexItem, reviewFileAndRisk, recordRequest,     recordTool,
    closeTask,        closeTurn,
};

Outcome process(RecordPass& pass, ProviderRecord record)
{
    // With turn-1 as the batch's turn, a record of turn-0 fails here unless its scope is
    // historical. One that names no turn gets through and may be given one by addTurn.
    if (record.turnId && record.scope != ProviderRecordScope::Historical && *record.turnId != pass.turn)
        return Error::WrongProviderTurn;
    for (Stage* const stage : stages)
        if (TRY(stage(pass, record)) == Next::LeaveOut)
            return {};
    // Added last, so that records which a stage put out itself come before this one.
    return pass.output.add(record);
}

// When the record that says what was cut from the agent's line was left out, another one says it.
void keepTruncation(const RecordBatch& batch, std::span<ProviderRecord> output)
{
    if (batch.records.empty())
        return;
    const ProviderRecord& first = batch.records.front();
    if (!protocolOf(first.provider).repeatsMessages || !first.providerRecordBytes)
        return;
    // A list that is present but empty counts as telling too.
    const auto telling =
        std::ranges::find_if(output, [](const ProviderRecord& record) { return record.truncatedValues.has_value(); });
    if (telling == output.end())
        return;
    telling->providerRecordBytes = first.providerRecordBytes;
    telling->truncatedValues = first.truncatedValues;
}

void addTurn(const RecordPass& pass, std::span<ProviderRecord> output)
{
    if (pass.turn.empty())
        return;
    // Once the turn is over, a record that ends the session is left without a turn.
    const bool turnEnded = hasEnded(pass.batch.slot.agent->tracker.phase);
    for (ProviderRecord& record : output)
        if (!record.turnId && record.scope == ProviderRecordScope::Turn && !(turnEnded && endsSession(record)))
            record.turnId = pass.turn;
}

} // namespace

RecordPass::RecordPass(Store& store, const RecordBatch& batch, std::string_view turn, Arena& arena)
    : store(store), batch(batch), arena(arena), session(batch.slot.target.session.text()),
      incarnation(batch.slot.target.incarnation.text()), turn(turn), output(arena)
{
}

Result<std::span<ProviderRecord>> processProviderRecords(Store& store, const RecordBatch& batch, Arena& arena)
{
    assert(store.inTransaction() && batch.slot.agent);
    batch.runtime.links->waitFor(patience);
    // Records in the output point at the turn id, so it's copied to where it lives as long as they
    // do.
    RecordPass pass(store, batch, TRY(arena.copy(batch.runtime.turn)), arena);
    for (const ProviderRecord& record : batch.records)
        TRY(process(pass, record));
    const std::span<ProviderRecord> output = pass.output.records();
    keepTruncation(batch, output);
    addTurn(pass, output);
    return output;
}

} // namespace korvo::host
