#pragma once

#include "base/FileDescriptor.h"

#include <string>

// What agent programs say on standard error, the last 2,048 bytes of each, so that a failure can be explained. A thread
// reads as it comes; nobody has to wait or poll for it. There are 256 places, one for each running session.
namespace korvo::host {

// The newest bytes, at most `limit`. It empties the place and stops listening there.
std::string korvo_host_agent_stderr_take(std::size_t place, std::size_t limit = 2048);

// Listens anew at a place and gives the end that the program writes to. `copy` gets another reading end, for a guardian.
// `InvalidArgument` or `SystemResources`.
Result<FileDescriptor> listenToErrors(std::size_t place, FileDescriptor* copy = nullptr);
Outcome listenToErrors(std::size_t place, FileDescriptor reading); // of a program that is running already

} // namespace korvo::host
