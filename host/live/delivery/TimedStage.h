#pragma once

#include "host/live/LiveServices.h"
#include "host/request/figures/StageTimes.h"

namespace korvo::host {

// Takes a step of an input's way, and its time for the host's statistics.
template <class Step>
Outcome timeStage(const LiveServices& services, Stage stage, Step&& step)
{
    const std::int64_t start = services.clock.monotonicNanoseconds();
    const Outcome taken = step();
    if (services.stages)
        services.stages->add(stage, taken ? StageOutcome::success : StageOutcome::failure, start,
                             services.clock.monotonicNanoseconds());
    return taken;
}

} // namespace korvo::host
