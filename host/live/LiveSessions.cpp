#include "host/live/LiveSessions.h"

#include "host/live/InputDelivery.h"
#include "host/live/SessionStep.h"
#include "host/live/delivery/AskedControls.h"
#include "host/live/delivery/CommandBatches.h"
#include "host/live/output/AgentOutputReader.h"
#include "host/live/output/OutputPump.h"
#include "host/process/guardian/GuardianHandles.h"
#include "host/request/HostEvent.h"
#include "host/request/figures/ServiceFigures.h"

#include <cassert>
#include <cerrno>
#include <sys/syscall.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::int64_t retryInterval = milliseconds(250);
constexpr std::int64_t longestPass = milliseconds(5);     // spent on the output of agents
constexpr std::int64_t longestSilence = milliseconds(50); // of agents, while clients keep asking

// A session's part in a transaction costs the store nearly the same for one line as for many. So the more agents have just
// begun to speak, the longer the next ones are waited for, while one that speaks alone is heard at once.
constexpr std::int64_t pauseForEachOther = milliseconds(1) / 2;
constexpr std::int64_t longestPause = milliseconds(25);

// Something for the agent waits for its commit to come to disk, or for the agent to take it.
bool hasPendingInput(const LiveSession& session)
{
    return session.isStarting() || !session.own.isDone() || session.delivery || !session.controls.empty();
}

enum class Phase : std::uint8_t { New, Starting, Running, Stopping, Ending };

Phase phaseOf(const LiveSession& session)
{
    if (session.isStarting())
        return Phase::Starting;
    if (session.exit)
        return Phase::Ending;
    return session.runtime.isStopping ? Phase::Stopping : Phase::Running;
}

// What was said to the agent is stored before its answer to that.
bool awaitsSettlement(const LiveSession& session)
{
    return session.delivery && session.delivery->isDone();
}

// What an agent still says is of no use once it has been given up or never ran.
bool hasNothingToSay(const LiveSession& session)
{
    return session.failure || session.slot.launchFailed || session.output->isDone();
}

// An agent that waits for the person isn't: that can take days.
bool isAtWork(const LiveSession& session)
{
    const auto& agent = session.slot.agent;
    return agent && session.guardian > 0 &&
           (agent->tracker.phase == TurnPhase::Working || agent->tracker.phase == TurnPhase::Stopping ||
            agent->tracker.wake);
}

} // namespace

struct LiveSessions::Place {
    std::unique_ptr<LiveSession> session;
    Phase phase = Phase::New;
    FileDescriptor guardian; // readable once that has ended
    std::optional<EventLoop::Watch> guardianWatch;
    std::optional<EventLoop::Watch> agentWatch;
    std::optional<EventLoop::Watch> startWatch;
    EventLoop::Timer timer;

    // After an error nothing is tried for a while, and then everything.
    std::int64_t notBefore = 0;
    bool wasHeldUp = false;
    std::optional<Error> toldError; // the last one in the log
    std::int64_t toldAt = 0;

    bool isDue = false;
    bool isTalking = false;
    bool waitsForStore = false;
    bool isAtWork = false;
};

LiveSessions::LiveSessions(LiveServices& services)
    : services_(services), pump_(std::make_unique<OutputPump>(services)),
      settlements_(std::make_unique<CommandBatches>(services, CommandPhase::Settled)),
      pass_(services.loop.timer([this] { serve(); }))
{
    services.wake = [this](LiveSession& session) { wake(session); };
    services.settlements = settlements_.get();
}

LiveSessions::~LiveSessions() = default;

LiveSession* LiveSessions::find(const core::SessionTarget& target)
{
    const auto found = byRun_.find(target.incarnation);
    return found == byRun_.end() || found->second->session->slot.target != target ? nullptr
                                                                                   : found->second->session.get();
}

std::optional<std::size_t> LiveSessions::freePlace() const
{
    const auto free = std::ranges::find_if(places_, [](const auto& place) { return !place; });
    const auto place = static_cast<std::size_t>(free - places_.begin());
    return place < most && !isClosed_ ? std::optional(place) : std::nullopt;
}

std::vector<LiveSession*> LiveSessions::all()
{
    std::vector<LiveSession*> sessions;
    for (const auto& place : places_)
        if (place)
            sessions.push_back(place->session.get());
    return sessions;
}

LiveSession& LiveSessions::add(std::unique_ptr<LiveSession> session)
{
    const std::size_t number = session->errorPlace;
    places_.resize(std::max(places_.size(), number + 1));
    assert(number < most && !places_[number]);
    places_[number] = std::make_unique<Place>();

    Place& place = *places_[number];
    place.session = std::move(session);
    place.timer = services_.loop.timer([this, &place] {
        makeDue(place);
        hear(place);
    });
    byRun_[place.session->slot.target.incarnation] = &place;
    makeDue(place);
    korvo_host_spawn_reap_cancelled(); // of starts that came to nothing
    return *place.session;
}

