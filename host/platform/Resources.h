#pragma once

#include <cstdint>
#include <optional>
#include <string>

// What the host's own process may use, and what it does use.
namespace korvo::host {

// No core files, which would hold secrets, and no look into its memory; no end by SIGPIPE; and up to 10,240 open files,
// if the system allows them.
bool korvo_resource_policy();

struct ResourceSample {
    std::uint64_t residentBytes;
    std::uint64_t peakResidentBytes;
    std::uint64_t minorFaults;
    std::uint64_t majorFaults;
    std::uint64_t voluntarySwitches;
    std::uint64_t involuntarySwitches;
    std::uint64_t userNanoseconds;
    std::uint64_t systemNanoseconds;
};
std::optional<ResourceSample> korvo_resource_sample();

// Where the running program lies, or empty. By now an update may have put another version there.
std::string korvo_host_self_executable();

} // namespace korvo::host
