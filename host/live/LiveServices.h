#pragma once

#include "database/Durability.h"
#include "host/ingest/Ingestion.h"
#include "base/EventLoop.h"
#include "host/session/Reservations.h"
#include "host/session/SessionProcesses.h"

namespace korvo::host {

class CommandBatches; // delivery/CommandBatches.h
class PromptBuilder;  // input/PromptBuilder.h
class StageTimes;
struct LiveSession;
struct ServiceFigures;
class Workers;

// What all live sessions share. Everything outlives them.
struct LiveServices {
    EventLoop& loop;
    Clock& clock;
    RandomSource& random;
    Store& store; // the loop's own connection, whose commits don't wait for the disk
    Durability& durability;
    const HostId& host;
    const Ingestion& ingestion;
    Reservations& reservations;
    SessionProcesses& processes;

    // What the host has for its agents' guardians: the secret that their keys are made from, and the folder with the
    // credentials of each run, if there is one.
    const Secret<32>* guardianSecret = nullptr;
    std::string credentials = {};

    // For what would hold up the loop. Without them it does.
    Workers* workers = nullptr;

    // Called after the commit.
    std::function<void(const core::SessionTarget&)> sessionChanged = [](const core::SessionTarget&) {}; // new events
    std::function<void(const core::SessionTarget&)> attentionChanged = [](const core::SessionTarget&) {};
    std::function<void(std::string_view command)> commandSettled = [](std::string_view) {}; // its receipt is final now

    // The first agent has something to do, or the last one hasn't any more.
    std::function<void(bool)> agentsWork = [](bool) {};

    // `LiveSessions` puts these in: what steps a session soon, and where it is stored what became of inputs.
    std::function<void(LiveSession&)> wake = [](LiveSession&) {};
    CommandBatches* settlements = nullptr;

    // Writes the prompts with files for agents that can't read them themselves.
    PromptBuilder* prompts = nullptr;

    // For the host's statistics.
    StageTimes* stages = nullptr; // how long the steps of inputs take
    ServiceFigures* figures = nullptr;

    // Whether a client has sent something that isn't served yet: it goes before the output of agents.
    std::function<bool()> clientsWait = [] { return false; };
};

// The moment for whatever a step of the loop writes. `ClockFailed`.
Result<Moment> momentOf(const LiveServices& services);

} // namespace korvo::host
