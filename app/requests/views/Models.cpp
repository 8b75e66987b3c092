/*
 * Makes Decisions known to the views as a model, through a static object.
 */
#include "design/shown/Models.h"

#include "app/requests/views/ShownRequests.h"

namespace korvo::views {

const Models models{model<Decisions>("Decisions")};

} // namespace korvo::views
