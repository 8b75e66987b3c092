#include "host/serve/RunningSessions.h"

#include "host/platform/Resources.h"
#include "host/serve/Dispatcher.h"
#include "host/store/HostStore.h"
#include "host/view/follow/Followers.h"

namespace korvo::host {
namespace {

constexpr std::array starts = {Method::SessionStart, Method::SessionResume};

} // namespace

RunningSessions::RunningSessions(const Services& services)
    : reservations_(*services.store.connection),
      ingestion_({.store = *services.store.connection,
                  .keys = services.store.keys,
                  .random = services.random,
                  .host = services.store.identity.identifier,
                  .stateFolder = services.stateFolder}),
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

LiveServices RunningSessions::joined(const Services& services)
{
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
            .attentionChanged = [&followers] { followers.attentionChanged(); },
            .commandSettled =
                [this](std::string_view command) {
                    starts_.settled(command);
                    commands_.settled(command);
                },
            .prompts = &prompts_};
}

bool RunningSessions::serves(Method method)
{
    return std::ranges::find(starts, method) != starts.end() ||
           std::ranges::find(SessionCommands::methods, method) != SessionCommands::methods.end();
}

void RunningSessions::addRoutes(Dispatcher& on)
{
    for (const Method start : starts)
        on.serve(start, [this](Call& call) { return starts_.start(call); });
    for (const Method method : SessionCommands::methods)
        on.serve(method, [this](Call& call) { return commands_.serve(call); });
}

} // namespace korvo::host
