/*
 * Puts the host together and runs it: start() opens the loop and the store, builds the services on
 * top of them, takes back earlier sessions, and only then listens and reports that it is ready.
 * Each step uses what the ones before it have made, and the first that fails ends the start with
 * its error. The parts refer to one another by reference and through callbacks, some of which name
 * members that are filled in later; that works because the loop doesn't turn before run(). When
 * the loop stops, clients are dismissed first, then sessions end, and the diagnostics are closed
 * last.
 */
#include "host/serve/Daemon.h"

#include "host/platform/Computer.h"
#include "host/platform/Signals.h"
#include "host/process/StoreKeyRun.h"
#include "host/process/guardian/GuardianHandles.h"
#include "host/provider/programs/AgentPlugin.h"
#include "host/request/HostEvent.h"
#include "host/serve/FollowRoutes.h"
#include "host/serve/ViewRoutes.h"
#include "host/session/AgentGroups.h"
#include "host/session/CommandPruning.h"
#include "host/state/HandoffLeases.h"
#include "host/view/AttentionList.h"
#include "host/view/SessionRow.h"

namespace korvo::host {
namespace {

constexpr std::int64_t pruningInterval = seconds(30);
// Used for as long as there may be more to prune, so that a backlog is worked off in small batches
// instead of one long stop of the loop.
constexpr std::int64_t busyPruningInterval = seconds(1);

// Clients and agents may finish what they are at.
constexpr std::int64_t stopGrace = milliseconds(750);

} // namespace

// Only keeps what it is given. Everything that can fail is left to start(), which can return an
// error.
Daemon::Daemon(HostState& state, const DaemonOptions& options, DaemonNotices notices, Clock& clock, RandomSource& random)
    : state_(state), options_(options), notices_(std::move(notices)), clock_(clock), random_(random)
{
}

// A start that failed early may have left no store, hence the check.
Daemon::~Daemon()
{
    if (store_)
        store_->database->durability().stop(); // its wake reaches for the loop
}

// The order matters. Sessions need the clients, workers and followers made before them, and
// listening comes after all routes are in place, so that no request meets a half-filled
// dispatcher.
Outcome Daemon::start()
{
    loop_ = TRY(EventLoop::open(clock_));
    // Guardians without a daemon end their agents after a while. Checking a large store may take longer than that.
    TRY(korvo_host_guardian_authority_begin());
    TRY(openStore());
    TRY(markRunning());
    TRY(addServices());
    TRY(addPrograms());
    TRY(addSessions());
    TRY(listen());
    TRY(beginDiagnostics());
    guardSleep();
    return tellReady();
}

Outcome Daemon::openStore()
{
    HostStoreSettings settings;
    settings.storeKey = options_.storeKey;
    settings.inspect = state_.storeInspector();
    settings.runHelper = runStoreKeyProgram;
    settings.announce = notices_.storeKeyMade;
    settings.refuse = notices_.unknownFormat;
    settings.wake = [this] {
        // The store is opened before clients_ and running_ exist, so both are checked when the
        // posted work runs. Posting also keeps them from being touched outside the loop.
        loop_->post([this] {
            if (clients_)
                clients_->storeMoved();
            if (running_)
                running_->storeMoved();
        });
    };
    store_ = TRY(openHostStore(state_.folder(), settings, random_));
    return {};
}

// The leases of the last run are checked before this run is marked, so a failed check ends the
// start without the mark.
Outcome Daemon::markRunning()
{
    if (const auto& lastRun = state_.lastRun())
        TRY(checkHandoffLeases(*lastRun, state_.folder().folder(), *store_->connection));
    return state_.markRunning(store_->identity, random_);
}

Outcome Daemon::addServices()
{
    Store& store = *store_->connection;
    const HostId& host = store_->identity.identifier;
    greeting_ = {.host = host.text()};
    origin_ = HostOrigin::find();
    ownerApp_.isEnforced = options_.ownerProof == OwnerProof::required;
    // Set before clients_ and followers_ are made further down. It may not be called until both
    // are there.
    confirmations_.changed = [this] {
        clients_->lookAgain();
        followers_->confirmationsChanged();
    };
    commands_.emplace(store, host);
    access_.emplace(Access::Services{store, host, sessions_, confirmations_, ownerApp_});
    TRY(loadOwnerAppKey(store, ownerApp_));
    ownerAppProof_.emplace(OwnerAppProof::Services{store, host, random_, *access_, ownerApp_});
    dispatcher_.emplace(clock_);
    pages_.emplace(store, clock_, serviceFigures_.bytes, requestFigures_.stages());
    // Followers and clients need each other: clients get a pointer to the followers through
    // services_, and followers reach back through wake, which looks up clients_ only when it is
    // called.
    followers_.emplace(Followers::Services{
        .loop = *loop_,
        .sources = {store, host, confirmations_, *access_},
        .pages = *pages_,
        .listSessions = [this](Call& call) { return dispatcher_->handle(call); },
        .wake = [this](std::uint64_t connection) { clients_->newsCame(connection); }});
    addRoutes();
    addFollowRoutes(*dispatcher_, *followers_, *pages_, store, host);
    // Clients keep a reference to this, so it has to be a member and not a local. The dispatcher
    // in it is a reference as well, which is why routes added later by addSessions() are served
    // too.
    services_.emplace(ClientServices{.loop = *loop_,
                                     .clock = clock_,
                                     .dispatcher = *dispatcher_,
                                     .durability = store_->database->durability(),
                                     .followers = &*followers_,
                                     .deliveries = &serviceFigures_.outputLatency});
    clients_.emplace(*services_, [this](int socket, Requester& requester) {
        identifyLocalPeer(socket, origin_, sessions_, requester);
    });
    pruning_ = loop_->timer([this] { pruneCommands(); });
    pruning_.at(clock_.monotonicNanoseconds() + pruningInterval);
    // Connections and loop passes are given as callbacks, so that each report reads them afresh.
    // The last crash is filled in by beginDiagnostics().
    stats_.emplace(StatsSources{.requests = requestFigures_,
                                .services = serviceFigures_,
                                .store = *store_->connection,
                                .stateDirectory = state_.folder().path(),
                                .started = clock_.monotonicNanoseconds(),
                                .connections = [this] { return clients_->figures(); },
                                .loopPasses = [this] { return loop_->passes(); }});
    return {};
}

// The pins are read first: if they are no good, the start ends before any workers are made or the
// plugin is installed.
Outcome Daemon::addPrograms()
{
    programPins_ = TRY(ExecutablePins::of(options_.providerPins));
    workers_.emplace(*loop_);
    TRY(installAgentPlugin(agentPluginPath({.stateFolder = state_.folder().path(), .executable = {}})));
    providers_.emplace(ProviderRequests::Services{.workers = *workers_,
                                                  .answers = *clients_,
                                                  .store = *store_->connection,
                                                  .random = random_,
                                                  .pins = programPins_,
                                                  .host = store_->identity.identifier});
    return {};
}

// Those of the last daemon are taken back here, before anyone can ask for them.
Outcome Daemon::addSessions()
{
    running_.emplace(RunningSessions::Services{.loop = *loop_,
                                               .clock = clock_,
                                               .random = random_,
                                               .store = *store_,
                                               .processes = sessions_,
                                               .commands = *commands_,
                                               .answers = *clients_,
                                               .workers = *workers_,
                                               .followers = *followers_,
                                               .stages = requestFigures_.stages(),
                                               .figures = serviceFigures_,
                                               .pins = programPins_,
                                               .clientsWait = [this] { return clients_->haveUnserved(); },
                                               .agentsWork =
                                                   [this](bool work) {
                                                       // Stays empty until guardSleep() has run, and for
                                                       // good where the computer's power events can't be
                                                       // had.
                                                       if (sleepGuard_)
                                                           sleepGuard_->agentsAreWorking(work);
                                                   },
                                               .stateFolder = state_.folder().path(),
                                               .offersTools = options_.agentTools});
    running_->addRoutes(*dispatcher_);
    // Fills sessions_, the same object that running_ holds as its processes, and so has to be done
    // before begin().
    TRY(recallAgentGroups(*store_->connection, TRY(korvo_host_computer_start()), sessions_));
    TRY(running_->begin());
    // Requests that were told to wait for projects are served again when this calls back.
    projects_.emplace(*workers_, ProgramPlaces::ofHost().home, [this] { clients_->lookAgain(); });
    Store& store = *store_->connection;
    const HostId& host = store_->identity.identifier;
    addViewRoutes(*dispatcher_, {store, host, state_.folder().path(), *projects_}, {store, host, confirmations_, *access_});
    return {};
}

// A full batch suggests that more is left, so the next turn comes after 1 second; a smaller one
// means 30. A failure is logged and tried again after 1 second too. Without a host time nothing is
// pruned and the next try is 30 seconds away.
void Daemon::pruneCommands()
{
    const auto now = clock_.hostNowSeconds();
    const auto changed = now ? host::pruneCommands(*store_->connection, *now) : Result<std::int64_t>(0);
    if (!changed)
        logHostEvent({.kind = HostEventKind::providerFailure, .failure = errorCategory(changed.error()), .value = 50});
    const bool isBusy = !changed || *changed >= pruningBatch;
    pruning_.at(loop_->now() + (isBusy ? busyPruningInterval : pruningInterval));
}

Outcome Daemon::listen()
{
    const auto accept = [this](Result<ListeningSocket> listener, Requester::Road road) -> Outcome {
        // The socket goes into listeners_ before it is watched, since the descriptor has to stay
        // open for as long as clients_ accepts from it.
        listeners_.push_back(TRY(std::move(listener)));
        return clients_->acceptFrom(listeners_.back().descriptor(), road);
    };
    TRY(accept(ListeningSocket::open(state_.folder(), "host.sock"), Requester::Road::local));
    TRY(accept(ListeningSocket::open(state_.folder(), "agent.sock"), Requester::Road::agent));
    // The third socket is left out only if sessions aren't confined and there is no folder of
    // walled agents either. If that folder exists, the socket is opened even with confinement set
    // to none.
    if (options_.sessionConfinement == SessionConfinement::none && !hasFolderOfWalledAgents(state_.folder()))
        return {};
    return accept(ListeningSocket::openForWalledAgents(state_.folder()), Requester::Road::agent);
}

// Comes after addServices(), which makes stats_. The two signs of an unclean end are joined, so
// the notice is given once even if both are there.
Outcome Daemon::beginDiagnostics()
{
    diagnostics_.emplace(TRY(RunDiagnostics::begin(state_.folder().folder(), clock_, random_)));
    stats_->lastCrash = diagnostics_->lastCrash();
    // A run that was killed before it listened left no diagnostics, only its mark on the directory.
    const auto& lastRun = state_.lastRun();
    if (diagnostics_->lastRunWasUnclean() || (lastRun && lastRun->phase == HostLifecyclePhase::dirty))
        notices_.lastRunUnclean();
    return {};
}

// A computer that can't tell of sleep is served just as well.
void Daemon::guardSleep()
{
    auto power = Power::open(*loop_, {.sleeping = [this] { sleepGuard_->sleeping(); },
                                      .woken = [this] { sleepGuard_->woken(); },
                                      .refused = [this] { sleepGuard_->refused(); }});
    if (!power)
        return;
    power_ = std::move(*power);
    // The guard's controls use power_, and the power events use the guard, so both have to be in
    // place before the loop turns.
    sleepGuard_.emplace(*loop_, SleepGuard::Controls{.hold = [this](bool on) { power_->hold(on); },
                                                     .allowSleep = [this] { power_->allowSleep(); }});
}

// The watch for a stop is set up before readiness is announced, so whoever stops the daemon right
// after that is heard. Agents that outlive the daemon need no time to finish, which makes the
// grace 0 instead of 750 milliseconds.
Outcome Daemon::tellReady()
{
    stop_ = TRY(StopWatch::begin(*loop_, agentsSurviveStop() ? 0 : stopGrace));
    korvo_host_notify_ready();
    notices_.serving(store_->identity.identifier);
    return {};
}

// Clients go first, so that answers which ending sessions still give are dropped. If the loop or
// the sessions end with an error, the diagnostics aren't closed.
Outcome Daemon::run()
{
    TRY(loop_->run());
    clients_->dismissAll();
    TRY(running_->end());
    return diagnostics_->end(random_);
}

} // namespace korvo::host
