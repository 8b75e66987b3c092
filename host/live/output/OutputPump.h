#pragma once

#include "host/ingest/Ingestion.h"
#include "host/live/output/ProviderBatch.h"
#include "host/session/ReservationWitness.h"

#include <array>
#include <span>

namespace korvo::host {

struct LiveServices;

// One session's turn to be read.
struct SessionOutput {
    LiveSession* session;
    Outcome outcome = {};  // an error is storage trouble: nothing is lost, read it again a quarter of a second later
    bool hasMore = false;  // it may have more to say at once
};

// Brings what agents say into the store. A few sessions share a transaction, as a commit costs the same for one line as
// for thirty; one whose output is refused leaves the others to go on without it.
class OutputPump {
public:
    static constexpr std::size_t mostSessions = 4;

    explicit OutputPump(LiveServices& services) : services_(services) {}

    // At most one batch of each.
    void pumpProviderOutput(std::span<SessionOutput> sessions);

private:
    struct Member {
        SessionOutput* turn;
        ProviderBatch* batch;
        ProviderUpdate update = {};
    };
    using Cohort = std::vector<Member>;

    bool read(SessionOutput& turn, ProviderBatch& batch);
    void commitTogether(Cohort cohort);
    Outcome commitProviderBatch(Cohort& cohort, const Member*& refused);
    Result<ProviderUpdate> storeBatch(ProviderBatch& batch, Moment now);
    Result<ReservationWitness> witnessCohort(const Cohort& cohort);
    void settleRefused(Member& member, Error error);
    void take(ProviderBatch& batch);

    LiveServices& services_;
    std::array<ProviderBatch, mostSessions> batches_; // kept, so that their memory is
    std::optional<ReservationWitness> witness_;       // of the last cohort, if it's certain that it was stored
};

} // namespace korvo::host
