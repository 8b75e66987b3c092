#pragma once

#include "base/Bytes.h"

#include <cstdint>
#include <optional>

// A crash leaves 9 bytes behind, so that the next start can tell of it.
namespace korvo::host {

struct FatalSignal {
    int signal;
    std::uint64_t unixSeconds;
};

inline constexpr std::size_t fatalSignalSize = 9;
std::optional<FatalSignal> readFatalSignal(Bytes record); // nothing unless it has that size

// From now on a fatal signal of this process, not of a child, appends its record to the open file `descriptor` and ends
// the process with 128 and its number. `SignalSetupFailed`, with everything as it was.
Outcome korvo_host_fault_begin(int descriptor);

// Call it before the file is closed. `SignalSetupFailed`.
Outcome korvo_host_fault_end();

} // namespace korvo::host
