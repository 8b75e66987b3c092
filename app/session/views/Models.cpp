/*
 * Makes SessionScreen known to the views as a model, through a static object.
 */
#include "design/shown/Models.h"

#include "app/session/views/ShownSession.h"

namespace korvo::views {

const Models models{model<SessionScreen>("SessionScreen")};

} // namespace korvo::views
