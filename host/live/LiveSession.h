#pragma once

#include "base/FileDescriptor.h"
#include "database/Durability.h"
#include "host/ingest/Ingestion.h"
#include "host/live/delivery/AskedControls.h"
#include "host/live/input/PromptBuilder.h"
#include "base/EventLoop.h"
#include "host/process/Spawn.h"
#include "host/provider/ProviderFailure.h"
#include "host/session/ExitReason.h"

namespace korvo::host {

class AgentOutputReader; // output/AgentOutputReader.h
struct InputDelivery;    // InputDelivery.h

// Lines that the host itself owes the agent: its greeting, the opening exchange, refusals. They go out once what led to
// them is on disk. A start puts the greeting here together with the commit of its rows, before which the program itself
// isn't let run either.
struct OwnLines {
    std::string bytes;
    std::size_t written = 0;
    Durability::Generation after = 0; // the commit that they wait for

    bool isDone() const { return written == bytes.size(); }
    bool isUnderWay() const { return written != 0 && !isDone(); }
};

// One run of an agent's session while its process lives or something of its end is still to be stored. It is touched on
// the event loop alone and owned by `LiveSessions`.
//
// Two write to the agent, `own` and `delivery`. Whoever has begun a line finishes it first.
struct LiveSession {
    LiveSession();
    ~LiveSession();

    SessionSlot slot;
    AgentRuntime runtime;
    std::string startCommand; // the command that began this run
    std::string firstPrompt;  // goes out when the agent is ready
    Opening opening;

    pid_t guardian = 0;          // what ProcessControl.h wants; 0 once it's known how it ended
    FileDescriptor connection;   // the agent's standard input and output; closed when nothing can come any more
    std::size_t errorPlace = 0;  // its own among all, also for its standard error (host/platform/ErrorOutput.h)
    FileDescriptor startStatus;  // while the program is being started
    std::int64_t startDeadline = 0; // monotonic nanoseconds
    std::optional<SpawnStatus> spawned; // how that came out, until it's stored
    bool mayHaveEnded = false;      // the guardian has: it can tell the agent's exit status
    std::optional<int> reaped;      // its exit status, or -1; what it has left behind may still run
    std::optional<ExitStatus> exit; // once the process and all of that have ended

    // How the start came out is stored once: when the agent is ready, or when it has ended before.
    bool isStartSettled = false;
    bool hasGreeted = false;  // the agent has answered its greeting
    std::string startRefusal; // the agent's own reason for not opening the conversation
    std::optional<Error> startError; // the host can't give it the first prompt
    std::optional<std::string> errorTail; // of its standard error, once somebody wanted to know

    // Points in monotonic time, or 0: the opening exchange must be complete; an agent that has closed its output must
    // have ended; one that was asked to end is killed.
    std::int64_t readyBy = 0;
    std::int64_t endsBy = 0;
    std::int64_t killedAt = 0;
    std::int64_t overruledAt = 0;       // a guardian that was told to kill its agent must have done it
    std::int64_t settingAnsweredBy = 0; // when an ACP agent says nothing to a changed setting, the person has to know

    std::optional<ProviderFailure> failure; // why the host gave it up: nothing more is read from it
    bool isVersionTold = false;             // that nobody has reviewed this one
    bool isEndTold = false;                 // its last record is stored
    bool hasRefusals = true;                // some may wait in `provider_requests` for the agent to be told,
    std::int64_t toldRefusal = 0;           // from this row on

    OwnLines own;
    std::unique_ptr<InputDelivery> delivery; // what a command has for the agent; one at a time
    PromptBuilder::Build prompt;             // while its line is being written on another thread
    std::uint64_t deliveries = 0;            // so far
    std::vector<AskedControl> controls;      // stops that aren't carried out yet
    std::unique_ptr<AgentOutputReader> output;

    bool isStarting() const { return startStatus.get() >= 0; }
    IngestedSession ingested() { return {slot, runtime}; }
};

} // namespace korvo::host
