#include "host/provider/programs/ProviderRequests.h"

#include "base/JsonRecord.h"
#include "host/process/Workers.h"
#include "host/provider/programs/ProviderCheck.h"
#include "host/provider/programs/SessionStartRecords.h"
#include "host/request/Answers.h"
#include "host/request/HostRequest.h"
#include "host/request/Reply.h"
#include "host/request/Requester.h"

namespace korvo::host {
namespace {

// What every reply begins with. The writer adds what was asked for.
template <class Write>
Result<std::string> replyText(std::string_view id, const HostId& host, Write write)
{
    std::string text;
    json::Writer writer(text, {.limit = largestReply});
    writer.beginObject().member("id", id).member("ok", true).member("host", host.text());
    write(writer);
    TRY(writer.endObject().finish());
    return text;
}

// The settings that are stored for new sessions, as their text.
Result<std::string> startDefaults(Store& store, std::string_view id)
{
    Arena arena;
    const auto kind = valueNamed<ProviderKind>(id);
    const auto settings = kind ? TRY(readStartDefaults(store, *kind, arena)) : std::nullopt;
    return settings ? json::toText(*settings) : std::string("null");
}

} // namespace

Result<Answer> ProviderRequests::answerLater(Call& call, bool runsPrograms, Work work)
{
    ReplyAddress address{.connection = call.requester.connection,
                         .correlation = call.correlation,
                         .request = std::string(call.request.id)};
    auto done = [&answers = services_.answers, address = std::move(address)](Result<std::string> reply) {
        if (reply)
            answers.answer(address, *reply);
        else
            answers.refuse(address, reply.error(), true);
    };
    const WorkerLane lane = runsPrograms ? WorkerLane::Providers : WorkerLane::Projects;
    TRY(services_.workers.submit(lane, std::move(work), std::move(done)));
    return Answer::later();
}

Result<Answer> ProviderRequests::catalogue(Call& call)
{
    return answerLater(call, false, [services = services_, id = std::string(call.request.id)]() -> Result<std::string> {
        const std::string home = TRY(services.places.checkedHome());
        const auto installations = TRY(findInstallations(services.pins, services.places));
        return replyText(id, services.host, [&](json::Writer& writer) {
            writer.member("home", home).member("providers", installations);
        });
    });
}

Result<Answer> ProviderRequests::installation(Call& call)
{
    // Apps send the installation's id as either.
    const std::string asked(call.request.name.value_or(call.request.provider.id));
    const std::string defaults = TRY(startDefaults(services_.store, asked));
    return answerLater(call, true, [services = services_, id = std::string(call.request.id), asked,
                                    defaults]() -> Result<std::string> {
        Arena arena;
        const Installation found =
            TRY(checkProviderReadiness(asked, {services.pins, services.places}, services.random, arena));
        return replyText(id, services.host, [&](json::Writer& writer) {
            writer.member("installation", found).key("start_defaults").raw(defaults);
        });
    });
}

Result<Answer> ProviderRequests::models(Call& call)
{
    if (call.request.accountId)
        return Error::UnknownAccount;
    if (call.request.accountPool)
        return Error::UnknownAccountPool;
    if (!call.request.name || !call.request.path)
        return Error::InvalidRequest;
    return answerLater(call, true, [services = services_, id = std::string(call.request.id),
                                    name = std::string(*call.request.name),
                                    path = std::string(*call.request.path)]() -> Result<std::string> {
        const ModelCatalogue models =
            TRY(listProviderModels(name, path, {services.pins, services.places}, services.random));
        return replyText(id, services.host, [&](json::Writer& writer) {
            writer.member("name", name).member("path", path).member("models", models);
        });
    });
}

} // namespace korvo::host
