/*
 * Builds the `meta` keys of a command's details from a fixed prefix and the unchanged id, as in
 * "launch-failure/v1/one"; with another prefix, details already stored would no longer be found.
 */
#include "host/request/CommandDetails.h"

namespace korvo::host {

std::string launchFailureKey(std::string_view command)
{
    return fmt::format("launch-failure/v1/{}", command);
}

std::string loginFailureKey(std::string_view command)
{
    return fmt::format("account-login-failure/v1/{}", command);
}

std::string launchExecutableKey(std::string_view command)
{
    return fmt::format("launch-executable/v1/{}", command);
}

std::string accountFailoverKey(std::string_view command)
{
    return fmt::format("account-failover-command/v1/{}", command);
}

} // namespace korvo::host
