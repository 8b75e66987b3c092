#pragma once

#include "core/protocol/SessionMembers.h"

#include <string_view>

namespace korvo::host {

using namespace protocol;

inline constexpr std::size_t programHeadSize = 128;

// Whether a file that the host found by itself is Claude Code, Codex or OpenCode, by the first bytes of the file and by
// its real path: a native program of that name or in that program's package, or the package's script for node.
bool isGenuineProgram(ProviderKind kind, std::string_view realPath, std::string_view head);

} // namespace korvo::host
