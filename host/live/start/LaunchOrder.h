#pragma once

#include "core/SessionTarget.h"
#include "core/protocol/SessionMembers.h"
#include "host/provider/programs/ModelSettings.h"
#include "host/provider/programs/Qualification.h"
#include "host/request/Call.h"
#include "host/request/CommandJournal.h"

#include <string>
#include <vector>

namespace korvo::host {

// All that starting a session takes of the request that asks for it, and of what an ended session was. The request may
// be gone long before the agent runs.
struct LaunchOrder {
    std::string command;
    Method op = Method::SessionStart;
    CommandDigest digest{};
    Correlation correlation;

    core::SessionTarget target;                       // the new run
    std::optional<core::IncarnationId> endedRun = {}; // of a resume
    ProviderKind provider{};
    bool isPractice = false; // with the host's own agent, in a folder made for it

    std::string project;
    std::optional<std::string> program; // none: the host's own choice
    bool isLastProgram = false;         // of an ended run: where it's gone, the host's choice stands in for it
    std::vector<std::string> arguments;
    std::optional<KeptSettings> settings; // as the session's own, when it has any
    std::optional<std::string> permission; // the mode to run in; none leaves it to the program
    bool storesDefaults = false;          // the settings, or that there are none, become those of new sessions

    std::string conversation; // the agent's own id of the one to go on with
    std::string prompt;       // the first input; may be empty
};

// What of the request can be judged by itself and by the store. `call.detail` may say more about a refusal. Every error
// that the start of a session can end with before anything is looked at outside the store comes from here.
Result<LaunchOrder> readLaunchOrder(Call& call, const NewCommand& command, Store& store, const HostId& host,
                                    RandomSource& random);

} // namespace korvo::host
