#include "design/shown/Models.h"

#include "app/App.h"
#include "app/thread/views/ShownThread.h"

namespace korvo::views {

const Models models{model<App>("App"), model<Sidebar>("Sidebar"), model<SidebarRow>("SidebarRowData")};

} // namespace korvo::views
