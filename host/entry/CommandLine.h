#pragma once

#include <string_view>
#include <vector>

namespace korvo::host {

// All that "korvo-host" does, chosen by the words behind its name: a subcommand, or the daemon if the first word is
// none. Returns the exit status: 0, 1 after a failure that it explained, 2 after wrong usage, or the subcommand's own.
int runCommandLine(const std::vector<std::string_view>& words);

} // namespace korvo::host
