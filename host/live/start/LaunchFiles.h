#pragma once

#include "host/live/start/LaunchOrder.h"
#include "host/provider/programs/ProgramFile.h"
#include "host/provider/programs/ProgramSearch.h"

namespace korvo::host {

// What a session is started from, looked at and opened, so that it is still the same when the agent begins to run.
struct LaunchFiles {
    std::string project;
    FileDescriptor projectFolder;
    ProgramFile program; // under the path that it was asked for by, if that may tell it what to be
    bool runsByDescriptor = true; // a script has to be found by its path

    std::string home; // of its own, for an agent that is walled in; empty: the person's

    // Made for this session, and still empty: gone again when nothing comes of the start.
    std::vector<std::string> newFolders;
};

// For a worker: it touches files of projects and walks over PATH. A refusal says more in `detail`.
//
// `RelativePath`, `InvalidPath`, `ProjectNotFound`, `ProjectNotDirectory`, `ProjectUnreadable`, `ProjectHoldsHostState`,
// `ExecutableNotFound`, `ExecutableNotExecutable`, `ProviderNotReady` and the like, `PracticeStorage`, `PracticeLimit`,
// `UnsafeStateDirectory` for the home.
Result<LaunchFiles> openLaunchFiles(const LaunchOrder& order, const std::string& stateFolder,
                                    const ExecutablePins& pins, const ProgramPlaces& places, ErrorDetail& detail);

} // namespace korvo::host
