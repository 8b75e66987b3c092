/*
 * Lists App, Sidebar and SidebarRow as models for the views, the last as SidebarRowData.
 */
#include "design/shown/Models.h"

#include "app/App.h"
#include "app/session/views/ShownSession.h"

namespace korvo::views {

const Models models{model<App>("App"), model<Sidebar>("Sidebar"), model<SidebarRow>("SidebarRowData")};

} // namespace korvo::views
