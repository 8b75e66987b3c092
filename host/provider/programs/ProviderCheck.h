#pragma once

#include "host/provider/programs/ModelCatalogue.h"
#include "host/provider/programs/ProgramSearch.h"

namespace korvo {
class RandomSource;
}

// Whether an agent program can be used on this computer, and what is missing. For workers: programs are run, each for
// at most 4 seconds.
namespace korvo::host {

enum class Problems : bool {
    failed,   // an installation that can't be used is an error
    reported, // … is told in the answer
};

struct ProviderSearch {
    const ExecutablePins& pins;
    ProgramPlaces places;
};

// Asks the program for its version or, if it speaks ACP, for what it can do. `executable` takes the place of the one
// that would be found. `UnknownProvider`, `HostHomeUnavailable`, and what the conversation fails with. Texts about an
// ACP agent lie in the arena.
Result<Installation> checkProvider(std::string_view id, const ProviderSearch& search, Problems problems, Arena& arena,
                                   const std::optional<std::string>& executable = {});

// Besides that, whether the person has signed in or, for OpenCode, enabled a model.
Result<Installation> checkProviderReadiness(std::string_view id, const ProviderSearch& search, RandomSource& random,
                                            Arena& arena);

// `ModelCatalogUnsupported` for programs that can't be asked before a session, `ProviderNotReady`.
Result<ModelCatalogue> listProviderModels(std::string_view id, const std::string& folder, const ProviderSearch& search,
                                          RandomSource& random);

// For a program that is to be run with an account's credentials: fine only when its version is, and when the file is
// the same before and after it was asked. `ProviderVersionUnsupported`, `ProviderExecutableChanged`.
Result<std::string> verifyQualifiedExecutable(std::string_view id, const std::string& path,
                                              const ProviderSearch& search);

} // namespace korvo::host
