#pragma once

#include "host/platform/Power.h"
#include "host/process/Workers.h"
#include "host/provider/programs/ProviderRequests.h"
#include "host/request/CommandJournal.h"
#include "host/request/OwnerConfirmations.h"
#include "host/request/figures/RequestFigures.h"
#include "host/serve/Clients.h"
#include "host/serve/Dispatcher.h"
#include "host/serve/Hello.h"
#include "host/serve/Listening.h"
#include "host/serve/LocalPeers.h"
#include "host/serve/RunningSessions.h"
#include "host/serve/SleepGuard.h"
#include "host/session/Access.h"
#include "host/session/OwnerAppProof.h"
#include "host/session/SessionProcesses.h"
#include "host/state/DaemonOptions.h"
#include "host/state/HostState.h"
#include "host/state/RunDiagnostics.h"
#include "host/view/SessionProjects.h"
#include "host/view/Stats.h"
#include "host/view/follow/Followers.h"

namespace korvo::host {

// What the person who started the host is told, in their language, which is the caller's part.
struct DaemonNotices {
    std::function<void(std::string_view)> storeKeyMade;
    std::function<void()> lastRunUnclean = [] {};
    std::function<void(const HostId& host)> serving;                // every listener is up
    std::function<void(const SchemaFormat& stored)> unknownFormat = [](const SchemaFormat&) {}; // it stays untouched
};

// The host while it serves. Its parts are set up step by step and let go in the reverse order, however far it came.
class Daemon {
public:
    // Everything handed in outlives the daemon.
    Daemon(HostState& state, const DaemonOptions& options, DaemonNotices notices, Clock& clock = systemClock(),
           RandomSource& random = systemRandom());
    ~Daemon();
    Daemon(const Daemon&) = delete;
    Daemon& operator=(const Daemon&) = delete;

    // From the locked state directory to sockets that listen.
    Outcome start();

    // Until a signal, or the end of the program that started the host.
    Outcome run();

private:
    Outcome openStore();
    Outcome markRunning();
    Outcome addServices();
    Outcome addPrograms();
    Outcome addSessions();
    Outcome listen();
    Outcome beginDiagnostics();
    void guardSleep();
    Outcome tellReady();

    void addRoutes(); // Routes.cpp
    Outcome checkConflict(const Call& call) const;
    void pruneCommands();

    HostState& state_;
    const DaemonOptions& options_;
    const DaemonNotices notices_;
    Clock& clock_;
    RandomSource& random_;

    std::unique_ptr<EventLoop> loop_;
    std::unique_ptr<StopWatch> stop_;
    std::unique_ptr<Power> power_; // none without a system bus
    std::optional<SleepGuard> sleepGuard_;
    std::optional<HostStore> store_;
    RequestFigures requestFigures_;
    ServiceFigures serviceFigures_;
    std::optional<StatsSources> stats_;
    std::optional<RunDiagnostics> diagnostics_;
    HostGreeting greeting_;
    HostOrigin origin_;
    SessionProcesses sessions_;
    OwnerConfirmations confirmations_;
    OwnerAppRule ownerApp_;
    std::optional<CommandJournal> commands_;
    std::optional<Access> access_;
    std::optional<OwnerAppProof> ownerAppProof_;
    std::optional<EventPages> pages_;
    std::optional<Followers> followers_;
    EventLoop::Timer pruning_;
    std::optional<Dispatcher> dispatcher_;
    std::optional<ClientServices> services_;
    std::vector<ListeningSocket> listeners_;
    std::optional<Clients> clients_;
    ExecutablePins programPins_;
    std::optional<ProviderRequests> providers_;
    std::optional<SessionProjects> projects_;
    std::optional<RunningSessions> running_;
    std::optional<Workers> workers_; // goes first, as its work uses all the others
};

} // namespace korvo::host
