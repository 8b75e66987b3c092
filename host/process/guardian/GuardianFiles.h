#pragma once

#include "base/FileDescriptor.h"
#include "host/platform/Processes.h"
#include "host/process/guardian/GuardianProof.h"

#include <vector>

// The files through which guardians can be found, in the folder "processes" of the state directory. Each guardian has a
// lease, locked for as long as it lives, a control socket, and at its end the record of how the agent ended. They are
// read by hosts of other versions too, so their form never changes. A file that others could have put there or changed
// is `UnsafeStateFile`: it is neither trusted nor removed.
namespace korvo::host {

enum class GuardianFile { lease, socket, stage, exit };
std::string nameOf(const core::IncarnationId& incarnation, GuardianFile file);

enum class LeaseState { absent, released, held };
struct Lease {
    LeaseState state;
    FileDescriptor file; // locked by the caller when it is released
};
Result<Lease> probeLease(int processes, const core::IncarnationId& incarnation);

// For the guardian itself. `PathAlreadyExists` when this run has had a guardian before.
Result<FileDescriptor> createLease(int processes, const core::IncarnationId& incarnation);
Outcome sealLease(int lease, const GuardianKey& key, pid_t guardian, const ProcessIdentity& agent);
Result<FileDescriptor> listenAsGuardian(int processes, const core::IncarnationId& incarnation);
Outcome writeExitRecord(int processes, const core::IncarnationId& incarnation, int status);

enum class GuardianState {
    none,        // there never was one, or it has been forgotten
    live,
    exited,
    earlierStart, // it died with the computer
    died,         // without a word, and its agent may still run
};
struct GuardianStatus {
    GuardianState state;
    int exitStatus = -1; // of the agent, when it has exited
};
Result<GuardianStatus> guardianStatus(int processes, const core::IncarnationId& incarnation);

// Those that live; with `dead` also those that died without a word. `GuardianRegistryFailed` when what lies there
// doesn't fit together, or there are more than 256.
inline constexpr std::size_t mostGuardians = 256;
Result<std::vector<core::IncarnationId>> listGuardians(int stateDirectory, int processes, bool dead);

// Those that are gone, however they ended, and have left files behind.
Result<std::vector<core::IncarnationId>> listEndedGuardians(int processes);

Outcome forgetGuardian(int processes, const core::IncarnationId& incarnation); // `Busy` while it lives

// Ends what the agent of a dead guardian left running, if its lease proves which process that was.
Outcome containAgent(int processes, const core::IncarnationId& incarnation, const GuardianKey& key);

} // namespace korvo::host
