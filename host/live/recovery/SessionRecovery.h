#pragma once

#include "host/live/LiveSessions.h"
#include "host/live/recovery/AgentClaim.h"

namespace korvo::host {

// Agents outlive the daemon. At its start the next one takes back those that still run, in the middle of a sentence, and
// records the end of all others; no agent is started again. What is stored of one session may be damaged: then that one
// ends, and the start goes on.
class SessionRecovery {
public:
    // The sessions are empty yet, and outlive this.
    explicit SessionRecovery(LiveSessions& sessions);

    // Once, after the store is open and before clients are served. An agent whose guardian doesn't answer in time goes on,
    // the person is told, and it's asked for again while the host serves.
    Outcome recoverRunningSessions();

private:
    struct Run {
        core::SessionTarget target;
        ProviderKind provider;
        std::int64_t cursor;
        AgentClaim claim;
        pid_t refused = 0; // its guardian, once that was told to end the agent
        bool isMissed = false; // and the person knows
    };
    using Runs = std::vector<Run>;

    Result<Runs> readRuns(std::uint64_t epoch);
    Outcome claim(std::span<Run> few);
    Outcome clearStrays();
    Outcome finish();
    Result<bool> settle(Run& run);
    Result<bool> takeBack(Run& run);
    Result<std::unique_ptr<LiveSession>> restore(const Run& run, AdoptedAgent& agent);
    Outcome confirm(LiveSession& session, bool hasGap);
    Outcome recordEnd(const Run& run, ExitStatus exit);
    Outcome tellMissed(Run& run);
    void askAgain();

    LiveServices& live() { return sessions_.services(); }

    LiveSessions& sessions_;
    Runs silent_; // whose guardians haven't answered
    bool hasStrays_ = false; // guardians without a session still run
    EventLoop::Timer again_;
};

} // namespace korvo::host
