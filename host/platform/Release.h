#pragma once

#include <cstdint>
#include <string_view>

namespace korvo::host {

// What this build of the host is, as clients, records and logs are told.
inline constexpr std::string_view hostVersion = "0.1.5";
inline constexpr std::uint32_t hostBuild = 9;
inline constexpr std::uint32_t releaseProtocol = 1;

} // namespace korvo::host
