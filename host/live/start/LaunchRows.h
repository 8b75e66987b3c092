#pragma once

#include "host/live/start/LaunchOrder.h"
#include "host/store/StoreKeys.h"

namespace korvo::host {

// What is known of a new run by the time it is written down.
struct LaunchRows {
    const LaunchOrder& order;
    const std::string& project;
    const std::string& program;              // its path
    const ExecutableVerdict* verdict;        // none for programs that have no versions to review
    std::span<const Byte, 32> tokenDigest;   // of what the agent signs in with
    std::string_view token;
};

// Everything that the store has to know of a run before its agent may begin, the command included. Only within a write
// transaction.
Outcome writeLaunchRows(Store& store, const StoreKeyMaterial& keys, RandomSource& random, const LaunchRows& rows,
                        Moment now);

} // namespace korvo::host
