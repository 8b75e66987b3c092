#pragma once

#include "host/provider/programs/ModelCatalogue.h"
#include "host/provider/programs/ProgramRun.h"

namespace korvo::host {

// Asks the agent program itself for its models, as they depend on its version, its sign-in and the project's folder.
// Errors are those of the conversation, `ModelCatalogLimit` and `InvalidModelCatalog`; there are no partial lists.
Result<ModelCatalogue> listCodexModels(const std::string& executable, const std::string& folder,
                                       ProviderDeadline deadline);
Result<ModelCatalogue> listClaudeModels(const std::string& executable, const std::string& folder,
                                        ProviderDeadline deadline);

} // namespace korvo::host
