#pragma once

#include "base/LatencyReport.h"
#include "database/StoreStatistics.h"

// Which of the host's work the time of its event loop goes to while it writes to the store.
namespace korvo::host {

struct PhaseWork {
    std::uint64_t attempts = 0;
    std::uint64_t unavailable = 0;
    std::uint64_t nanoseconds = 0;
};

constexpr auto members(Record<PhaseWork>)
{
    return record(required("attempts", &PhaseWork::attempts), required("unavailable", &PhaseWork::unavailable),
                  required("elapsed_ns", &PhaseWork::nanoseconds));
}

inline constexpr std::size_t phaseCount = 6;
using PhaseWorks = std::array<PhaseWork, phaseCount>;

// What had been done in each phase at one moment.
struct PhaseSnapshot {
    std::int64_t at = 0; // monotonic nanoseconds
    PhaseWorks work;
};

struct StorePhases {
    static constexpr std::array<std::string_view, phaseCount + 1> names = {
        "reservation_prepare", "reservation_commit", "settlement_prepare",       "settlement_commit",
        "cohort_prepare",      "cohort_commit",      "reservation_evidence_read"}; // the last within the first

    std::array<StoreStatistics::Timed, names.size()> times{};

    PhaseSnapshot snapshot(std::int64_t now) const;
};

// How long something took that went on beside other work, and how much of that fell into its time.
struct PhaseTiming {
    TimedAttempts wall;
    std::uint64_t withWork = 0;
    std::uint64_t withoutWork = 0;
    std::uint64_t unavailable = 0;
    PhaseWorks work{};

    void add(const PhaseSnapshot& start, const PhaseSnapshot& end);
};

constexpr auto members(Record<PhaseTiming>)
{
    return record(required("wall", &PhaseTiming::wall), required("with_phase_work", &PhaseTiming::withWork),
                  required("without_phase_work", &PhaseTiming::withoutWork),
                  required("phase_delta_unavailable", &PhaseTiming::unavailable),
                  required("nested_phase_delta", &PhaseTiming::work));
}

// Commands that share one transaction.
struct Cohorts {
    std::uint64_t published = 0;
    std::uint64_t commands = 0;
    std::array<std::uint64_t, 4> ofSize{}; // 1 to 4
};

constexpr auto members(Record<Cohorts>)
{
    return record(required("published", &Cohorts::published), required("members", &Cohorts::commands),
                  required("occupancy_1_to_4", &Cohorts::ofSize));
}

} // namespace korvo::host
