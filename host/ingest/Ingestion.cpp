/*
 * Brings one piece of an agent's translated output into the store and tells what memory has to
 * take over. The step works on a copy of the turn's tracker and leaves the slot and the runtime
 * alone, so that a failed transaction leaves nothing to undo in them. The caller applies the
 * returned update after its commit. The key of the piece shows whether its batch is stored
 * already; then the update is read back from the store instead.
 */
#include "host/ingest/Ingestion.h"

#include "database/Store.h"
#include "host/ingest/AgentReports.h"
#include "host/ingest/CheckpointTracker.h"
#include "host/ingest/ChildWork.h"
#include "host/ingest/ItemMemo.h"
#include "host/ingest/LastWords.h"
#include "host/ingest/OpenRequests.h"
#include "host/ingest/ProviderLimits.h"
#include "host/ingest/RecordLedger.h"
#include "host/ingest/Retention.h"
#include "host/ingest/SearchIndex.h"
#include "host/ingest/TurnMoves.h"
#include "host/ingest/records/RecordProcessor.h"
#include "host/ingest/requests/RequestRecords.h"
#include "host/provider/AgentRequests.h"
#include "host/provider/Translation.h"
#include "host/session/Attention.h"
#include "host/session/ParentNotes.h"
#include "host/session/QueuedTasks.h"
#include "host/session/SessionLookups.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr Sql keepReply = "UPDATE provider_requests SET decision=? WHERE session=? AND incarnation=? AND id=?";
constexpr Sql retireAuthority = "UPDATE provider_authority_counts SET retired=1 WHERE session=? AND incarnation=?";
// A conversation is set once: a row that has one keeps it, and an empty identifier changes
// nothing.
constexpr Sql updateConversation = "/* overview */ UPDATE provider_sessions SET provider_id=?1 WHERE session=?2 AND "
                                   "provider_id='' AND provider_id<>?1";
constexpr Sql updateOutcome = "UPDATE provider_sessions SET outcome=?1 WHERE session=?2";
constexpr Sql updatePhase =
    "/* overview */ UPDATE provider_sessions SET phase=?1 WHERE session=?2 AND phase<>?1";
constexpr Sql updateCursor = "UPDATE sessions SET cursor=? WHERE id=?";
// Once the checkpoint is ready, this changes no row.
constexpr Sql markReady = "UPDATE runtime_checkpoints SET ready=1 WHERE session=? AND incarnation=? AND ready=0";
constexpr Sql selectConversation = "SELECT provider_id,turn_id FROM provider_sessions WHERE session=?";

// One piece of an agent's output on its way into the store.
class IngestionStep {
public:
    IngestionStep(const Ingestion& ingestion, const IngestedSession& session, const TranslatedOutput& output,
                  Moment now, Arena& arena)
        : services_(ingestion.services()), store_(services_.store), slot_(session.slot), runtime_(session.runtime),
          output_(output), now_(now), arena_(arena), target_(slot_.target), before_(slot_.agent->tracker),
          key_(ledgerKey(slot_, output.bytes)), turn_(output.beginsTurn.empty() ? runtime_.turn : output.beginsTurn),
          conversation_(runtime_.conversation), tracker_(before_), records_(arena)
    {
    }

