#pragma once

#include <string>
#include <string_view>

// What a command will do to this computer, in one line, for the person who is asked to confirm it.
namespace korvo::host::summary {

std::string notificationRouting(std::string_view routing);
std::string hookApprovals(std::string_view repository, std::string_view setting);
std::string computerName(std::string_view name); // spaces at its ends are left out
std::string ownerApp(std::string_view keyCode);

std::string signIn(std::string_view account);
std::string adoptLogin(std::string_view source, std::string_view account);
std::string replaceAccounts(std::string_view accountsAndPools);
std::string accountFailover(bool enabled);

std::string removeDevice(std::string_view device);
std::string removeDevice(std::string_view device, std::string_view askingDevice);
std::string approve(std::string_view action, std::string_view session);
std::string holdMessages(std::string_view contact);

} // namespace korvo::host::summary
