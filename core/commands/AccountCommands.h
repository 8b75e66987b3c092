#pragma once

#include "base/Arena.h"

// Commands about the accounts that a host's agent programs sign in with.
namespace korvo::core {

// Ends a sign-in that is under way. `InvalidAccount` for an identifier that isn't 1 to 64 letters, digits, "_" or "-".
Result<std::string_view> writeAccountCancelRequest(Arena& scratch, std::string_view id, std::string_view account,
                                                   std::string_view attempt);

} // namespace korvo::core