    Result<ProviderUpdate> run()
    {
        // This comes before any change, so that a piece that is stored already isn't written or
        // counted twice.
        if (const auto last = TRY(findStoredBatch(store_, target_, key_)))
            return replay(*last);
        // Read before this step adds any attention, for the comparison at its end.
        latestAttention_ = TRY(latestAttention(store_));
        // The order matters: the records are processed with the turn as the host has just moved
        // it, and the requests are built with the conversation that the records tell.
        moveTurn();
        const std::span<ProviderRecord> processed = TRY(process());
        findConversation(processed);
        OpenRequests requests(store_, {slot_, runtime_.project, conversation_}, tracker_, arena_);
        if (!output_.answers.empty())
            TRY(requests.settle(output_.answers));
        for (ProviderRecord& record : processed)
            TRY(take(record, requests));
        TRY(addTurnState());
        if (records_.records().empty() && tracker_ == before_ && output_.reply.empty())
            return ProviderUpdate();

        // Storing comes first, as it settles the last sequence number, which the attention, the
        // session's state and the cursor then refer to.
        TRY(storeRecords());
        TRY(keepRefusal());
        TRY(requests.raiseAttention(update_.lastSequence));
        TRY(moveSession(requests));
        TRY(updateRows());
        TRY(finishUpdate(requests));
        return std::move(update_);
    }

private:
    // The batch is in the store, but its commit was taken for failed: memory catches up with what was written then.
    Result<ProviderUpdate> replay(std::int64_t last)
    {
        update_.isEmpty = false;
        update_.lastSequence = last;
        update_.tracker = TRY(readCheckpointTracker(store_, services_.keys, target_));
        update_.items = TRY(readItemMemo(store_, target_));
        update_.hasRefusals = update_.attentionChanged = true; // or so it may be
        const std::string session = target_.session.text();
        auto row = TRY(store_.prepare(selectConversation, session));
        if (!TRY(row.step()))
            return Error::CorruptStorage;
        // Copied, as the column's text doesn't outlive the statement.
        update_.conversation = std::string(row.columnText(0));
        update_.turn = std::string(row.columnText(1));
        return std::move(update_);
    }

    // What the host itself did to the turn comes before anything that the agent says of it.
    void moveTurn()
    {
        // A new turn begins first, so that an interruption or a doubt in the same output is about
        // it and not about the turn before.
        if (!output_.beginsTurn.empty())
            beginTurn(tracker_, output_.beginsTurn);
        if (output_.interrupts && isTurnOpen(tracker_))
            tracker_.phase = TurnPhase::Stopping;
        if (output_.doubtsTurn && isTurnOpen(tracker_))
            tracker_.phase = TurnPhase::Uncertain;
        // Only a doubt is lifted: a turn that is being stopped stays so, even when the agent shows
        // that it is still at work.
        if (output_.confirmsTurn && tracker_.phase == TurnPhase::Uncertain) {
            tracker_.phase = TurnPhase::Working;
            refreshTurnActivity(tracker_);
        }
    }

    Result<std::span<ProviderRecord>> process()
    {
        if (output_.records.empty())
            return std::span<ProviderRecord>();
        if (output_.beginsTurn.empty())
            return processProviderRecords(store_, {slot_, runtime_, output_.records, now_}, arena_);
        // The slot and the runtime still hold the turn before. If that is "t1" and this output
        // begins "t2", the records have to be read as part of "t2", so copies carry the new turn
        // and its tracker.
        SessionSlot slot = slot_;
        slot.agent->tracker = tracker_;
        AgentRuntime runtime = runtime_;
        runtime.turn = turn_;
        return processProviderRecords(store_, {slot, runtime, output_.records, now_}, arena_);
    }

    // Requests are named after it, so it has to be known before any is looked at.
    void findConversation(std::span<const ProviderRecord> records)
    {
        // The first session record with an identifier counts. With no conversation yet, "s1" is
        // taken; once "s1" is known, a record that tells "s2" doesn't replace it here.
        const auto told = std::ranges::find_if(records, [](const ProviderRecord& record) {
            return record.kind == ProviderRecordKind::Session && !record.sessionId.empty();
        });
        if (conversation_.empty() && told != records.end())
            update_.conversation = conversation_ = told->sessionId;
    }

    // Takes one record through the requests, the list to be stored, the tracker and the reports.
    // Records come in the agent's order, and each meets the tracker as those before it left it.
    Outcome take(ProviderRecord& record, OpenRequests& requests)
    {
        TRY(requests.close(record));
        // Changed before the record is added and followed, so that the stored line and the tracker
        // both say that the turn was interrupted. Without its notice, no failure is kept for it
        // either.
        if (tracker_.phase == TurnPhase::Stopping && endsTurn(record) && record.phase == TurnPhase::Failed) {
            record.phase = TurnPhase::Interrupted; // some agents call it an error that they were stopped
            record.notice.reset();
        }
        TRY(add(record));
        // The refusal is added right after its request, so it also follows it in the stored batch.
        if (record.kind == ProviderRecordKind::Question || record.kind == ProviderRecordKind::Approval)
            if (const auto refusal = TRY(requests.open(record)))
                TRY(add(*refusal));
        // Asked before the tracker follows the record, since this record may be the one that ends
        // the turn, and its notice still belongs to that turn.
        const bool wasOpen = isTurnOpen(tracker_);
        followRecord(tracker_, record, slot_.stopRequested || slot_.killRequested || runtime_.isStopping);
        providerWait_ |= wasOpen && isProviderWait(record);
        hasWork_ |= isWork(record);
        if (wasOpen && record.notice)
            TRY(keepLimit(record));
        return followReports(record);
    }

