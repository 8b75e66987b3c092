#pragma once

#include "base/Result.h"

#include <string_view>

// Whether an agent program does what the host relies on, whatever its version says. Both probes start it, behind its
// walls, and give the error of the first step that failed: `ProviderConformanceFailed` when something is missing.
namespace korvo::host {

class WalledProgram;

Outcome probeClaudeConformance(const WalledProgram& program);
Outcome probeCodexConformance(const WalledProgram& program, std::string_view version);

// Whether Claude Code's help text offers every option and choice that the host uses.
bool offersClaudeOptions(std::string_view help);

} // namespace korvo::host
