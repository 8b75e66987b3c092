#pragma once

#include "base/Record.h"

#include <string>

// What a command's receipt tells besides its state: small documents in `meta`, under keys that end with the command's
// id.
namespace korvo::host {

// Why an agent never got to work: launch-failure/v1/, JSON.
struct LaunchFailure {
    std::string_view error = "AgentExitedAtLaunch";
    std::optional<std::int64_t> exitStatus;
    std::string_view errorOutput; // the end of what the agent wrote there
    std::optional<std::string_view> reason;
    std::optional<std::string_view> next; // the method to call now
};

constexpr auto members(Record<LaunchFailure>)
{
    return record(optional("error", &LaunchFailure::error), optional("exit_status", &LaunchFailure::exitStatus),
                  optional("stderr", &LaunchFailure::errorOutput), optional("reason", &LaunchFailure::reason),
                  optional("next", &LaunchFailure::next));
}

// Why signing in to an account failed: account-login-failure/v1/, JSON.
struct LoginFailure {
    std::string_view reason;
    std::string_view providerMessage;
};

constexpr auto members(Record<LoginFailure>)
{
    return record(required("reason", &LoginFailure::reason),
                  required("provider_message", &LoginFailure::providerMessage));
}

std::string launchFailureKey(std::string_view command);
std::string loginFailureKey(std::string_view command);
std::string launchExecutableKey(std::string_view command);  // its path, as it is
std::string accountFailoverKey(std::string_view command);   // SessionOrigin as JSON: for a resume on another account

} // namespace korvo::host