void LiveSessions::wake(LiveSession& session)
{
    makeDue(*places_[session.errorPlace]);
}

void LiveSessions::storeMoved()
{
    for (Place* const place : std::exchange(waitForStore_, {})) {
        place->waitsForStore = false;
        makeDue(*place);
    }
}

void LiveSessions::makeDue(Place& place)
{
    if (!std::exchange(place.isDue, true))
        due_.push_back(&place);
    pass_.soon();
}

// An agent in the middle of a long line waits for us to go on.
void LiveSessions::hear(Place& place, bool hasMore)
{
    const LiveSession& session = *place.session;
    if (!session.connection || session.isStarting())
        return;
    if (!std::exchange(place.isTalking, true))
        (hasMore || session.output->hasBegun() ? talking_ : beginning_).push_back(&place);
    pass_.soon();
}

void LiveSessions::serve()
{
    // Nothing that is stored from then on can be counted on, so agents wait for the next daemon, unless they are stopped.
    if (services_.durability.lost()) {
        for (LiveSession* const session : all())
            carryOutLostControls(*session);
        return;
    }
    for (Place* const place : std::exchange(due_, {})) {
        place->isDue = false;
        step(*place);
    }
    joinTalk();
    if (talking_.empty())
        clientsWaitSince_.reset();
    else if (!letClientsGoFirst())
        readOutput();

    if (!talking_.empty())
        pass_.soon();
    else if (!beginning_.empty() && !pass_.isSet())
        pass_.at(nextJoining_);
}

void LiveSessions::joinTalk()
{
    const std::int64_t now = services_.loop.now();
    if (beginning_.empty() || now < nextJoining_)
        return;
    nextJoining_ = now + std::min((std::ssize(beginning_) - 1) * pauseForEachOther, longestPause);
    talking_.insert(talking_.end(), beginning_.begin(), beginning_.end());
    beginning_.clear();
}

void LiveSessions::step(Place& place)
{
    LiveSession& session = *place.session;
    const std::int64_t now = services_.loop.now();
    if (now < place.notBefore)
        return;
    place.startWatch.reset(); // the gate is closed when it has served
    const auto ended = stepLiveSession(services_, session, now);
    if (const Phase phase = phaseOf(session); std::exchange(place.phase, phase) != phase)
        countSessions();
    noteWork(place, isAtWork(session));
    if (!ended)
        return tryAgain(place, ended.error());
    if (*ended)
        return free(place);
    if (session.connection && hasNothingToSay(session))
        closeConnection(place);
    else if (session.exit)
        hear(place); // its last words
    if (const Outcome watched = watch(place); !watched)
        return tryAgain(place, watched.error());

    if (std::exchange(place.wasHeldUp, false))
        hear(place);
    if (hasPendingInput(session) && !std::exchange(place.waitsForStore, true))
        waitForStore_.push_back(&place);
    if (const auto next = nextStep(session, now))
        place.timer.at(*next);
    else
        place.timer.cancel();
}

// An error that stays the same is told once a minute.
void LiveSessions::tryAgain(Place& place, Error error)
{
    const std::int64_t now = services_.loop.now();
    place.notBefore = now + retryInterval;
    place.wasHeldUp = true;
    place.timer.at(place.notBefore);
    if (place.toldError == error && now - place.toldAt < seconds(60))
        return;
    place.toldError = error;
    place.toldAt = now;
    logHostEvent({.kind = HostEventKind::providerFailure,
                  .operation = Method::SessionMessage,
                  .correlation = place.session->slot.correlation,
                  .failure = errorCategory(error)});
}

Outcome LiveSessions::watch(Place& place)
{
    const LiveSession& session = *place.session;
    if (session.isStarting())
        TRY(watchStart(place));
    if (!place.guardianWatch && session.guardian > 0 && !session.mayHaveEnded)
        TRY(watchGuardian(place));
    if (!place.agentWatch && session.connection && !session.isStarting())
        TRY(watchAgent(place));
    return {};
}

Outcome LiveSessions::watchStart(Place& place)
{
    const LiveSession& session = *place.session;
    if (session.spawned) // it only has to be stored
        return {};
    const int gate = korvo_host_spawn_gate(session.guardian);
    const int awaited = gate >= 0 ? gate : session.startStatus.get();
    place.startWatch = TRY(services_.loop.watch(awaited, Readiness::readable, [&](Readiness) { makeDue(place); }));
    return {};
}

