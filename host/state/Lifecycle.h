#pragma once

#include "core/SessionTarget.h"
#include "host/state/HostKeyRecord.h"

#include <optional>

// The record "host.lifecycle": which host last ran in the state directory, and how it left it.
namespace korvo::host {

enum class HostLifecyclePhase : std::uint8_t {
    dirty,   // it runs, or it ended without saying so
    clean,   // it stopped and left no agent running: the directory may be copied
    handoff, // it stopped while guardians keep agents running for the next start
};

constexpr auto names(Enumeration<HostLifecyclePhase>)
{
    return enumeration<HostLifecyclePhase>({{"dirty", HostLifecyclePhase::dirty},
                                            {"clean", HostLifecyclePhase::clean},
                                            {"handoff", HostLifecyclePhase::handoff}});
}

using LaunchGeneration = Identifier<struct LaunchGenerationTag, 16>;

struct HostLifecycle {
    unsigned version = 1;
    HostId host;
    HostKeyRecord publicKey;
    LaunchGeneration generation; // drawn anew by each start
    HostLifecyclePhase phase = HostLifecyclePhase::dirty;
    std::optional<std::vector<core::IncarnationId>> incarnations; // handed over; only in this phase
    std::uint64_t leaseDevice = 0;                                // of "host.processes", as in its stamp
    std::uint64_t leaseInode = 0;
    std::optional<std::uint64_t> directoryDevice; // of the state directory
    std::optional<std::uint64_t> directoryInode;

    friend bool operator==(const HostLifecycle&, const HostLifecycle&) = default;
};

constexpr auto members(Record<HostLifecycle>)
{
    return record(optional("version", &HostLifecycle::version), required("host", &HostLifecycle::host),
                  required("public_key", &HostLifecycle::publicKey),
                  required("generation", &HostLifecycle::generation), required("phase", &HostLifecycle::phase),
                  optional("incarnations", &HostLifecycle::incarnations, omittedWhenAbsent),
                  required("lease_device", &HostLifecycle::leaseDevice),
                  required("lease_inode", &HostLifecycle::leaseInode),
                  optional("directory_device", &HostLifecycle::directoryDevice, omittedWhenAbsent),
                  optional("directory_inode", &HostLifecycle::directoryInode, omittedWhenAbsent));
}

inline constexpr std::size_t mostIncarnations = 256;

// Nothing when no host has run here. `UnsafeStateFile`, `InvalidStateRecord`, `InvalidDevice` for its key, or what the
// JSON reader finds.
Result<std::optional<HostLifecycle>> readHostLifecycle(int stateFolder);

// On the disk when it returns. After a failure the old record is still there.
Outcome writeHostLifecycle(int stateFolder, HostLifecycle lifecycle, RandomSource& random);

} // namespace korvo::host
