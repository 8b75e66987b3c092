#pragma once

#include "base/Bytes.h"

#include <array>

namespace korvo::core {

// Who types into a terminal.
struct TerminalController {
    enum class Kind : std::uint8_t { Local, Remote, Pending, Agent, Refused };

    Kind kind = Kind::Refused;
    std::array<Byte, 32> key{};      // of a remote device or an agent
    std::array<Byte, 32> agentKey{}; // an agent's second one
};

enum class TerminalScreen : std::uint8_t { Primary, Alternate, Unknown };

// Binds a confirmation to the terminal, to who types there, and to the texts that were shown: one given for anything
// else has another digest.
std::array<Byte, 32> terminalConfirmDigest(const TerminalController& controller, Bytes host, Bytes session,
                                           TerminalScreen screen, std::uint64_t counter, std::string_view first,
                                           std::string_view second, std::string_view third);

} // namespace korvo::core
