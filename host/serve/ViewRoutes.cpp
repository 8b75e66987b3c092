/*
 * Registers the handlers through which clients view sessions and whatever needs attention, each a
 * thin call into the view code.
 */
#include "host/serve/ViewRoutes.h"

#include "host/serve/Dispatcher.h"
#include "host/view/AttentionList.h"
#include "host/view/SessionActivityReply.h"
#include "host/view/SessionList.h"
#include "host/view/SessionRow.h"
#include "host/view/SessionStatusReply.h"

namespace korvo::host {

void addViewRoutes(Dispatcher& on, const SessionSources& sessions, const AttentionSources& attention)
{
    // The handlers keep copies of the sources, since they run long after the references passed in
    // here may have ended.
    on.serve(Method::SessionList, [sessions](Call& call) { return listSessions(call, sessions); });
    on.serve(Method::SessionStatus, [sessions](Call& call) { return replySessionStatus(call, sessions); });
    on.serve(Method::SessionActivity,
             [sessions](Call& call) { return replySessionActivity(call, sessions.store, sessions.host); });
    on.serve(Method::AttentionList, [attention](Call& call) { return listAttention(call, attention); });
}

} // namespace korvo::host
