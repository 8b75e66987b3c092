#include "host/serve/IncompatibleState.h"

#include "base/JsonRecord.h"
#include "database/Durability.h"
#include "host/serve/Clients.h"
#include "host/serve/Dispatcher.h"
#include "host/serve/Listening.h"

namespace korvo::host {
namespace {

// A newer client may say what this host can't read, so no more than the id is looked at. The formats stand beside the
// error, not in its detail: clients of any age read them there.
Result<std::string_view> refuse(std::string_view payload, Arena& arena, const IncompatibleState& state)
{
    std::optional<std::string_view> id;
    if (const auto request = readJsonObject(payload, arena))
        if (const json::Value* member = request->find("id"))
            id = member->string();
    json::Writer writer(arena);
    writer.beginObject().member("id", id).member("ok", false);
    writer.member("error", errorName(Error::IncompatibleHostState)).member("not_dispatched", true);
    json::writeMembers(writer, state);
    return writer.endObject().finish();
}

} // namespace

Outcome answerIncompatibleState(const StateFolder& folder, const IncompatibleState& state, Clock& clock)
{
    const auto loop = TRY(EventLoop::open(clock));
    const Dispatcher nobody(clock);
    Durability nothingToSave(folder.path() + "/host.sqlite"); // never started: no reply waits
    const ClientServices services{
        *loop, clock, nobody, nothingToSave,
        [&](std::string_view payload, Arena& arena) { return refuse(payload, arena, state); }};
    Clients clients(services, nullptr);
    const auto socket = TRY(ListeningSocket::open(folder, "host.sock"));
    TRY(clients.acceptFrom(socket.descriptor(), Requester::Road::local));
    const auto stop = TRY(StopWatch::begin(*loop, 0));
    korvo_host_notify_ready();
    return loop->run();
}

} // namespace korvo::host
