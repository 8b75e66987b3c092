#pragma once

#include "host/live/delivery/SessionCommands.h"
#include "host/live/input/PromptBuilder.h"
#include "host/live/recovery/AgentDrain.h"
#include "host/live/recovery/SessionRecovery.h"
#include "host/live/start/SessionStarts.h"
#include "host/state/DaemonOptions.h"

namespace korvo::host {

class Dispatcher;
class Followers;
struct HostStore;

// All that runs agents, joined. Its parts stand on each other in this order and go in the reverse one.
class RunningSessions {
public:
    // Everything outlives this.
    struct Services {
        EventLoop& loop;
        Clock& clock;
        RandomSource& random;
        HostStore& store;
        SessionProcesses& processes;
        CommandJournal& commands;
        Answers& answers;
        Workers& workers;
        Followers& followers;
        StageTimes& stages;
        ServiceFigures& figures;
        const ExecutablePins& pins;
        std::function<bool()> clientsWait; // see LiveServices
        std::function<void(bool)> agentsWork; // see LiveServices
        std::string stateFolder;
        bool offersTools = false; // the host's own, to agents
    };
    explicit RunningSessions(const Services& services);

    // Once, before clients are served: takes back the agents of the last daemon.
    Outcome begin() { return recovery_.recoverRunningSessions(); }

    // Once, after clients were served: ends the agents, or leaves them to the next daemon.
    Outcome end() { return agentsSurviveStop() ? handOverAgents(sessions_) : drainForStop(sessions_); }

    void addRoutes(Dispatcher& dispatcher);
    static bool serves(Method method);

    void storeMoved() { sessions_.storeMoved(); }

    // Whether the command has begun something that the store doesn't know of yet.
    bool isUnderWay(std::string_view command) const
    {
        return starts_.isUnderWay(command) || commands_.isUnderWay(command);
    }

private:
    Outcome checkStore(Method method) const;
    LiveServices joined(const Services& services);

    Reservations reservations_;
    Ingestion ingestion_;
    PromptBuilder prompts_;
    LiveServices live_;
    LiveSessions sessions_;
    SessionRecovery recovery_;
    SessionStarts starts_;
    SessionCommands commands_;
};

} // namespace korvo::host
