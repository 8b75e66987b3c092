/*
 * Lists NewSession, AgentChoice and FolderChoice as models for the views.
 */
#include "design/shown/Models.h"

#include "app/start/NewSession.h"

namespace korvo::views {

const Models models{model<NewSession>("NewSession"), model<AgentChoice>("AgentChoice"), model<FolderChoice>("FolderChoice")};

} // namespace korvo::views
