#include "host/request/ApiDescription.h"
#include "host/request/HostEvent.h"
#include "host/request/HostRequest.h"
#include "host/serve/Daemon.h"
#include "host/view/Stats.h"

// Which code serves which method. A method that isn't named here is refused as unknown.
namespace korvo::host {
namespace {

// Until an agent has shown its token, its socket serves for nothing else.
Outcome checkAgentSocket(Call& call)
{
    if (call.requester.road != Requester::Road::agent || call.requester.agent)
        return {};
    call.dispatched = false;
    if (!call.request.agentToken)
        return Error::AgentSocket;
    return Error::AgentRefused;
}

} // namespace

void Daemon::addRoutes()
{
    Dispatcher& on = *dispatcher_;
    on.observe({.begins = [this](const Call& call) { requestFigures_.begin(call); },
                .came = [this](const ServedRequest& request) {
                    requestFigures_.add(request);
                    logRequest(request);
                }});
    on.guard(checkAgentSocket);
    on.serve(Method::Hello, [this](Call& call) { return replyHello(call, greeting_); });
    on.serve(Method::Stats, [this](Call& call) { return replyStats(call, *stats_); });
    on.serve(Method::ApiList, listApi);
    on.serve(Method::ApiDescribe, describeApi);
}

} // namespace korvo::host
