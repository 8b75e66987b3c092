#pragma once

#include "base/FileDescriptor.h"

#include <string>

namespace korvo::host {

// The very file that was looked at. It stays open, so that this file and no other is started, whatever lies at its path
// by then.
struct ProgramFile {
    std::string path;     // its real path
    std::string identity; // differs once the file was replaced or changed
    FileDescriptor file;
};

enum class Scripts : bool { refused, allowed };

// Follows links, and Codex's npm launcher to the native program. `ProviderNotReady` when there is none to open,
// `ProviderNativeExecutableRequired` for a refused script.
Result<ProgramFile> openProgram(const std::string& path, Scripts scripts = Scripts::refused);

} // namespace korvo::host
