#include "host/ingest/TurnMoves.h"

#include "base/Hash.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/AgentRequests.h"
#include "host/provider/claude/Words.h"

namespace korvo::host {
namespace {

using enum ProviderRecordKind;

bool isMainAgentsWork(const ProviderRecord& record)
{
    const bool isWords = record.kind == Message || record.kind == Reasoning;
    const bool isTool = record.kind == ToolCall || record.kind == FileEdit || record.kind == Command;
    return (isWords || isTool) && !record.parentToolId && record.origin != RecordOrigin::Background &&
           record.scope == ProviderRecordScope::Turn && record.role != MessageRole::User;
}

void releaseSlot(TurnTracker& tracker, std::size_t slot)
{
    tracker.pending[slot].reset();
    tracker.nonblocking[slot] = tracker.persistent[slot] = false;
}

void endTurn(TurnTracker& tracker, TurnPhase phase, bool keepPersistent)
{
    tracker.phase = phase;
    tracker.providerWaiting = false;
    for (std::size_t slot = 0; slot < TurnTracker::slots; ++slot)
        if (!keepPersistent || !tracker.persistent[slot])
            releaseSlot(tracker, slot);
}

} // namespace

// With an exit status, or without one because nobody could learn it.
bool endsSession(const ProviderRecord& record)
{
    return record.exitStatus || (record.kind == Status && record.name == "host_stopped");
}

bool endsTurn(const ProviderRecord& record)
{
    return (record.kind == Turn || record.kind == Status) && record.phase && hasEnded(*record.phase) &&
           record.origin != RecordOrigin::Background;
}

// Claude Code goes on by itself when a task that it left running has ended, and closes that with a result of its own.
bool endsWake(const ProviderRecord& record)
{
    return record.kind == Status && record.origin == RecordOrigin::Background && record.name &&
           (record.name == "task-notification" || valueNamed<claude::ResultSubtype>(*record.name));
}

bool isTurnOpen(const TurnTracker& tracker)
{
    return tracker.started && !hasEnded(tracker.phase);
}

StoredDigest turnDigest(std::string_view turn)
{
    return {digest<Sha256>(turn)};
}

void beginTurn(TurnTracker& tracker, std::string_view turn)
{
    tracker.turn = turnDigest(turn);
    tracker.phase = TurnPhase::Working;
    tracker.started = true;
    tracker.wake = tracker.providerWaiting = false;
    refreshTurnActivity(tracker);
}

void followRecord(TurnTracker& tracker, const ProviderRecord& record, bool wasStopped)
{
    const bool open = isTurnOpen(tracker);
    if (endsSession(record)) {
        const TurnPhase end = wasStopped ? TurnPhase::Interrupted : TurnPhase::Failed;
        const bool saysHow = record.phase && hasEnded(*record.phase);
        endTurn(tracker, !open ? tracker.phase : saysHow ? *record.phase : end, false);
        tracker.exited = true;
        tracker.wake = false;
    } else if (endsTurn(record)) {
        tracker.wake = false;
        if (open)
            endTurn(tracker, *record.phase, true);
    } else if (open && record.name == interruptRecordName) {
        tracker.phase = TurnPhase::Stopping;
    } else if (open && record.name == outputLostRecordName) {
        tracker.phase = TurnPhase::Uncertain;
    } else if (open && (isProviderWait(record) || isWork(record))) {
        tracker.providerWaiting = isProviderWait(record);
        refreshTurnActivity(tracker);
    } else if (endsWake(record)) {
        tracker.wake = false;
    } else if (!open && protocolOf(record.provider).hasTasks && tracker.started && isMainAgentsWork(record)) {
        tracker.wake = !tracker.exited;
    }
}

bool isProviderWait(const ProviderRecord& record)
{
    return record.kind == Status && record.phase == TurnPhase::Waiting && record.notice;
}

bool isWork(const ProviderRecord& record)
{
    return record.kind >= Message && record.kind <= Approval;
}

bool takeRequestSlot(TurnTracker& tracker, const AttentionKey& request, bool blocks, bool outlivesTurn)
{
    if (tracker.tracks(request))
        return true;
    const auto free = std::ranges::find_if(tracker.pending, [](const auto& slot) { return !slot; });
    if (free == tracker.pending.end())
        return false;
    const auto slot = static_cast<std::size_t>(free - tracker.pending.begin());
    tracker.pending[slot] = request;
    tracker.nonblocking[slot] = !blocks;
    tracker.persistent[slot] = outlivesTurn;
    refreshTurnActivity(tracker);
    return true;
}

bool hasBeenSettled(const TurnTracker& tracker, const AttentionKey& request)
{
    return std::ranges::find(tracker.resolved, request) != tracker.resolved.end();
}

void settleRequest(TurnTracker& tracker, const AttentionKey& request)
{
    const auto held = std::ranges::find(tracker.pending, request);
    if (held == tracker.pending.end())
        return;
    releaseSlot(tracker, static_cast<std::size_t>(held - tracker.pending.begin()));
    tracker.resolved[tracker.resolvedCursor] = request;
    tracker.resolvedCursor = static_cast<std::uint8_t>((tracker.resolvedCursor + 1) % tracker.resolved.size());
    refreshTurnActivity(tracker);
}

} // namespace korvo::host
