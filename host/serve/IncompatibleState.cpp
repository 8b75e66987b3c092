#include "host/serve/IncompatibleState.h"

#include "host/request/HostRequest.h"
#include "host/request/Reply.h"
#include "host/serve/Clients.h"
#include "host/serve/Dispatcher.h"
#include "host/serve/Listening.h"
#include "host/store/Durability.h"

namespace korvo::host {
namespace {

// The formats stand beside the error, not in its detail: clients of any age read them there.
Result<Answer> refuse(Call& call, const IncompatibleState& state)
{
    json::Writer writer(call.arena);
    writer.beginObject().member("id", call.request.id).member("ok", false);
    writer.member("error", errorName(Error::IncompatibleHostState)).member("not_dispatched", true);
    json::writeMembers(writer, state);
    return Answer(TRY(writer.endObject().finish()));
}

} // namespace

Outcome answerIncompatibleState(const StateFolder& folder, const IncompatibleState& state, Clock& clock)
{
    const auto loop = TRY(EventLoop::open(clock));
    Dispatcher dispatcher(clock);
    for (std::size_t method = 0; method < methodCount; ++method)
        dispatcher.serve(static_cast<Method>(method), [&](Call& call) { return refuse(call, state); });

    Durability nothingToSave(folder.path() + "/host.sqlite"); // never started: no reply waits
    const ClientServices services{*loop, clock, dispatcher, nothingToSave};
    Clients clients(services, nullptr);
    const auto socket = TRY(ListeningSocket::open(folder, "host.sock"));
    TRY(clients.acceptFrom(socket.descriptor(), Requester::Road::local));
    const auto stop = TRY(StopWatch::begin(*loop, 0));
    korvo_host_notify_ready();
    return loop->run();
}

} // namespace korvo::host
