#pragma once

#include "base/Secret.h"
#include "core/SessionTarget.h"

namespace korvo::host {

// The key that only the host and the guardian of one run know, made from the host's remote secret. A later daemon makes
// it again and so finds the agents of an earlier one.
using GuardianKey = Secret<32>;
GuardianKey guardianIncarnationKey(std::span<const Byte, 32> remoteSecret, const core::IncarnationId& incarnation);

// What a proof is for, so that none can stand for another.
enum class ProofPurpose : Byte { challenge = 5, answer = 6, lease = 255 };

struct ProofSubject {
    ProofPurpose purpose;
    std::uint64_t value; // the epoch; for a lease when the agent was started
    pid_t first;         // daemon and guardian; for a lease guardian and agent
    pid_t second;
    std::span<const Byte, 32> data; // the nonce; for a lease the id of the computer's start
};
Secret<32> guardianProof(const GuardianKey& key, const ProofSubject& subject);

} // namespace korvo::host
