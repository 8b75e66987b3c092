#pragma once

#include <string>
#include <string_view>

// What agents play in tests (base/testing/StandInAgent.h).
namespace korvo::testing {

// Speaks ACP and says "Hello N" to the prompt number N. Its conversation "native" can go on in another run.
std::string greeter();

// Agents that count to 300 piece by piece, edit a file, ask to run "rm -rf src", whose end they never tell, and say "Yes."
// to a second message.
std::string countingAcpAgent();
std::string countingClaudeAgent();
std::string countedNumbers(); // as they write them

// Puts a program at `path` that passes for Claude Code 2.1.303 and, once it has answered the host's greeting, plays one of
// these scripts: `resumed` when it's to go on with its conversation "native".
void putClaudeCode(const std::string& path, std::string_view session, std::string_view resumed = {});

} // namespace korvo::testing
