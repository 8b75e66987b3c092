#pragma once

#include "host/provider/programs/ModelCatalogue.h"
#include "host/provider/programs/ProgramRun.h"

namespace korvo {
class RandomSource;
}

namespace korvo::host {

// Asks a short-lived OpenCode server, which only the host can talk to, for the models that are enabled in `folder`.
// `random` makes its password. At most 4 seconds.
Result<ModelCatalogue> listOpenCodeModels(const std::string& executable, const std::string& folder,
                                          RandomSource& random);

// The port in a line that says that the server listens. Nothing in other lines; `InvalidModelCatalog` when it listens
// anywhere but on this computer alone.
Result<std::optional<std::uint16_t>> announcedPort(std::string_view line);

// From the answer to GET /config/providers.
Result<ModelCatalogue> readOpenCodeModels(std::string_view configuration);

} // namespace korvo::host
