#pragma once

#include "base/Result.h"

#include <string>

// Whether agents are walled in, as `--session-confinement` says. A guardian takes it from its own command line.
namespace korvo::host {

// Set once, before anything is started. `InvalidArgument` unless `stateDirectory` is an absolute path of less than 1,024
// bytes and the level is 1 ("state") or 2 ("project").
Outcome korvo_host_session_confinement_level(const std::string& stateDirectory, int level);

struct Confinement {
    int level = 0; // 0: not walled in
    std::string stateDirectory;
};
const Confinement& sessionConfinement();
inline bool isSessionConfined() { return sessionConfinement().level != 0; }

} // namespace korvo::host
