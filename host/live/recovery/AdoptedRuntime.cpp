/*
 * Rebuilds a running session in memory from what the store holds of it, so that a daemon can go on
 * with an agent it didn't start. One query brings most of the columns, and helpers check them and
 * fill the session in a fixed order: the identity first, since it sets the agent's kind and makes
 * the agent state that later steps write to, then the translation, the turn and the version.
 * Sealed values are opened with the keys of the ingestion services. The first failure ends the
 * reading, and nothing half filled gets out.
 */
#include "host/live/recovery/AdoptedRuntime.h"

#include "database/Store.h"
#include "host/ingest/CheckpointTracker.h"
#include "host/ingest/ItemMemo.h"
#include "host/ingest/state/TranslationStates.h"
#include "host/live/LiveServices.h"
#include "host/session/AgentPermission.h"
#include "host/session/RuntimeRecords.h"
#include "host/session/SessionFamily.h"
#include "host/session/SessionLookups.h"

namespace korvo::host {
namespace {

// Only what was said to an open turn can be in doubt: its prompt, and then what was decided for it. When it has ended, the
// agent has had all that, or it's known that it never left. An interrupt can be repeated, and settings have a barrier of
// their own.
constexpr Sql selectRun =
    "SELECT s.provider,s.project,s.cursor,p.provider_id,p.phase,p.turn_id,c.ready,c.position,c.partial,c.codec,"
    "r.qualification,r.provider_version,r.reviewed_version,p.phase NOT IN ('finished','failed','interrupted') AND "
    "EXISTS(SELECT 1 FROM commands m LEFT JOIN queued_tasks q ON q.command=m.id WHERE m.id=p.turn_id AND (m.state IN "
    "('partial','uncertain') OR q.state='held')),p.phase NOT IN ('finished','failed','interrupted') AND EXISTS(SELECT 1 "
    "FROM commands m WHERE m.session=s.id AND m.incarnation=s.incarnation AND m.state IN ('partial','uncertain') AND m.op "
    "IN ('session.answer','session.approve','session.deny') AND m.rowid>=(SELECT t.rowid FROM commands t WHERE "
    "t.id=p.turn_id)) "
    "FROM sessions s JOIN runtime_checkpoints c ON c.session=s.id AND c.incarnation=s.incarnation "
    "JOIN session_runs r ON r.session=s.id AND r.incarnation=s.incarnation "
    "JOIN provider_sessions p ON p.session=s.id WHERE s.id=?1 AND s.incarnation=?2 AND s.state='running'";

// The agent has got the refusals of earlier turns, or it would still be at them. Nobody knows of later ones, and hearing
// one twice does no harm.
constexpr Sql selectToldRefusal =
    "SELECT COALESCE(MAX(rowid),0) FROM provider_requests WHERE session=? AND incarnation=? AND state='refused' AND turn "
    "NOT IN ('',?)";

constexpr std::size_t longestName = 64; // of a turn and of a permission mode
constexpr std::size_t longestVersion = 40;
constexpr std::size_t longestConversation = 256;

// Good for one reading: it keeps references to the services and the target, so both must outlive
// it, and `read` gives its session away.
class StoredRun {
public:
    StoredRun(const LiveServices& services, const core::SessionTarget& target)
        : services_(services), store_(services.store), target_(target), session_(std::make_unique<LiveSession>())
    {
    }

    Result<StoredRuntime> read()
    {
        const std::string id = target_.session.text();
        const std::string incarnation = target_.incarnation.text();
        StoredRuntime stored;
        {
            auto row = TRY(store_.prepare(selectRun, id, incarnation));
            // No row means that the session isn't running in this incarnation or that one of the
            // joined rows is absent; both are answered like a checkpoint that isn't ready.
            if (!TRY(row.step()) || row.columnInteger(6) != 1)
                return Error::UnsafeAdoption;
            TRY(readIdentity(row));
            TRY(readTranslation(row.columnBlob(9)));
            TRY(readTurn(row.columnText(4), row.columnText(5)));
            readVersion(row);
            // Null must stay apart from 0, which would claim that nothing of the output is stored
            // yet.
            if (!row.columnIsNull(7))
                stored.position = row.columnInteger(7);
            if (!row.columnBlob(8).empty())
                stored.begun = TRY(open(RuntimePurpose::Partial, row.columnBlob(8))).text();
        }
        TRY(readPermission());
        // Must come after `readTurn`: with the turn still empty, refusals of the open turn would
        // count as told.
        session_->toldRefusal = TRY(store_.queryInteger(selectToldRefusal, id, incarnation, session_->runtime.turn));
        session_->slot.hasParent = TRY(readSessionParent(store_, target_.session)).has_value();
        session_->runtime.items = TRY(readItemMemo(store_, target_));
        // All that belongs to its start is behind it.
        session_->runtime.isReady = session_->runtime.isAdoptable = true;
        session_->isStartSettled = session_->hasGreeted = session_->isVersionTold = true;
        stored.session = std::move(session_);
        return stored;
    }

private:
    Result<SecretBytes> open(RuntimePurpose purpose, Bytes record) const
    {
        return openRuntimeRecord(services_.ingestion.services().keys, target_, purpose, record);
    }

