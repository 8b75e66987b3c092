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

// Brings what agents say into the store. Sessions share a transaction, as nearly all that a commit costs is its pages, and
// most of them are the same for one line as for many; one whose output is refused leaves the others to go on without it.
class OutputPump {
public:
    static constexpr std::size_t mostSessions = 16;

    explicit OutputPump(LiveServices& services) : services_(services) {}

    // At most one batch of each.
    void pumpProviderOutput(std::span<SessionOutput> sessions);

private:
    struct Member {
        SessionOutput* turn;
        ProviderBatch* batch;
        ProviderUpdate update = {};
    };
    using Members = std::vector<Member>;

    bool read(SessionOutput& turn, ProviderBatch& batch);
    void commitTogether(Members members);
    Outcome commitProviderBatch(Members& members, const Member*& refused);
    Result<ProviderUpdate> storeBatch(ProviderBatch& batch, Moment now);
    Result<ReservationWitness> witnessCohorts(std::span<const Member> members);
    static ReservationWitness nextLink(const std::optional<ReservationWitness>& last, std::span<const Member> cohort);
    void settleRefused(Member& member, Error error);
    void take(ProviderBatch& batch);

    LiveServices& services_;
    std::array<ProviderBatch, mostSessions> batches_; // kept, so that their memory is
    std::optional<ReservationWitness> witness_;       // of the last ones, if it's certain that it was stored
};

} // namespace korvo::host
