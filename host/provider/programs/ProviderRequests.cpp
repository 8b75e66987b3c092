/*
 * Answers what clients ask about agent programs by giving the slow part to workers. Each handler
 * copies what it needs from the call, builds a text that names the question, and hands both to
 * `answerLater`, which starts the work or joins work that is under way for the same text. When the
 * work ends, `answerAll` takes the addresses waiting under that text and sends each its own reply.
 * `waiting_` is thus both the list of askers and the count of running work.
 */
#include "host/provider/programs/ProviderRequests.h"

#include "base/JsonRecord.h"
#include "core/protocol/HostRequest.h"
#include "host/process/Workers.h"
#include "host/provider/programs/ProviderCheck.h"
#include "host/provider/programs/SessionStartRecords.h"
#include "host/request/Answers.h"
#include "host/request/Reply.h"
#include "host/request/Requester.h"

namespace korvo::host {
namespace {

// Programs that hang must leave room for other work.
constexpr std::size_t mostQuestions = Workers::mostJobs / 2;

// `write` adds the members and needn't check anything: a fault, such as text beyond
// `largestReply`, shows at `finish`.
template <class Write>
Result<std::string> objectText(Write write)
{
    std::string text;
    json::Writer writer(text, {.limit = largestReply});
    writer.beginObject();
    write(writer);
    TRY(writer.endObject().finish());
    return text;
}

// The settings that are stored for new sessions, as their text.
Result<std::string> startDefaults(Store& store, std::string_view id)
{
    // Ends with this function, so the settings leave it only as text.
    Arena arena;
    const auto kind = valueNamed<ProviderKind>(id);
    const auto settings = kind ? TRY(readStartDefaults(store, *kind, arena)) : std::nullopt;
    // An id that is no `ProviderKind` and a kind without stored settings both give "null", which
    // can stand in the reply as it is.
    return settings ? json::toText(*settings) : std::string("null");
}

// The members that were found follow those that every reply has.
Result<std::string> replyTo(std::string_view request, const HostId& host, std::string_view found)
{
    std::string reply = TRY(objectText([&](json::Writer& writer) {
        writer.member("id", request).member("ok", true).member("host", host.text());
    }));
    // Joins two objects: {"id":"a"} and {"home":"/h"} become {"id":"a","home":"/h"}, as the
    // closing brace turns into a comma and the opening one of `found` is dropped. So `found` must
    // have at least one member.
    reply.back() = ',';
    return reply.append(found.substr(1));
}

} // namespace

Result<Answer> ProviderRequests::answerLater(Call& call, std::string question, bool runsPrograms, Work work)
{
    // Owns a copy of the request's id, as the call is over when the answer comes.
    ReplyAddress address{.connection = call.requester.connection,
                         .correlation = call.correlation,
                         .request = std::string(call.request.id)};
    // Comes before the limit, so that joining a question is possible even when there is no room
    // for another.
    if (const auto asked = waiting_.find(question); asked != waiting_.end()) {
        asked->second.push_back(std::move(address));
        return Answer::later();
    }
    // Counts different questions, not those who ask them.
    if (waiting_.size() >= mostQuestions)
        return Error::AssetBusy;
    const WorkerLane lane = runsPrograms ? WorkerLane::Providers : WorkerLane::Projects;
    // Submitted before the address is noted, so that a refusal leaves no entry that nobody would
    // ever answer. The callback has its own copy of `question`, which is moved from below.
    TRY(services_.workers.submit(lane, std::move(work),
                                 [this, question](Result<std::string> found) { answerAll(question, found); }));
    waiting_[std::move(question)].push_back(std::move(address));
    return Answer::later();
}

void ProviderRequests::answerAll(const std::string& question, const Result<std::string>& found)
{
    // Taken out before anyone is told, so whoever asks from now on starts new work. The entry must
    // exist, as `mapped` needs one.
    const auto asked = waiting_.extract(question);
    // All get the same finding, but each reply carries the id of its own request. An error goes to
    // all of them.
    for (const ReplyAddress& address : asked.mapped())
        services_.answers.tell(address, found ? replyTo(address.request, services_.host, *found) : found);
}

Result<Answer> ProviderRequests::catalogue(Call& call)
{
    // Services are copied into the work, which outlasts this call; the copy still refers to the
    // same store, pins and workers.
    return answerLater(call, "catalogue", false, [services = services_]() -> Result<std::string> {
        const std::string home = TRY(services.places.checkedHome());
        const auto installations = TRY(findInstallations(services.pins, services.places));
        return objectText([&](json::Writer& writer) { writer.member("home", home).member("providers", installations); });
    });
}

Result<Answer> ProviderRequests::installation(Call& call)
{
    // Apps send the installation's id as either.
    const std::string asked(call.request.name.value_or(call.request.provider.id));
    // Read now and made part of the question: if the settings change while a check is running, the
    // next asker has another question and doesn't get the old ones.
    const std::string defaults = TRY(startDefaults(services_.store, asked));
    return answerLater(call, fmt::format("installation\n{}\n{}", asked, defaults), true,
                       [services = services_, asked, defaults]() -> Result<std::string> {
                           // Belongs to the work, as the texts in `found` may lie in it until they
                           // are written below.
                           Arena arena;
                           const Installation found = TRY(checkProviderReadiness(
                               asked, {services.pins, services.places}, services.random, arena));
                           return objectText([&](json::Writer& writer) {
                               // Already JSON, so it is put in unchanged; as a string value it
                               // would be quoted.
                               writer.member("installation", found).key("start_defaults").raw(defaults);
                           });
                       });
}

Result<Answer> ProviderRequests::models(Call& call)
{
    // Accounts are refused before the other members are looked at and before any work is given
    // out.
    if (call.request.accountId)
        return Error::UnknownAccount;
    if (call.request.accountPool)
        return Error::UnknownAccountPool;
    if (!call.request.name || !call.request.path)
        return Error::InvalidRequest;
    // Copies for the work. Whether the program is known and ready is found out there, so those
    // errors come later, as answers.
    const std::string name(*call.request.name);
    const std::string path(*call.request.path);
    return answerLater(call, fmt::format("models\n{}\n{}", name, path), true,
                       [services = services_, name, path]() -> Result<std::string> {
                           const ModelCatalogue models =
                               TRY(listProviderModels(name, path, {services.pins, services.places}, services.random));
                           return objectText([&](json::Writer& writer) {
                               writer.member("name", name).member("path", path).member("models", models);
                           });
                       });
}

} // namespace korvo::host
