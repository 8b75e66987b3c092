#pragma once

#include "host/process/guardian/GuardianHandles.h"
#include "host/session/ExitReason.h"

namespace korvo::host {

// How a new daemon gets hold of an agent that an earlier one started. Nothing here waits, so that many can be asked for
// at once: advance each whenever its socket is readable, and every now and then.
class AgentClaim {
public:
    enum class State : std::uint8_t {
        Waiting, // for its guardian, which may be slow to answer
        Foreign, // its guardian speaks another version's language: the agent goes on, out of reach
        Granted, // take it
        Ended    // and nothing of it runs
    };

    // The key is the one of this run.
    AgentClaim(const core::IncarnationId& run, std::uint64_t epoch, GuardianKey key)
        : run_(run), epoch_(epoch), key_(std::move(key))
    {
    }

    State advance(std::int64_t now); // monotonic nanoseconds
    bool isForeign() const { return isForeign_; }
    int socket() const { return claim_ ? claim_->socket.get() : -1; }

    // Once it's granted. After an error it is asked for again. What the agent says on standard error goes to that place.
    Result<AdoptedAgent> take(std::size_t errorPlace);

    ExitStatus exit() const { return exit_; } // once it has ended; none when nobody saw how

private:
    State ask(std::int64_t now);
    State end(const GuardianStatus& status);
    State refused(Error error);

    core::IncarnationId run_;
    std::uint64_t epoch_;
    GuardianKey key_;
    std::optional<GuardianClaim> claim_; // while the guardian is being asked
    bool isProven_ = false;
    bool isForeign_ = false;
    std::int64_t answerBy_ = 0;
    std::int64_t askAgainAt_ = 0;
    ExitStatus exit_;
};

} // namespace korvo::host