Outcome LiveSessions::watchGuardian(Place& place)
{
    const auto end = [&place, this] {
        place.session->mayHaveEnded = true;
        makeDue(place);
    };
    place.guardian = FileDescriptor(static_cast<int>(::syscall(SYS_pidfd_open, place.session->guardian, 0)));
    if (!place.guardian && errno != ESRCH)
        return Error::SystemResources;
    if (!place.guardian) {
        end();
        return {};
    }
    place.guardianWatch = TRY(services_.loop.watch(place.guardian.get(), Readiness::readable, [&place, end](Readiness) {
        place.guardianWatch->end();
        end();
    }));
    return {};
}

// Output stays on the socket until it is stored, and room for input is there most of the time: only news counts.
Outcome LiveSessions::watchAgent(Place& place)
{
    constexpr auto news = Readiness::readable | Readiness::writable | Readiness::edges;
    place.agentWatch = TRY(services_.loop.watch(place.session->connection.get(), news, [&](Readiness ready) {
        if (hasPendingInput(*place.session))
            makeDue(place);
        if (has(ready, Readiness::readable | Readiness::closed))
            hear(place);
    }));
    return {};
}

// The watch goes first: the guardian holds the same socket, so closing ours wouldn't end it.
void LiveSessions::closeConnection(Place& place)
{
    place.agentWatch.reset();
    place.session->connection.reset();
    makeDue(place);
}

void LiveSessions::noteWork(Place& place, bool works)
{
    if (std::exchange(place.isAtWork, works) == works)
        return;
    working_ += works ? 1 : -1;
    if (working_ == (works ? 1 : 0))
        services_.agentsWork(works);
}

void LiveSessions::free(Place& place)
{
    noteWork(place, false);
    byRun_.erase(place.session->slot.target.incarnation);
    for (Places* const list : {&due_, &beginning_, &talking_, &waitForStore_})
        std::erase(*list, &place);
    const std::size_t number = place.session->errorPlace;
    places_[number].reset();
    countSessions();
    korvo_host_spawn_reap_cancelled();
}

void LiveSessions::countSessions()
{
    if (!services_.figures)
        return;
    SessionFigures& figures = services_.figures->sessions;
    figures = {};
    for (const auto& place : places_) {
        if (!place || place->phase == Phase::New)
            continue;
        const LiveSession& session = *place->session;
        const Phase phase = place->phase;
        ++(phase == Phase::Starting   ? figures.starting
           : phase == Phase::Running  ? figures.running
           : phase == Phase::Stopping ? figures.stopping
                                      : figures.ending);
        figures.agents += session.slot.isAgent();
        figures.agentChildren += session.slot.hasParent;
        if (phase == Phase::Ending)
            continue;
        ++figures.runningProcesses;
        figures.processes.push_back(session.guardian);
    }
}

bool LiveSessions::letClientsGoFirst()
{
    const std::int64_t now = services_.loop.now();
    if (!services_.clientsWait())
        clientsWaitSince_.reset();
    else if (!clientsWaitSince_)
        clientsWaitSince_ = now;
    else if (now - *clientsWaitSince_ >= longestSilence)
        clientsWaitSince_.reset();
    return clientsWaitSince_.has_value();
}

void LiveSessions::readOutput()
{
    const std::int64_t until = services_.clock.monotonicNanoseconds() + longestPass;
    Places talking = std::exchange(talking_, {});
    std::size_t read = 0;
    while (read < talking.size()) {
        const auto few = std::span(talking).subspan(read, std::min(talking.size() - read, OutputPump::mostSessions));
        readOutput(few);
        read += few.size();
        if (services_.clock.monotonicNanoseconds() >= until)
            break;
    }
    // Who wasn't heard comes before those who have more to say.
    talking_.insert(talking_.begin(), talking.begin() + static_cast<std::ptrdiff_t>(read), talking.end());
}

void LiveSessions::readOutput(std::span<Place* const> few)
{
    std::vector<SessionOutput> outputs;
    Places places;
    for (Place* const place : few) {
        place->isTalking = false;
        if (!place->session->connection || services_.loop.now() < place->notBefore)
            continue;
        if (awaitsSettlement(*place->session)) {
            place->wasHeldUp = true; // it is stepped again when that has been done
            continue;
        }
        places.push_back(place);
        outputs.push_back({place->session.get()});
    }
    pump_->pumpProviderOutput(outputs);
    for (std::size_t at = 0; at < places.size(); ++at) {
        makeDue(*places[at]);
        if (!outputs[at].outcome)
            tryAgain(*places[at], outputs[at].outcome.error());
        else if (outputs[at].hasMore)
            hear(*places[at], true);
    }
}

} // namespace korvo::host
