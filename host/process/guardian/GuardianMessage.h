#pragma once

#include "core/SessionTarget.h"
#include "host/process/ProcessControl.h"

#include <chrono>
#include <span>
#include <vector>

// What a daemon and the guardian of an agent say to each other. After an update the two can be of different versions, so
// nothing here may change its form.
namespace korvo::host {

using GuardianNonce = std::array<Byte, 32>;

struct GuardianMessage {
    enum class Operation : std::uint8_t { adopt, adopted, exited, signal, unsupported, challenge, prove };

    Operation operation;
    core::IncarnationId incarnation;
    std::uint64_t epoch = 0; // a daemon claims a guardian with a higher one than it has obeyed so far
    pid_t daemon = 0;        // adopt
    pid_t guardian = 0;      // adopted
    pid_t agent = 0;
    bool isTerminal = false;
    int status = 0; // exited
    GuardianAction action = GuardianAction::interrupt;
    GuardianNonce nonce{}; // challenge, prove
    GuardianNonce proof{};

    // With `adopted` only: the host's end of the agent's connection and, maybe, of its standard error.
    std::vector<FileDescriptor> descriptors = {};
};

// Both wait so long at most. A message is small enough to be sent and received at once, so that the daemon's event loop
// needs no patience. `InvalidArgument`, `Disconnected`.
inline constexpr std::chrono::milliseconds messagePatience{500};
inline constexpr std::chrono::milliseconds noPatience{0};
Outcome sendGuardianMessage(int socket, const GuardianMessage& message, std::span<const int> descriptors = {},
                            std::chrono::milliseconds patience = messagePatience);

// `UnsupportedVersion` for a message of another version, `Malformed` for anything that isn't exactly as the other end
// would have written it.
Result<GuardianMessage> readGuardianMessage(int socket, std::chrono::milliseconds patience = messagePatience);

} // namespace korvo::host
