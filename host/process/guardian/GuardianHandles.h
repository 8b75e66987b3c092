#pragma once

#include "host/process/ProcessControl.h"
#include "host/process/guardian/GuardianFiles.h"

// The daemon's side of its guardians. An agent that runs under one outlives the daemon; the next daemon takes it over.
// All of this needs the process registry (host/platform/ProcessRegistry.h) to be open. Once in a process, in this order:
//
//     korvo_host_processes_begin(…);
//     korvo_host_guardian_authority_begin();   before the store is opened: guardians wait for who holds the authority
//     for (incarnation : korvo_host_guardian_list()) take it over, or contain and forget it
//
// From then on `korvo_host_spawn_session` starts agents under guardians, and ProcessControl.h reaches them all.
namespace korvo::host {

// Makes this process the daemon that guardians obey. `Busy` when it is already, `AccessDenied` while another one is or
// when this one runs below an agent.
Outcome korvo_host_guardian_authority_begin();

// Guardians that no daemon has taken over end their agents within a second. `AccessDenied`.
Outcome korvo_host_guardian_retire_unavailable();

// See `listGuardians` for errors.
Result<std::vector<core::IncarnationId>> korvo_host_guardian_list(bool dead = false);
Result<std::vector<core::IncarnationId>> korvo_host_ended_guardians(); // whose files are still there
Result<std::vector<core::IncarnationId>> korvo_host_offline_guardians(int stateDirectory); // for offline commands
Result<GuardianStatus> korvo_host_guardian_status(const core::IncarnationId& incarnation);
bool korvo_host_guardian_released(const core::IncarnationId& incarnation);
Outcome korvo_host_guardian_forget(const core::IncarnationId& incarnation);
Outcome korvo_host_guardian_contain(const core::IncarnationId& incarnation, const GuardianKey& key);

// A new agent doesn't run before the daemon lets it, once what it is started for is stored.
int korvo_host_spawn_gate(pid_t guardian); // to be polled while the start is under way, or -1
enum class GateState { waiting, open, failed };
GateState korvo_host_spawn_advance(pid_t guardian);
void korvo_host_spawn_cancel(pid_t guardian); // the agent never runs, if it wasn't let before
void korvo_host_spawn_reap_cancelled();

// Taking over an agent that an earlier daemon started, in three steps so that many can be under way at once. Who fails
// at one of them finds out with `korvo_host_guardian_status` what became of the guardian. `AccessDenied` when the other
// end isn't the guardian, `UnsupportedVersion` when it speaks another language, `Disconnected`, `SessionFailed` when it
// doesn't live, `Busy` when this daemon has it already.
struct GuardianClaim {
    core::IncarnationId incarnation;
    std::uint64_t epoch; // higher than the one of the last daemon
    FileDescriptor socket;
    GuardianKey key = {}; // once it's proven
};
Result<GuardianClaim> korvo_host_guardian_request(const core::IncarnationId& incarnation, std::uint64_t epoch);
Outcome korvo_host_guardian_prove(GuardianClaim& claim, const GuardianKey& key);

struct AdoptedAgent {
    pid_t guardian;
    FileDescriptor connection; // of its terminal or socket
    bool isTerminal;
    std::optional<int> exitStatus; // it has ended already, and what it said last can still be read
};
// Its standard error goes to that place (host/platform/ErrorOutput.h).
Result<AdoptedAgent> korvo_host_guardian_adopt(GuardianClaim claim, std::optional<std::size_t> errorPlace = {});

// For a guardian that doesn't obey: kills its agent with all that this has started, and the guardian too.
// `korvo_host_reap` tells when nothing is left. `SessionFailed` when it can't be reached.
Outcome korvo_host_guardian_overrule(pid_t guardian);

bool korvo_host_guardian_managed(pid_t guardian);
int korvo_host_guardian_control(pid_t guardian); // readable when the agent has ended, or -1
std::optional<int> korvo_host_guardian_exit_status(pid_t guardian);
Outcome korvo_host_guardian_detach(pid_t guardian); // `ProviderExited` when it's unknown

// Whether an agent goes on when the service manager stops the host: its guardian has a control group of its own, or
// there is no service manager.
bool outlivesTheService(pid_t guardian);

} // namespace korvo::host
