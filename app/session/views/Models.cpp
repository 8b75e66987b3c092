#include "design/shown/Models.h"

#include "app/session/SessionScreen.h"
#include "app/thread/views/ShownThread.h"

namespace korvo::views {

const Models models{model<SessionScreen>("SessionScreen")};

} // namespace korvo::views
