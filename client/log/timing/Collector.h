#pragma once

#include "client/log/timing/StoreTiming.h"
#include "client/log/timing/Trace.h"

#include <memory>

namespace korvo::timing {

// How much work was done, by kind. For all threads.
class WorkCounters {
public:
    enum class Kind : std::uint8_t {
        replicaInputBytes,
        replicaEvents,
        replicaAcceptedEvents,
        replicaComparisons,
        publications,
        coalescedPublications,
        terminatedPublications,
        fleetPages,
        fleetFailures,
        fleetAdmissionStalls,
        spansStarted,
        spansFinished,
        callsStarted,
        callsReturned,
    };
    static constexpr std::size_t kindCount = 14;

    struct Count {
        Kind kind = Kind::replicaInputBytes;
        std::uint64_t observations = 0;
        std::optional<std::uint64_t> value; // none if it was never counted
    };
    struct Snapshot {
        bool saturated = false;
        std::vector<Count> counts; // all kinds, in their order
    };

    void count(Kind kind, std::uint64_t amount = 1);
    Snapshot snapshot() const;

private:
    mutable std::mutex mutex_;
    std::array<std::uint64_t, kindCount> values_{}, observations_{};
    bool saturated_ = false;
};

constexpr auto names(Enumeration<WorkCounters::Kind>)
{
    using Kind = WorkCounters::Kind;
    return enumeration<Kind>({{"replicaInputBytes", Kind::replicaInputBytes},
                              {"replicaEvents", Kind::replicaEvents},
                              {"replicaAcceptedEvents", Kind::replicaAcceptedEvents},
                              {"replicaComparisons", Kind::replicaComparisons},
                              {"publications", Kind::publications},
                              {"coalescedPublications", Kind::coalescedPublications},
                              {"terminatedPublications", Kind::terminatedPublications},
                              {"fleetPages", Kind::fleetPages},
                              {"fleetFailures", Kind::fleetFailures},
                              {"fleetAdmissionStalls", Kind::fleetAdmissionStalls},
                              {"spansStarted", Kind::spansStarted},
                              {"spansFinished", Kind::spansFinished},
                              {"callsStarted", Kind::callsStarted},
                              {"callsReturned", Kind::callsReturned}});
}

// The durations of one stage of one operation with one outcome.
struct Sample {
    static constexpr std::array<std::uint64_t, 7> bounds = {100'000,    500'000,    1'000'000,  5'000'000,
                                                            10'000'000, 50'000'000, 250'000'000};

    std::uint64_t attempts = 0;
    std::uint64_t unavailable = 0; // of them, those that couldn't be measured
    std::uint64_t sumNanoseconds = 0, maximumNanoseconds = 0;
    bool saturated = false;
    std::array<std::uint64_t, bounds.size() + 1> histogram{}; // up to each bound, and above

    void record(Instant start, Instant end);
};

// Where all timing of the app ends up. At most one a process, and none unless somebody measures. For all threads.
class Collector {
public:
    struct Metric {
        Operation operation = Operation::other;
        Stage stage = Stage::preflight;
        Outcome outcome = Outcome::success;
        Sample sample;
    };

    explicit Collector(std::unique_ptr<StoreTiming> store = nullptr, std::unique_ptr<Trace> trace = nullptr);

    void observe(const Interval& interval);
    std::vector<Metric> snapshot() const; // of all that was attempted

    WorkCounters work;
    const std::unique_ptr<StoreTiming> store;
    const std::unique_ptr<Trace> trace;

private:
    mutable std::mutex mutex_;
    std::vector<Sample> samples_; // by operation, stage and outcome
};

} // namespace korvo::timing
