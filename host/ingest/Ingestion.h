#pragma once

#include "host/ingest/AgentRuntime.h"
#include "host/ingest/AttentionPushes.h"
#include "host/request/Call.h"
#include "host/session/SessionSlot.h"
#include "host/store/StoreKeys.h"

namespace korvo {
class RandomSource;
class Store;
}

// The one way by which something that an agent said or did, or the host about it, becomes lasting: events that clients
// read, requests, attention, tools, the session's state. It all stands or falls with the caller's transaction.
//
//     auto change = TRY(Transaction::begin(store));
//     ProviderUpdate update = TRY(enterProviderIngestion(ingestion, session, output, now, arena));
//     TRY(change.commit());
//     applyProviderUpdate(std::move(update), session, …);
namespace korvo::host {

// One piece of an agent's output, translated; or records of the host's own.
struct TranslatedOutput {
    // What the records were read from. Its digest tells a piece that comes again after a crash, which then changes
    // nothing, from another one in its place. For the host's own records: a label and an id that is always the same.
    std::string_view bytes;
    std::span<const ProviderRecord> records = {};

    // Whole lines for the agent that refuse requests of it, as its translator gave them. They wait in
    // `provider_requests` like all refusals, so that a restart loses none: the agent would wait for ever.
    std::string_view reply = {};

    // The command whose prompt begins a turn. It needs no records: the turn's new state is recorded in any case.
    std::string_view beginsTurn = {};

    // What else the host did to the turn, and no record of the agent tells: it answered this request, so that it's no
    // longer open (but its row and its attention are the caller's), or an interrupt has reached the agent.
    std::string_view answers = {};
    bool interrupts = false;

    // After a restart: nobody knows whether the turn has begun, or it's certain now that it has.
    bool doubtsTurn = false;
    bool confirmsTurn = false;
};

// A live session as ingestion sees it.
struct IngestedSession {
    SessionSlot& slot; // of an agent
    AgentRuntime& runtime;
};

// What the session's memory takes over after the commit, and what others have to hear of it.
struct ProviderUpdate {
    bool isEmpty = true; // nothing was recorded
    TurnTracker tracker;
    std::int64_t lastSequence = 0;
    core::StreamMemo items;
    std::optional<std::string> conversation = {}; // the agent has told its id of it
    std::optional<std::string> turn = {};         // has begun
    std::optional<std::string> permission = {};   // the agent runs in this mode now
    bool isAdoptable = false;                     // a new daemon can take the agent over from here on

    bool completedTurn = false;
    bool hasRefusals = false;      // refusals wait in `provider_requests` for the agent to be told
    bool attentionChanged = false; // the person's list has another entry, or one less
};

// The services of all sessions. They outlive it.
class Ingestion {
public:
    struct Services {
        Store& store;
        const StoreKeyMaterial& keys;
        RandomSource& random;
        const HostId& host;
        std::string stateFolder; // agents have no business there
        bool searchable = true;  // the store has its index of messages
        PushAudience pushes = {};
    };
    explicit Ingestion(Services services) : services_(std::move(services)) {}

    const Services& services() const { return services_; }

private:
    Services services_;
};

// Only within a write transaction, which is to be undone when this fails. Nothing in memory changes.
Result<ProviderUpdate> enterProviderIngestion(const Ingestion& ingestion, const IngestedSession& session,
                                              const TranslatedOutput& output, Moment now, Arena& arena);

// After the commit. It never fails.
void applyProviderUpdate(ProviderUpdate update, const IngestedSession& session);

// Records of the host's own, in a transaction of their own, put into the session's memory after its commit. What the
// update says to others comes back.
Result<ProviderUpdate> runIngestionTransaction(const Ingestion& ingestion, const IngestedSession& session,
                                               const TranslatedOutput& output, Moment now, Arena& arena);

} // namespace korvo::host