    Outcome add(const ProviderRecord& record) { return records_.add(record); }

    // Why the session waits, or why its turn failed.
    Outcome keepLimit(const ProviderRecord& record)
    {
        if (isProviderWait(record))
            return writeProviderWait(store_, target_, *record.notice, now_.milliseconds);
        // Both have to say so: a record of a failure counts only if it left the turn failed.
        const bool failedNow = tracker_.phase == TurnPhase::Failed && record.phase == TurnPhase::Failed;
        return failedNow ? writeTurnFailure(store_, target_, *record.notice) : Outcome();
    }

    Outcome followReports(const ProviderRecord& record)
    {
        // Holds from the record at which the agent exits to the end of this output, but not in
        // later outputs, where the exit is already known.
        const bool agentEnded = tracker_.exited && !before_.exited;
        PermissionReport permission = TRY(followPermission(store_, target_, record, agentEnded, arena_));
        if (permission.mode)
            update_.permission = std::move(permission.mode);
        // A full list drops the notice rather than fail the whole batch. The mode is kept in any
        // case.
        if (permission.notice && records_.records().size() < RecordList::mostRecords)
            TRY(add(*permission.notice));
        TRY(followCommands(store_, target_, record, arena_));
        return followSettings(store_, target_, record, arena_);
    }

    // Clients read 64 lines of a message, so a full batch goes without.
    Outcome addTurnState()
    {
        // Compared with the tracker from before this output, so a turn that moves several times
        // gets one record with its last phase.
        const bool moved = tracker_.turn != before_.turn || tracker_.phase != before_.phase;
        if (!moved || turn_.empty() || records_.records().size() == RecordList::mostRecords)
            return {};
        return add({.provider = runtime_.kind,
                    .kind = ProviderRecordKind::Turn,
                    .sessionId = conversation_,
                    .turnId = turn_,
                    .phase = tracker_.phase,
                    .name = core::turnStateName});
    }

    Outcome storeRecords()
    {
        // Both start from what memory has. With no records they stay so, and the equal number
        // later tells that the cursor needn't move.
        update_.lastSequence = slot_.lastSequence;
        update_.items = runtime_.items;
        const std::span<ProviderRecord> records = records_.records();
        if (records.empty())
            return {};
        // A record keeps a time of its own. The rest get the host's, before the lines are written
        // from them.
        for (ProviderRecord& record : records)
            record.at = record.at.value_or(now_.milliseconds);
        const std::span<const RecordLine> lines = TRY(writeRecordLines(records, arena_));
        update_.lastSequence = TRY(storeBatch(store_, slot_, key_, lines));
        TRY(followItems(lines));
        return update_.items == runtime_.items ? Outcome() : writeItemMemo(store_, target_, update_.items);
    }

    // Every line goes the same way as on the client, or the two would name the items that follow differently.
    Outcome followItems(std::span<const RecordLine> lines)
    {
        const core::MessageId message = messageOf(key_);
        const std::int64_t first = slot_.lastSequence + 1;
        std::size_t offset = 0;
        for (std::size_t place = 0; place < lines.size(); ++place) {
            // A copy, because naming the item below may change the link. If it does, the streamed
            // message is over, and its text is indexed from the lines before this one.
            const auto streamed = update_.items.link;
            const ProviderRecord& record = lines[place].record;
            const core::ItemId item = core::conversationItemId(target_, record, message, place, update_.items);
            if (services_.searchable) {
                if (streamed && streamed != update_.items.link)
                    TRY(indexStreamedMessage(store_, target_, lines.first(place), streamed->item, first));
                // A batch is stored as one text, cut into events of `eventPiece` bytes. After
                // lines of 10 and 20 bytes the third starts at offset 11 + 21 = 32; with pieces of
                // 16 bytes that would be event 2, numbered `first` + 2.
                const auto event = static_cast<std::int64_t>(offset / eventPiece);
                TRY(indexMessage(store_, target_, record, item, first + event));
            }
            // The one more is for the line's end.
            offset += lines[place].text.size() + 1;
        }
        return {};
    }

