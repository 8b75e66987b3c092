#pragma once

#include "base/Clock.h"
#include "base/Random.h"
#include "base/Uuid.h"
#include "client/store/AppDatabase.h"
#include "core/SessionTarget.h"

// All that was said in a session, made into items that can be paged and searched. The items are derived from the saved
// events, in generations: one is current and grows with the session, and when all is built anew, the next takes its
// place at once. Who reads keeps what they see (HistorySnapshot.h).
namespace korvo {

struct HistoryProgress {
    core::SessionTarget target;
    Uuid generation;
    std::uint64_t cursor = 0; // the last event that is in it
    std::uint64_t goal = 0;
    bool published = false;
    bool retired = false;         // another has taken its place
    std::uint64_t memoryPeak = 0; // of the last step

    bool isComplete() const { return cursor == goal; }
    friend bool operator==(const HistoryProgress&, const HistoryProgress&) = default;
};

enum class HistoryStart {
    goOn,     // with what was left unfinished, or else with what came since
    rebuild,  // from the first event, unless that is under way
    startOver, // from the first event, whatever is under way
};

class HistoryBuild {
public:
    explicit HistoryBuild(AppDatabase& database, Clock& clock = systemClock(), RandomSource& random = systemRandom())
        : database_(database), clock_(clock), random_(random)
    {
    }

    Task<HistoryProgress> begin(core::SessionTarget target, HistoryStart start = HistoryStart::goOn);

    // Works for some 10 ms at most, so that others get to the database in between. `StalePlan` when the generation has
    // moved on or was retired, `HistoryPruned` when it is gone; or why the next record is refused.
    Task<HistoryProgress> step(HistoryProgress known);

    // Both, until everything saved by now is in it.
    Task<HistoryProgress> run(core::SessionTarget target, HistoryStart start = HistoryStart::goOn);

    // Removes the generations that were retired, piece by piece. Called when the app has started: snapshots of an earlier
    // run can't be read from then on, those of this run always can.
    Task<> removeRetired();

private:
    AppDatabase& database_;
    Clock& clock_;
    RandomSource& random_;
};

// For operations over the connection that need it: `HistoryPruned` when there is no such generation of this session.
Result<HistoryProgress> readHistoryProgress(Store& store, const Uuid& generation, const core::SessionTarget& target);

} // namespace korvo
