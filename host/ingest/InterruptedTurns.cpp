/*
 * Finds ended sessions whose turn still counts as open, and closes each turn with a status record
 * of the host's own. The rows are first read into slots and runtimes built for this purpose, since
 * no live session stands behind them. Each is then completed from its stored memo and checkpoint
 * and handed to the ordinary ingestion, which cancels requests and moves the turn. Damage to one
 * session is logged, and the next one is tried.
 */
#include "host/ingest/InterruptedTurns.h"

#include "database/Store.h"
#include "host/ingest/CheckpointTracker.h"
#include "host/ingest/ItemMemo.h"
#include "host/ingest/TurnMoves.h"
#include "host/request/HostEvent.h"
#include "host/session/ExitReason.h"
#include "host/session/SessionFamily.h"

namespace korvo::host {
namespace {

constexpr std::string_view notice =
    "The host restarted before this turn finished. Resume explicitly; saved commands were not sent again.";

// The columns are read by their number below, so a change of their order has to be made there too.
constexpr Sql selectInterrupted =
    "SELECT s.id,s.incarnation,s.provider,s.project,s.cursor,s.exit_status,p.provider_id,p.phase,p.turn_id FROM "
    "provider_sessions p JOIN sessions s ON s.id=p.session WHERE s.state='ended' AND p.phase IN "
    "('working','waiting','stopping','uncertain')";
// No prompt ever reached this agent.
constexpr Sql forgetPhase = "/* overview */ UPDATE provider_sessions SET phase='finished' WHERE session=?";

// Owns what ingestion merely refers to, so it has to live until the transaction has returned.
struct Interrupted {
    SessionSlot slot;
    AgentRuntime runtime;
    ExitStatus exit;
};

// The provider's name is read twice, as a provider and as an agent: a session of a provider that
// is no agent counts as damaged here.
Result<Interrupted> readInterrupted(const HostId& host, const StoreStatement& row)
{
    const auto session = SessionId::fromHex(row.columnText(0));
    const auto incarnation = core::IncarnationId::fromHex(row.columnText(1));
    const auto provider = valueNamed<ProviderKind>(row.columnText(2));
    const auto agent = valueNamed<AgentKind>(row.columnText(2));
    const auto phase = valueNamed<TurnPhase>(row.columnText(7));
    if (!session || !incarnation || !provider || !agent || !phase)
        return Error::CorruptStorage;
    Interrupted found{.slot = {.target = {host, *session, *incarnation},
                               .provider = *provider,
                               .lastSequence = row.columnInteger(4),
                               .agent = AgentState{.tracker = {.phase = *phase}},
                               .ended = true},
                      .runtime = {.kind = *agent,
                                  .project = std::string(row.columnText(3)),
                                  .conversation = std::string(row.columnText(6)),
                                  .turn = std::string(row.columnText(8))},
                      .exit = {}};
    // A null stays unset and isn't turned into 0, because the record's name depends on whether a
    // status is known.
    if (!row.columnIsNull(5))
        found.exit = static_cast<std::int32_t>(row.columnInteger(5));
    return found;
}

// One damaged session keeps none of the others from its notice.
void logFailure(Error error)
{
    logHostEvent({.kind = HostEventKind::providerFailure,
                  .operation = Method::SessionResume,
                  .failure = errorCategory(error)});
}

// Reads all rows before anything is written, so no session is changed under the running query. A
// failing query goes to the caller, a damaged row just to the log.
Result<std::vector<Interrupted>> findInterrupted(const Ingestion& ingestion)
{
    std::vector<Interrupted> found;
    auto rows = TRY(ingestion.services().store.prepare(selectInterrupted));
    while (TRY(rows.step())) {
        if (auto session = readInterrupted(ingestion.services().host, rows))
            found.push_back(std::move(*session));
        else
            logFailure(session.error());
    }
    return found;
}

Outcome closeTurn(const Ingestion& ingestion, Interrupted& session, Moment now)
{
    auto& [slot, runtime, exit] = session;
    Store& store = ingestion.services().store;
    // Without a turn there is nothing to tell a client. The phase alone is set to finished, so the
    // next start doesn't find the session again.
    if (runtime.turn.empty()) {
        TRY(store.execute(forgetPhase, slot.target.session.text()));
        return {};
    }
    slot.hasParent = TRY(readSessionParent(store, slot.target.session)).has_value();
    runtime.items = TRY(readItemMemo(store, slot.target));
    // What it was waiting for is known from its checkpoint, which is gone for some; that it was open stands in its row.
    TurnTracker& tracker = slot.agent->tracker;
    // Kept aside because a stored tracker replaces the whole of this one, its phase included.
    const TurnPhase phase = tracker.phase;
    // A checkpoint that can't be read is no failure: the tracker made from the row is used, and
    // the turn is closed with less known about it.
    if (const auto stored = readCheckpointTracker(store, ingestion.services().keys, slot.target))
        tracker = *stored;
    // Whatever the checkpoint said, the row decides: this turn has begun and is open, and its
    // agent's exit hasn't been counted yet, so the record below can end it.
    tracker.phase = phase;
    tracker.turn = turnDigest(runtime.turn);
    tracker.started = true;
    tracker.exited = false;

    const ProviderRecord record{.provider = runtime.kind,
                                .kind = ProviderRecordKind::Status,
                                .sessionId = runtime.conversation,
                                .phase = TurnPhase::Interrupted,
                                .exitStatus = exit,
                                .name = exit ? "host_restarted" : "host_stopped",
                                .text = notice};
    // Holds the run's id but neither time nor exit status, so every attempt for the same run has
    // the same bytes.
    const std::string label = "korvo-provider-recovery-v1:" + slot.target.incarnation.text();
    Arena arena;
    TRY(runIngestionTransaction(ingestion, {slot, runtime}, {.bytes = label, .records = {&record, 1}}, now, arena));
    return {};
}

} // namespace

Outcome closeInterruptedTurns(const Ingestion& ingestion, Moment now)
{
    // Just a failure to list the sessions ends the call early.
    for (Interrupted& session : TRY(findInterrupted(ingestion)))
        if (const Outcome closed = closeTurn(ingestion, session, now); !closed)
            logFailure(closed.error());
    return {};
}

} // namespace korvo::host