    Outcome keepRefusal()
    {
        if (output_.reply.empty())
            return {};
        // Made from the batch's key, so the same piece gives the same identifier.
        const std::string id = "refusal:" + messageOf(key_).text();
        ProviderRecord request{.provider = runtime_.kind, .kind = ProviderRecordKind::Status, .requestId = id};
        // The request's row has to be there first, as the reply is put into it by an update.
        TRY(recordRefusedRequest(store_, target_, request, turn_));
        TRY(store_.execute(keepReply, output_.reply, target_.session.text(), target_.incarnation.text(), id));
        update_.hasRefusals = true;
        return {};
    }

    Outcome moveSession(const OpenRequests& requests)
    {
        // A turn completes when it newly ends, or when another turn has ended since. From "t1"
        // finished to "t2" finished within one output counts, while a further record of the
        // finished "t1" doesn't. It is set even for a session that has ended, because the rows
        // below depend on it.
        update_.completedTurn =
            hasEnded(tracker_.phase) && (!hasEnded(before_.phase) || tracker_.turn != before_.turn);
        if (slot_.ended)
            return {};
        // Runs even if the tracker hasn't moved, since records may be about sub-agents or
        // background tasks alone.
        TRY(followChildWork(store_, target_, records_.records(), now_.milliseconds));
        if (tracker_ == before_)
            return {};
        if (update_.completedTurn)
            TRY(tellTurnEnd());
        // A wait for the provider counts only if it still lasts: one that a later record of the
        // same output lifted is left out.
        const TurnChange change{before_, tracker_, requests.changed(), providerWait_ && tracker_.providerWaiting,
                                hasWork_};
        return applyTurnChange(store_, target_, change, now_.milliseconds,
                               static_cast<std::uint64_t>(update_.lastSequence));
    }

    // A turn that finished well is told once the session is idle: its sub-agents may still be at work.
    Outcome tellTurnEnd()
    {
        // An interrupted turn fits neither case, so it is completed without attention or a note.
        if (tracker_.phase == TurnPhase::Failed) {
            TRY(insertAttention(store_, target_, AttentionTopic::Failed, key_.key, update_.lastSequence));
            TRY(queueParentNote(store_, slot_, NoteKind::Failed, turn_));
        } else if (tracker_.phase == TurnPhase::Finished) {
            const SessionBeginning beginning = TRY(readSessionOrigin(store_, target_.session, slot_.hasParent));
            // Kept in a variable because the pending finish gets only a view of its text.
            const auto note = parentNoteId(slot_, NoteKind::Finished, turn_);
            TRY(keepPendingFinish(store_, target_,
                                  {.key = key_.key,
                                   .sequence = update_.lastSequence,
                                   .person = beginning.tellsPerson(),
                                   .note = note ? std::optional<std::string_view>(*note) : std::nullopt}));
        }
        return {};
    }

    Outcome updateRows()
    {
        const std::string session = target_.session.text();
        const std::string incarnation = target_.incarnation.text();
        if (update_.conversation)
            TRY(store_.execute(updateConversation, *update_.conversation, session));
        // The lines of this output are stored by now, so the last words can be among them. A wake
        // that is over changes the outcome too, even without a completed turn.
        if (update_.completedTurn || (before_.wake && !tracker_.wake))
            TRY(store_.execute(updateOutcome, TRY(readLastWords(store_, target_, turn_)), session));
        // Until the session is adoptable, the phase is written even if it hasn't moved, so that
        // the row agrees with memory by then. The statement itself passes over an equal phase.
        if (tracker_.phase != before_.phase || !runtime_.isAdoptable)
            TRY(store_.execute(updatePhase, nameOf(tracker_.phase), session));
        // Only at the exit itself, so that a later output of the same incarnation doesn't hold the
        // tasks again.
        if (tracker_.exited && !before_.exited) {
            TRY(holdQueuedTasks(store_, target_));
            TRY(store_.execute(retireAuthority, session, incarnation));
        }
        // Needed until an update has made the runtime adoptable; later outputs skip the statement.
        if (runtime_.isReady && !runtime_.isAdoptable)
            TRY(store_.execute(markReady, session, incarnation));
        if (tracker_ != before_)
            TRY(writeCheckpointTracker(store_, services_.keys, target_, tracker_, services_.random));
        // Without new events there is nothing for the cursor to pass and no reason to look for old
        // records to drop.
        if (update_.lastSequence == slot_.lastSequence)
            return {};
        TRY(store_.execute(updateCursor, update_.lastSequence, session));
        return retainProviderRecords(store_, target_, update_.lastSequence);
    }

