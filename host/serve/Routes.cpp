#include "host/request/ApiDescription.h"
#include "host/request/HostRequest.h"
#include "host/serve/Daemon.h"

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
    on.guard(checkAgentSocket);
    on.serve(Method::Hello, [this](Call& call) { return replyHello(call, greeting_); });
    on.serve(Method::ApiList, listApi);
    on.serve(Method::ApiDescribe, describeApi);
}

} // namespace korvo::host
