/*
 * Builds the sentences that a person reads before confirming a command. Each function fills one
 * fixed English pattern and changes nothing itself. Arguments go in as given, except for the
 * computer's name, so callers must pass them in a form that a person can read.
 */
#include "host/request/AdministrationSummary.h"

#include "host/request/ComputerName.h"

namespace korvo::host::summary {

std::string notificationRouting(std::string_view routing)
{
    return fmt::format("Set notification routing to {}", routing);
}

std::string hookApprovals(std::string_view repository, std::string_view setting)
{
    return fmt::format("Set worktree hook approvals for {} to {}", repository, setting);
}

std::string computerName(std::string_view name)
{
    // Trimmed with the helper from ComputerName.h, so "  Desk " is shown as “Desk”; the quotes
    // make plain where the name begins and ends.
    return fmt::format("Rename this computer to “{}”", withoutOuterSpaces(name));
}

std::string ownerApp(std::string_view keyCode)
{
    return fmt::format("Trust a new Korvo app key {} for owner actions", keyCode);
}

std::string signIn(std::string_view account)
{
    return fmt::format("Sign in to {}", account);
}

std::string adoptLogin(std::string_view source, std::string_view account)
{
    return fmt::format("Adopt the Claude login from {} for {}", source, account);
}

std::string replaceAccounts(std::string_view accountsAndPools)
{
    return fmt::format("Replace all agent accounts and pools with {}", accountsAndPools);
}

std::string accountFailover(bool enabled)
{
    // Just the verb depends on the flag; both sentences name queued work as what is affected.
    return fmt::format("{} automatic account failover for queued work", enabled ? "Enable" : "Disable");
}

std::string removeDevice(std::string_view device)
{
    return fmt::format("Remove the device {}", device);
}

// For a removal that another device requested: the person sees both, the removed one first.
std::string removeDevice(std::string_view device, std::string_view askingDevice)
{
    return fmt::format("Remove the device {}, asked by {}", device, askingDevice);
}

std::string approve(std::string_view action, std::string_view session)
{
    return fmt::format("Approve {} in {}", action, session);
}

std::string holdMessages(std::string_view contact)
{
    return fmt::format("Hold every message with contact {} for review", contact);
}

} // namespace korvo::host::summary
