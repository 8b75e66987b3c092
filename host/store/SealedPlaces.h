#pragma once

#include "base/Hash.h"
#include "base/Text.h"

#include <fmt/format.h>
#include <string>

// The contexts (SealedValue.h) that bind a sealed value of the database to its row.
namespace korvo::host {

inline constexpr std::string_view remoteSecretContext = "meta/remote_secret";

// `table` is "remote_invites" or "trust_invites".
inline std::string invitationContext(std::string_view table, std::string_view invitation)
{
    return fmt::format("{}/{}", table, invitation);
}

// The stored answer to an owner's command.
inline std::string adminResultContext(std::string_view command)
{
    return "admin_results/" + hexText(Bytes(digest<Sha256>(command)).first(16));
}

} // namespace korvo::host
