/*
 * Joins the parts that run sessions and routes the session methods to them. Starting and resuming
 * go to `starts_`, the methods of `SessionCommands` to `commands_`, and both work on the same
 * `sessions_`. What happens in live sessions comes back through the callbacks from `joined`, which
 * tell followers of changes and the two command parts of settled commands. Queries get no handler
 * here, only a guard that holds them off while the store is uncertain.
 */
#include "host/serve/RunningSessions.h"

#include "core/protocol/HostRequest.h"
#include "host/platform/Resources.h"
#include "host/serve/Dispatcher.h"
#include "host/store/HostStore.h"
#include "host/view/follow/Followers.h"

namespace korvo::host {
namespace {

constexpr std::array starts = {Method::SessionStart, Method::SessionResume};
constexpr std::array queries = {Method::SessionList, Method::SessionStatus,    Method::SessionEvents,
                                Method::SessionSync, Method::SessionSubscribe, Method::SessionActivity};

} // namespace

// The parts build on each other: `joined` uses `ingestion_`, `reservations_` and `prompts_`,
// `sessions_` needs `live_`, and the rest need `sessions_`. C++ initialises members in the order
// of their declaration, not of this list, so the class has to declare them accordingly.
RunningSessions::RunningSessions(const Services& services)
    : reservations_(*services.store.connection),
      ingestion_({.store = *services.store.connection,
                  .keys = services.store.keys,
                  .random = services.random,
                  .host = services.store.identity.identifier,
                  .stateFolder = services.stateFolder,
                  .searchable = services.store.searchable}),
      prompts_(services.loop, services.clock), live_(joined(services)), sessions_(live_), recovery_(sessions_),
      starts_({.sessions = sessions_,
               .commands = services.commands,
               .answers = services.answers,
               .workers = services.workers,
               .pins = services.pins,
               .places = {.stateFolder = services.stateFolder,
                          .executable = korvo_host_self_executable(),
                          .offersMcp = services.offersTools}}),
      commands_({.sessions = sessions_,
                 .commands = services.commands,
                 .answers = services.answers,
                 .stateFolder = services.stateFolder})
{
}

// Some of the callbacks hold `this`, so the object must stay where it was made. They also reach
// `starts_` and `commands_`, which don't exist yet when this runs, so nothing may call them before
// the constructor is done.
LiveServices RunningSessions::joined(const Services& services)
{
    // The callbacks capture what this refers to, not the local name, so they work after the
    // return.
    Followers& followers = services.followers;
    return {.loop = services.loop,
            .clock = services.clock,
            .random = services.random,
            .store = *services.store.connection,
            .durability = services.store.database->durability(),
            .host = services.store.identity.identifier,
            .ingestion = ingestion_,
            .reservations = reservations_,
            .processes = services.processes,
            .guardianSecret = &services.store.identity.remoteSecret,
            .workers = &services.workers,
            .sessionChanged = [&followers](const core::SessionTarget& session) { followers.sessionChanged(session); },
            .attentionChanged =
                [&followers](const core::SessionTarget& session) { followers.attentionChanged(session); },
            .commandSettled =
                [this](std::string_view command) {
                    // Both are told, as the id alone doesn't say which of them took the command.
                    starts_.settled(command);
                    commands_.settled(command);
                },
            .agentsWork = services.agentsWork,
            .prompts = &prompts_,
            .stages = &services.stages,
            .figures = &services.figures,
            .clientsWait = [this, wait = services.clientsWait] { return commands_.hasWaiting() || wait(); }};
}

bool RunningSessions::serves(Method method)
{
    // Leaves out the queries. `Daemon::checkConflict` skips whatever is named here, so a method
    // belongs here only if its handler deals with repeated ids itself.
    return std::ranges::find(starts, method) != starts.end() ||
           std::ranges::find(SessionCommands::methods, method) != SessionCommands::methods.end();
}

// Until it's known whether the latest change was saved, what the store shows of sessions may never have happened.
Outcome RunningSessions::checkStore(Method method) const
{
    // While a change is held, `SessionList` gets `StorageBusy`, but `SessionStart` passes.
    const bool asksForSessions = std::ranges::find(queries, method) != queries.end();
    return asksForSessions && reservations_.isHolding() ? Error::StorageBusy : Outcome();
}

void RunningSessions::addRoutes(Dispatcher& on)
{
    on.guard([this](const Call& call) { return checkStore(call.request.op); });
    // Goes through the same lists as `serves`, so a method added to one of them is routed and
    // exempt from the daemon's conflict check at once.
    for (const Method start : starts)
        on.serve(start, [this](Call& call) { return starts_.start(call); });
    for (const Method method : SessionCommands::methods)
        on.serve(method, [this](Call& call) { return commands_.serve(call); });
}

} // namespace korvo::host