    Outcome finishUpdate(const OpenRequests& requests)
    {
        update_.isEmpty = false;
        update_.tracker = tracker_;
        if (!output_.beginsTurn.empty())
            update_.turn = output_.beginsTurn;
        update_.isAdoptable = runtime_.isReady;
        // Added to what is there, as a refusal of this output itself may have set it already.
        update_.hasRefusals |= requests.hasRefused();
        // The latest attention is read again only if the requests report no change. It differs
        // when, for example, a failed turn has added one.
        update_.attentionChanged =
            requests.attentionChanged() || TRY(latestAttention(store_)) != latestAttention_;
        // The number from before this step is passed along to mark where the new attention begins.
        if (update_.attentionChanged && !services_.pushes.isEmpty())
            TRY(queueAttentionPushes(store_, services_.pushes, latestAttention_, now_.seconds()));
        return {};
    }

    // Members are initialised in this order, whatever the constructor's list says: the services
    // come before the store, and the slot before the target, the tracker and the key that are
    // taken from it.
    const Ingestion::Services& services_;
    Store& store_;
    const SessionSlot& slot_;
    const AgentRuntime& runtime_;
    const TranslatedOutput& output_;
    const Moment now_;
    Arena& arena_;
    const core::SessionTarget& target_;
    // Refers to the slot's own tracker, so the slot mustn't change until the step is done. The
    // copy below is the one that moves.
    const TurnTracker& before_;
    const LedgerKey key_;
    const std::string_view turn_;

    // A view of the runtime's text, or of the record that told the conversation.
    std::string_view conversation_;
    TurnTracker tracker_;
    RecordList records_; // to be stored
    std::int64_t latestAttention_ = 0;
    bool providerWait_ = false;
    bool hasWork_ = false;
    ProviderUpdate update_;
};

} // namespace

Result<ProviderUpdate> enterProviderIngestion(const Ingestion& ingestion, const IngestedSession& session,
                                              const TranslatedOutput& output, Moment now, Arena& arena)
{
    // The step reads the slot's agent as soon as it is built, and its writes are only whole
    // together within a transaction.
    assert(session.slot.agent && ingestion.services().store.inTransaction());
    return IngestionStep(ingestion, session, output, now, arena).run();
}

// Brings memory up to what was stored. Call it once the transaction has committed; an empty update
// leaves everything as it is, and an optional part that is absent keeps its old value.
void applyProviderUpdate(ProviderUpdate update, const IngestedSession& session)
{
    if (update.isEmpty)
        return;
    SessionSlot& slot = session.slot;
    AgentRuntime& runtime = session.runtime;
    slot.agent->tracker = update.tracker;
    slot.lastSequence = update.lastSequence;
    runtime.items = update.items;
    if (update.conversation)
        runtime.conversation = std::move(*update.conversation);
    if (update.turn)
        runtime.turn = std::move(*update.turn);
    if (update.permission)
        runtime.permission = std::move(*update.permission);
    // It only ever turns on: an update that isn't adoptable doesn't take it back.
    runtime.isAdoptable |= update.isAdoptable;
}

Result<ProviderUpdate> runIngestionTransaction(const Ingestion& ingestion, const IngestedSession& session,
                                               const TranslatedOutput& output, Moment now, Arena& arena)
{
    auto change = TRY(Transaction::begin(ingestion.services().store));
    ProviderUpdate update = TRY(enterProviderIngestion(ingestion, session, output, now, arena));
    // Memory changes only after this. On an error here or before, the slot still describes the
    // state before the output, and the same piece can be given again.
    TRY(change.commit());
    // Applies a copy, as the caller still gets the update for its flags.
    applyProviderUpdate(update, session);
    return update;
}

} // namespace korvo::host
