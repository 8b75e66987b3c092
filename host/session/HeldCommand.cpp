/*
 * Asks again, for a command that has waited, whether its issuer may still control, and records the
 * failure of one that isn't to run. The first function only reads, so a refusal changes nothing
 * until failHeldCommand is called.
 */
#include "host/session/HeldCommand.h"

#include "database/Store.h"
#include "host/request/Command.h"
#include "host/request/TrustedDevices.h"

namespace korvo::host {
namespace {

constexpr Sql deleteEntry = "DELETE FROM meta WHERE key=?";

} // namespace

Outcome recheckHeldCommand(Store& store, const HeldCommand& command)
{
    if (command.isWithdrawn)
        return Error::PermissionDenied;
    if (!command.issuer)
        return {};
    // The device is read anew, so what counts is its permission now and not when the command was
    // accepted.
    const TrustedDevice issuer =
        TRY(readTrustedDevice(store, command.issuer->generation, hexText(command.issuer->key)));
    return issuer.mayControl() ? Outcome() : Error::PermissionDenied;
}

Outcome failHeldCommand(Store& store, const HeldCommand& command)
{
    // An early return before the commit leaves the command's state and the entry as they were.
    auto change = TRY(Transaction::begin(store));
    TRY(setCommandState(store, command.id, CommandState::Failed));
    if (!command.workspaceKey.empty())
        TRY(store.execute(deleteEntry, command.workspaceKey));
    return change.commit();
}

} // namespace korvo::host
