/*
 * Begins a provider turn in two halves around a commit. beginProviderTurn writes the turn to the
 * store and hands back a BegunTurn, without touching the translation in the session's memory;
 * applyBegunTurn takes it over after the commit. If the transaction fails, the BegunTurn is
 * dropped and the translation in memory still matches the stored one. Both halves end in
 * ingestion: the first records the beginning, the second applies the result through publishUpdate.
 */
#include "host/live/delivery/TurnBegin.h"

#include "database/Store.h"
#include "host/ingest/ProviderLimits.h"
#include "host/ingest/RecordLedger.h"
#include "host/ingest/state/TranslationStates.h"
#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/session/RuntimeRecords.h"

namespace korvo::host {
namespace {

// Step and outcome columns are cleared together with the new id, so nothing of the turn before
// shows under it.
constexpr Sql beginTurn =
    "/* overview */ UPDATE provider_sessions SET phase='working',turn_id=?,turn_started_at=?,step_number=0,"
    "step_kind='',step_title='',step_tool='',outcome='' WHERE session=?";
// The incarnation in the condition keeps the checkpoint of another incarnation of the same session
// from being overwritten.
constexpr Sql updateTranslation = "UPDATE runtime_checkpoints SET codec=? WHERE session=? AND incarnation=?";

Outcome storeTranslation(const LiveServices& services, const core::SessionTarget& target, const TranslationState& state)
{
    const SecretBytes text = encodeTranslationState(state);
    const ByteVector sealed = TRY(sealCheckpointValue(services.ingestion.services().keys, target, RuntimePurpose::Parser,
                                                      text, services.random));
    TRY(services.store.execute(updateTranslation, sealed, target.session.text(), target.incarnation.text()));
    return {};
}

} // namespace

Result<BegunTurn> beginProviderTurn(const LiveServices& services, LiveSession& session, std::string_view command,
                                    Moment now, Arena& arena)
{
    const core::SessionTarget& target = session.slot.target;
    // The protocol changes this copy, and the comparison below saves a write if it left its state
    // as it was.
    BegunTurn turn{.translation = session.runtime.translation};
    TRY(session.runtime.protocol().beginTurn(turn.translation, command));
    if (turn.translation != session.runtime.translation)
        TRY(storeTranslation(services, target, turn.translation));
    TRY(services.store.execute(beginTurn, command, now.milliseconds, target.session.text()));
    if (session.slot.agent->tracker.phase == TurnPhase::Failed)
        TRY(forgetTurnFailure(services.store, target));

    // The label serves twice, for the ledger key and as the bytes ingested, so both must be built
    // from the same text; command c1 gives korvo-turn-begin:c1.
    const std::string label = fmt::format("korvo-turn-begin:{}", command);
    turn.record = ledgerKey(session.slot, label).key;
    turn.update = TRY(enterProviderIngestion(services.ingestion, session.ingested(),
                                             {.bytes = label, .beginsTurn = command}, now, arena));
    return turn;
}

void applyBegunTurn(const LiveServices& services, LiveSession& session, BegunTurn turn)
{
    session.runtime.translation = std::move(turn.translation);
    session.runtime.hasUncertainInput = session.runtime.hasUncertainPrompt = false; // the person has spoken anew
    publishUpdate(services, session, std::move(turn.update));
}

void publishUpdate(const LiveServices& services, LiveSession& session, ProviderUpdate update)
{
    if (update.isEmpty)
        return;
    // Read before the update is moved from, since its members can't be relied on afterwards.
    const bool attentionChanged = update.attentionChanged;
    applyProviderUpdate(std::move(update), session.ingested());
    if (hasEnded(session.slot.agent->tracker.phase)) // whatever was said to it, it's over that
        session.runtime.hasUncertainInput = session.runtime.hasUncertainPrompt = false;
    // Followers are told after memory has changed, so one that looks at the session at once finds
    // the new state.
    services.sessionChanged(session.slot.target);
    if (attentionChanged)
        services.attentionChanged(session.slot.target);
}

} // namespace korvo::host
