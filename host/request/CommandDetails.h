#pragma once

#include "core/protocol/Receipt.h"

#include <string>

// What a command's receipt tells besides its state: small documents in `meta`, under keys that end with the command's
// id. LaunchFailure and LoginFailure stand there as JSON.
namespace korvo::host {

using namespace protocol;

std::string launchFailureKey(std::string_view command);
std::string loginFailureKey(std::string_view command);
std::string launchExecutableKey(std::string_view command);  // its path, as it is
std::string accountFailoverKey(std::string_view command);   // SessionOrigin as JSON: for a resume on another account

} // namespace korvo::host
