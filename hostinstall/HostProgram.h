#pragma once

#include "base/FileDescriptor.h"

#include <filesystem>
#include <map>
#include <string>
#include <vector>

namespace korvo {

// How a host is started. It gets a session of its own and nothing of what the app has open, so that it goes on when the
// app ends.
struct HostStart {
    std::filesystem::path program;
    std::vector<std::string> arguments;
    std::map<std::string, std::string> environment; // besides the app's
    std::filesystem::path log;                      // to which it is added
};

struct HostProgram {
    pid_t process = 0;
    FileDescriptor end; // readable once it has ended
};

Result<HostProgram> startHost(const HostStart& start); // `HostStartFailed`

// Ends whoever serves this socket, as a crash would: the agents go on with the next host.
void endHost(const std::string& socket);

// Where the person's login shell finds programs; empty if it doesn't tell within three seconds. A menu of the desktop often
// lacks ~/.local/bin, where agents lie.
std::string loginPath();

std::string lastLine(const std::filesystem::path& log); // that isn't blank

} // namespace korvo
