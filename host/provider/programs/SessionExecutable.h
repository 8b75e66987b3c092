#pragma once

#include "host/provider/programs/ProgramFile.h"
#include "host/provider/programs/ProgramSearch.h"

// Which program a session runs.
namespace korvo::host {

// The program for a start that names `wanted` or leaves the choice to the host. For a worker, as it may walk over PATH.
// Where the person has pinned the kind's program, no other may run. `ProviderNotReady`, `ProviderExecutableMismatch`,
// `HostPathLimit`. Nothing for kinds without a default when none is named.
Result<std::optional<std::string>> resolveProviderExecutable(ProviderKind kind, std::optional<std::string_view> wanted,
                                                             const ExecutablePins& pins, const ProgramPlaces& places);

// Whether an ended session of the kind `stored` may go on with the agent program of another. `ResumeNotSupported`, with
// the kind that can't take part in `culprit`.
Outcome checkProviderSwitch(ProviderKind stored, ProviderKind wanted, ProviderKind& culprit);

} // namespace korvo::host
