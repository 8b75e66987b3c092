/*
 * Tells a client what became of a command it names by id. The id is checked first, then whether
 * the caller may know of the command, then whether to wait, and only then is the receipt taken
 * from the journal. Devices and agents each have their own `isHiddenFrom`; other callers see
 * everything.
 */
#include "host/view/CommandReceipt.h"

#include "core/protocol/HostRequest.h"
#include "database/Store.h"
#include "host/request/CommandJournal.h"
#include "host/request/Reply.h"
#include "host/request/Requester.h"
#include "host/session/SessionFamily.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestRequestId = 64;

constexpr Sql selectOwner = "SELECT owner_device FROM admin_results WHERE command=?";
constexpr Sql selectDelivered =
    "SELECT 1 FROM grant_decisions d JOIN commands c ON c.id=d.request WHERE d.session=?1 AND d.request=?2 AND "
    "d.outcome='delivered' AND c.op='session.message'";

// What a device has brought into a repository concerns no other device.
Result<bool> isHiddenFrom(const RemoteDevice& device, Store& store, std::string_view id, const StoredCommand& command)
{
    // Only this operation is kept from other devices.
    if (command.op != methodName(Method::RepoShip))
        return false;
    auto row = TRY(store.prepare(selectOwner, id));
    // Without a row no owner is known, and the command isn't hidden.
    return TRY(row.step()) && row.columnText(0) != principalOf(device);
}

// An agent sees the commands of its own session tree, and its messages that a grant let out of it.
Result<bool> isHiddenFrom(const AgentIdentity& agent, Store& store, std::string_view id, const StoredCommand& command)
{
    // A session id that can't be read counts as outside the tree, which leaves the delivered
    // messages as the only way to see the command.
    const auto session = SessionId::fromHex(command.session);
    if (session && TRY(isInTreeOf(store, agent.session, *session)))
        return false;
    const std::string sender = agent.session.text();
    auto row = TRY(store.prepare(selectDelivered, sender, id));
    // A message out of the tree is visible only if its grant decision has the outcome 'delivered'.
    return !TRY(row.step());
}

Result<bool> isHidden(const Call& call, Store& store, const StoredCommand& command)
{
    const std::string_view id = *call.request.commandId;
    if (call.requester.device)
        return isHiddenFrom(*call.requester.device, store, id, command);
    if (call.requester.agent)
        return isHiddenFrom(*call.requester.agent, store, id, command);
    return false;
}

} // namespace

Result<Answer> replyCommandReceipt(const Call& call, Store& store, CommandJournal& commands,
                                   const std::function<bool(std::string_view)>& isInFlight)
{
    const auto& id = call.request.commandId;
    const std::uint32_t wait = call.request.waitMilliseconds;
    if (!id)
        return Error::MissingCommandID;
    // The length of the request's own id matters only if it has to wait: 65 characters pass with a
    // wait of 0.
    if (!isSafeName(*id) || (wait > 0 && call.request.id.size() > longestRequestId))
        return Error::InvalidCommandID;

    const auto command = TRY(findCommand(store, *id, call.arena));
    // The reply is the same as for an unknown id, so the caller can't tell that the command
    // exists. It has to come before the wait, which would give that away.
    if (command && TRY(isHidden(call, store, *command)))
        return Reply(call).member("state", "not_found").finish();
    // An agent isn't told of a command that is merely in flight, as without a stored row there is
    // no session to check against its tree. `isInFlight` may be empty.
    const bool isUnderWay = !call.requester.agent && isInFlight && isInFlight(*id);
    const std::int64_t until = call.waitsUntil(wait);
    // Once the time is up, a command that is still pending goes on to the journal like a finished
    // one.
    if ((isUnderWay || (command && command->isPending())) && call.now.monotonic < until)
        return Answer::wait(until);
    if (const auto receipt = TRY(commands.receipt(call, *id)))
        return *receipt;
    if (isUnderWay)
        return Error::PublicationPending; // it has begun, but there's nothing to tell yet
    return Reply(call).member("state", "not_found").finish();
}

} // namespace korvo::host
