#include "host/serve/Daemon.h"

#include "host/platform/Signals.h"
#include "host/process/StoreKeyRun.h"

#include <unistd.h>

namespace korvo::host {
namespace {

// Clients and agents may finish what they are at.
constexpr std::int64_t stopGrace = milliseconds(750);

std::string computerName()
{
    std::array<char, 256> name{};
    return ::gethostname(name.data(), name.size() - 1) == 0 ? name.data() : "";
}

} // namespace

Daemon::Daemon(HostState& state, const DaemonOptions& options, DaemonNotices notices, Clock& clock, RandomSource& random)
    : state_(state), options_(options), notices_(std::move(notices)), clock_(clock), random_(random)
{
}

Daemon::~Daemon()
{
    if (store_)
        store_->database->durability().stop(); // its wake reaches for the loop
}

Outcome Daemon::start()
{
    loop_ = TRY(EventLoop::open(clock_));
    TRY(openStore());
    TRY(markRunning());
    TRY(addServices());
    TRY(listen());
    TRY(beginDiagnostics());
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
        loop_->post([this] {
            if (clients_)
                clients_->storeMoved();
        });
    };
    store_ = TRY(openHostStore(state_.folder(), settings, random_));
    return {};
}

Outcome Daemon::markRunning()
{
    return state_.markRunning(store_->identity, random_);
}

Outcome Daemon::addServices()
{
    greeting_ = {.host = store_->identity.identifier.text(), .name = computerName()};
    dispatcher_.emplace(clock_);
    addRoutes();
    services_.emplace(*loop_, clock_, *dispatcher_, store_->database->durability());
    clients_.emplace(*services_, nullptr);
    stats_.emplace(StatsSources{.requests = requestFigures_,
                                .services = serviceFigures_,
                                .store = *store_->connection,
                                .stateDirectory = state_.folder().path(),
                                .started = clock_.monotonicNanoseconds(),
                                .connections = [this] { return clients_->figures(); },
                                .loopPasses = [this] { return loop_->passes(); }});
    return {};
}

Outcome Daemon::listen()
{
    const auto open = [this](std::string name, Requester::Road road) -> Outcome {
        listeners_.push_back(TRY(ListeningSocket::open(state_.folder(), std::move(name))));
        return clients_->acceptFrom(listeners_.back().descriptor(), road);
    };
    TRY(open("host.sock", Requester::Road::local));
    return open("agent.sock", Requester::Road::agent);
}

Outcome Daemon::beginDiagnostics()
{
    diagnostics_.emplace(TRY(RunDiagnostics::begin(state_.folder().folder(), clock_, random_)));
    stats_->lastCrash = diagnostics_->lastCrash();
    if (diagnostics_->lastRunWasUnclean())
        notices_.lastRunUnclean();
    return {};
}

Outcome Daemon::tellReady()
{
    stop_ = TRY(StopWatch::begin(*loop_, stopGrace));
    if (options_.exitWithParent)
        TRY(korvo_host_exit_with_parent(*options_.exitWithParent));
    korvo_host_notify_ready();
    notices_.serving(store_->identity.identifier);
    return {};
}

Outcome Daemon::run()
{
    TRY(loop_->run());
    return diagnostics_->end(random_);
}

} // namespace korvo::host
