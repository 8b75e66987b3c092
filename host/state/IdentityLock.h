#pragma once

#include "base/FileDescriptor.h"
#include "base/Identifier.h"

namespace korvo::host {

// Keeps two copies of one host from running on this computer at a time: a file for each host identifier, in a folder
// that all state directories of the user share. It names the directory that the host runs from.
class IdentityLock {
public:
    // `HostIdentityRunning` when another process has it: then `runningFrom` is that one's directory, if it says.
    // `HostIdentityLockUnavailable` when the folder can't be used.
    static Result<IdentityLock> acquire(const std::string& folder, const HostId& host, std::string_view stateDirectory,
                                        std::string& runningFrom);

    ~IdentityLock(); // removes the file
    IdentityLock(IdentityLock&&) noexcept = default;
    IdentityLock& operator=(IdentityLock&&) = delete;

    const HostId& host() const { return host_; }

private:
    IdentityLock(FileDescriptor folder, FileDescriptor file, const HostId& host)
        : folder_(std::move(folder)), file_(std::move(file)), host_(host)
    {
    }

    FileDescriptor folder_;
    FileDescriptor file_;
    HostId host_;
};

// ".local/state/korvo-host" in the home that the account database names: whatever a shell says, both copies find the
// same one, and unlike a folder for a login's files it stays. Empty when the user has no home.
std::string identityLockFolder();

} // namespace korvo::host
