/*
 * Names Thread and ThreadRow for views, as "Thread" and "ThreadRowData".
 */
#include "design/shown/Models.h"

#include "app/thread/views/ShownThread.h"

namespace korvo::views {

const Models models{model<Thread>("Thread"), model<ThreadRow>("ThreadRowData")};

} // namespace korvo::views
