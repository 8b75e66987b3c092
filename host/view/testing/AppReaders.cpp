#include "host/view/testing/AppReaders.h"

#include "host/view/testing/AppRecords.h"
#include "host/view/testing/Reading.h"

#include <fmt/format.h>
#include <set>

namespace korvo::host::testing {
namespace {

using namespace app;

constexpr std::size_t mostOnPage = 128;

void checkSession(Reading& reading, const Session& session, const HostId& host)
{
    const auto target = session.target.target();
    reading.expect(target && target->host == host, "a session of another host");
    reading.expect(!session.activity || session.stateSequence, "a state without its number");
}

void checkSessions(Reading& reading, const std::vector<Session>& sessions, const HostId& host)
{
    reading.expect(sessions.size() <= mostOnPage, "more than 128 sessions");
    std::set<std::string> seen;
    for (const Session& session : sessions) {
        checkSession(reading, session, host);
        reading.expect(seen.insert(fmt::format("{}{}", session.target.session, session.target.incarnation)).second,
                       "a session twice");
    }
}

void checkSessions(Reading& reading, const Reply& reply, const AskedPage& asked)
{
    reading.expect(reply.succeeded && reply.sessions, "no sessions");
    if (reading.isGood())
        checkSessions(reading, *reply.sessions, asked.host);
}

void checkOverview(Reading& reading, const Reply& reply, const AskedPage& asked)
{
    reading.expect(reply.host == asked.host.text(), "another host");
    reading.expect(reply.after == asked.after, "another cursor");
    reading.expect(reply.revision && reply.revision != 0u && (asked.revision == 0 || reply.revision == asked.revision),
                   "another revision");
}

void checkConfirmations(Reading& reading, const Maybe<std::vector<Confirmation>>& list, const HostId& host)
{
    std::set<std::string_view> seen;
    for (const Confirmation& each : list.value_or(std::vector<Confirmation>())) {
        const bool isNamed = each.id.size() == 32 && each.id.find_first_not_of("0123456789abcdef") == each.id.npos;
        reading.expect(isNamed && seen.insert(each.id).second && !each.phrase.empty(), "a malformed confirmation");
        reading.expect(!each.device || each.device->size() == 64, "a confirmation of a malformed device");
        reading.expect(!each.target || each.target->host == host.text(), "a confirmation of another host");
    }
    reading.expect(seen.size() <= 16, "more than 16 confirmations");
}

void checkAttentions(Reading& reading, const std::vector<Attention>& items, const AskedPage& asked)
{
    std::uint64_t last = asked.after;
    for (const Attention& item : items) {
        const auto target = item.target.target();
        reading.expect(target && target->host == asked.host, "an item of another host");
        reading.expect(item.id > last && item.sequence != 0, "an item out of order, or without its number");
        last = item.id;
    }
}

void checkCommands(Reading& reading, std::string_view reply)
{
    const auto tree = readJsonObject(reply, reading.arena());
    reading.expect(tree.has_value(), "too long, too deep, or a name twice");
    const auto holder = reading.read<CommandHolder>();
    if (!holder || !holder->commands)
        return;
    const CommandList& list = *holder->commands;
    reading.expect(list.source == "acp" || list.source == "claude", "commands from nowhere");
    reading.expect(list.commands.size() <= 128, "too many commands");
    for (const Command& command : list.commands) {
        const bool isNamed = !command.name.empty() && command.name.size() <= 64 &&
                             command.name.find_first_of(" /\t\n") == command.name.npos;
        const bool isShort = command.description.value_or("").size() <= 512 && command.hint.value_or("").size() <= 256;
        reading.expect(isNamed && isShort, "a malformed command");
    }
}

} // namespace

std::string faultOfReply(std::string_view text)
{
    Reading reading(text);
    reading.read<Reply>();
    return reading.fault();
}

std::string faultOfStatus(std::string_view text, const core::SessionTarget& asked)
{
    Reading reading(text);
    const auto reply = reading.read<Reply>();
    if (!reply)
        return reading.fault();
    const auto target = reply->target ? reply->target->target() : Result<core::SessionTarget>(Error::InvalidTarget);
    reading.expect(target && *target == asked, "another session");
    reading.expect(reply->provider && reply->project && reply->state && reply->pending, "a needed member is missing");
    reading.expect(!reply->activity || reply->stateSequence, "a state without its number");
    const Settings settings = reply->settings.value_or(Settings());
    for (const Text& each : {settings.model, settings.effort, settings.provider, settings.variant, settings.permission})
        reading.expect(!each || (!each->empty() && each->size() <= 256), "a malformed setting");
    checkCommands(reading, text);
    return reading.fault();
}

std::string faultOfSessionList(std::string_view text, const AskedPage& asked)
{
    Reading reading(text);
    const auto reply = reading.read<Reply>();
    if (!reply)
        return reading.fault();
    checkSessions(reading, *reply, asked);
    reading.expect(reply->after ? reply->after == asked.after : asked.after == 0, "another cursor");
    if (reading.isGood() && reply->nextAfter) {
        const std::uint64_t next = *reply->nextAfter;
        reading.expect(next >= 1 && (asked.after == 0 || next < asked.after), "a cursor that doesn't fall");
        reading.expect(!reply->sessions->empty() && reply->sessions->back().order == static_cast<std::int64_t>(next),
                       "a cursor that isn't the last session's");
    }
    return reading.fault();
}

std::string faultOfSessionOverview(std::string_view text, const AskedPage& asked)
{
    Reading reading(text);
    const auto reply = reading.read<Reply>();
    if (!reply)
        return reading.fault();
    checkOverview(reading, *reply, asked);
    checkSessions(reading, *reply, asked);
    reading.expect(!reply->nextAfter || (*reply->nextAfter > asked.after && !reply->sessions->empty()),
                   "a cursor that doesn't rise");
    return reading.fault();
}

std::string faultOfAttentionOverview(std::string_view text, const AskedPage& asked)
{
    Reading reading(text);
    const auto reply = reading.read<Reply>();
    if (!reply)
        return reading.fault();
    checkOverview(reading, *reply, asked);
    reading.expect(reply->attention && reply->attention->size() <= mostOnPage, "not 128 items or fewer");
    if (reading.isGood())
        checkAttentions(reading, *reply->attention, asked);
    checkConfirmations(reading, reply->confirmations, asked.host);
    reading.expect(!reply->nextAfter || (!reply->attention->empty() && reply->attention->back().id == reply->nextAfter),
                   "a cursor that isn't the last item's");
    return reading.fault();
}

std::string faultOfAttentionPage(std::string_view text, const AskedPage& asked)
{
    Reading reading(text);
    const auto page = reading.read<AttentionPage>();
    if (!page)
        return reading.fault();
    reading.expect(page->attention.size() <= 256, "more than 256 items");
    reading.expect(page->after == asked.after, "another cursor");
    checkAttentions(reading, page->attention, asked);
    checkConfirmations(reading, page->confirmations, asked.host);
    const auto scope = page->scope ? std::optional(page->scope->target().value()) : std::nullopt;
    reading.expect(scope == asked.scope, "another scope");
    for (const Attention& item : page->attention)
        reading.expect(!scope || item.target.target() == *scope, "an item out of scope");
    return reading.fault();
}

std::string faultOfClearedPage(std::string_view text, std::uint64_t since)
{
    Reading reading(text);
    const auto page = reading.read<ClearedPage>();
    if (!page)
        return reading.fault();
    for (const Cleared& each : page->cleared) {
        reading.expect(each.target.target().has_value(), "a malformed session");
        reading.expect(each.sequence > since && each.sequence <= page->next, "an entry of another page");
    }
    return reading.fault();
}

std::string faultOfBootstrap(std::string_view text, const HostId& host)
{
    Reading reading(text);
    const auto holder = reading.read<BootstrapHolder>();
    if (!holder)
        return reading.fault();
    const Bootstrap& bootstrap = holder->bootstrap;
    reading.expect(bootstrap.host == host.text() && bootstrap.revision != 0, "another host, or no revision");
    reading.expect(!bootstrap.nextAfter || (bootstrap.nextAfter != 0u && !bootstrap.sessions.empty()),
                   "a cursor that leads nowhere");
    checkSessions(reading, bootstrap.sessions, host);
    return reading.fault();
}

} // namespace korvo::host::testing