    Outcome readIdentity(const StoreStatement& row)
    {
        const auto provider = valueNamed<ProviderKind>(row.columnText(0));
        const auto agent = valueNamed<AgentKind>(row.columnText(0));
        // The name must be known both as a provider and as an agent, and the agent's protocol must
        // be served. A conversation of exactly 256 bytes passes, one of 257 doesn't.
        if (!provider || !agent || !protocolOf(*agent).isServed || row.columnInteger(2) < 0 ||
            row.columnText(3).size() > longestConversation)
            return Error::CorruptStorage;
        SessionSlot& slot = session_->slot;
        slot.target = target_;
        slot.provider = *provider;
        slot.lastSequence = row.columnInteger(2);
        slot.agent.emplace();
        slot.agent->queuedWork = true; // as far as anybody knows
        session_->runtime.kind = *agent;
        session_->runtime.project = row.columnText(1);
        session_->runtime.conversation = row.columnText(3);
        session_->runtime.hasUncertainPrompt = row.columnInteger(13) != 0;
        // A doubtful prompt makes the input doubtful too, while a doubtful answer, approval or
        // denial alone leaves `hasUncertainPrompt` false.
        session_->runtime.hasUncertainInput = session_->runtime.hasUncertainPrompt || row.columnInteger(14) != 0;
        return {};
    }

    Outcome readTranslation(Bytes sealed)
    {
        TranslationState& state = session_->runtime.translation;
        state = session_->runtime.protocol().newState();
        // A checkpoint without a parser state keeps the new one.
        if (sealed.empty())
            return {};
        // The fresh state tells which kind belongs to this agent. A record of another agent's kind
        // can be opened and decoded without error, and it's this comparison that finds it out.
        const std::size_t kind = state.index();
        state = TRY(decodeTranslationState(TRY(open(RuntimePurpose::Parser, sealed)).text()));
        return state.index() == kind ? Outcome() : Error::CorruptStorage;
    }

    Outcome readTurn(std::string_view phase, std::string_view turn)
    {
        const TurnTracker tracker = TRY(readCheckpointTracker(store_, services_.ingestion.services().keys, target_));
        // The turn is stored twice, in the tracker and in `provider_sessions`, and both must tell
        // the same. A started tracker needs a turn's name and one that hasn't started must have
        // none: started with an empty name gives true == true and is refused.
        if (nameOf(tracker.phase) != phase || turn.size() > longestName || tracker.started == turn.empty())
            return Error::CorruptStorage;
        session_->slot.agent->tracker = tracker;
        session_->runtime.turn = turn;
        return {};
    }

    void readVersion(const StoreStatement& row)
    {
        if (row.columnText(10) != "unqualified")
            return;
        session_->slot.agent->unqualified = true;
        // Cut, not refused, unlike a turn's name: of 50 bytes the first 40 are kept.
        session_->runtime.version = row.columnText(11).substr(0, longestVersion);
        session_->runtime.reviewedVersion = row.columnText(12).substr(0, longestVersion);
    }

    Outcome readPermission()
    {
        Arena arena;
        const auto settings = TRY(readSessionSettings(store_, target_.session, arena));
        const auto mode = TRY(effectivePermissionMode(store_, target_.session,
                                                      settings ? settings->permission : std::nullopt, arena));
        // An empty name has to be refused because the runtime keeps "" for no mode at all, and the
        // two couldn't be told apart afterwards. A name of 64 bytes passes, one of 65 doesn't.
        if (mode && (mode->empty() || mode->size() > longestName))
            return Error::UnsupportedPermissionMode;
        session_->runtime.permission = mode.value_or("");
        if (settings)
            session_->runtime.settings = KeptSettings(*settings);
        return {};
    }

    const LiveServices& services_;
    Store& store_;
    const core::SessionTarget& target_;
    std::unique_ptr<LiveSession> session_;
};

} // namespace

Result<StoredRuntime> adoptProviderRuntime(const LiveServices& services, const core::SessionTarget& target)
{
    return StoredRun(services, target).read();
}

} // namespace korvo::host
