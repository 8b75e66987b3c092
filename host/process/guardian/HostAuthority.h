#pragma once

#include "base/FileDescriptor.h"

#include <optional>
#include <sys/types.h>

// How guardians know the one daemon that they obey: by the locks in the file "host.authority". A daemon locks the first
// byte and a guardian the one with its own id as place, and the system tells everyone who holds which. Such locks go as
// soon as any descriptor of the file is closed, so a process opens it once and keeps it.
namespace korvo::host {

class HostAuthority {
public:
    // `AccessDenied`
    static Result<HostAuthority> open(int stateDirectory);
    explicit HostAuthority(int file) : file_(file) {} // which stays the caller's

    int file() const { return file_; }

    bool lockAsDaemon() const;   // false while another daemon has it
    bool lockAsGuardian();
    bool retireGuardians() const; // those that no daemon has taken over end

    std::optional<pid_t> daemon() const; // another process than this one
    bool isGuardian(pid_t process) const;

    // Whether a process may be the daemon: none that runs below a guardian, as agents do.
    bool mayRule(pid_t process) const;
    bool isRuledBy(pid_t process) const { return daemon() == process && mayRule(process); }
    bool isRetired() const; // by the rightful daemon

private:
    int file_;
    pid_t ownPlace_ = 0; // of a guardian
};

} // namespace korvo::host
