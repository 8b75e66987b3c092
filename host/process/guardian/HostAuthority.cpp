#include "host/process/guardian/HostAuthority.h"

#include "base/PrivateFile.h"
#include "host/platform/Ancestry.h"
#include "host/platform/StateEntries.h"

#include <fcntl.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr const char* fileName = "host.authority";
constexpr off_t daemonPlace = 0;
constexpr off_t retirePlace = 0x8000'0001;
constexpr int mostAncestors = 255;

struct flock lockAt(off_t place)
{
    struct flock lock{};
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    lock.l_start = place;
    lock.l_len = 1;
    return lock;
}

bool take(int file, off_t place)
{
    struct flock lock = lockAt(place);
    return ::fcntl(file, F_SETLK, &lock) == 0;
}

// The other process that has locked this place.
std::optional<pid_t> holderOf(int file, off_t place)
{
    struct flock lock = lockAt(place);
    if (::fcntl(file, F_GETLK, &lock) != 0 || lock.l_type == F_UNLCK || lock.l_pid <= 0)
        return std::nullopt;
    return lock.l_pid;
}

} // namespace

Result<HostAuthority> HostAuthority::open(int stateDirectory)
{
    FileDescriptor file = openEntry(stateDirectory, fileName, O_RDWR | O_CREAT | O_NONBLOCK);
    if (!file || !privateFileSize(file.get()) || !korvo_host_fd_matches_entry(stateDirectory, fileName, file.get()))
        return Error::AccessDenied;
    return HostAuthority(file.release());
}

bool HostAuthority::lockAsDaemon() const
{
    return take(file_, daemonPlace);
}

bool HostAuthority::lockAsGuardian()
{
    ownPlace_ = ::getpid();
    return take(file_, ownPlace_);
}

bool HostAuthority::retireGuardians() const
{
    return take(file_, retirePlace);
}

std::optional<pid_t> HostAuthority::daemon() const
{
    return holderOf(file_, daemonPlace);
}

bool HostAuthority::isGuardian(pid_t process) const
{
    // The system tells nobody of his own locks.
    return process == ownPlace_ || holderOf(file_, process) == process;
}

bool HostAuthority::mayRule(pid_t process) const
{
    // Session 0: its leader can't be seen from here, as in a container that was entered from outside. The line of
    // ancestors tells enough of such a process.
    const auto start = korvo_host_process_snapshot(process);
    if (!start || start->session < 0 || (start->session > 0 && isGuardian(start->session)))
        return false;
    Ancestry line(*start);
    for (int step = 0; step < mostAncestors; ++step) {
        const ProcessSnapshot& ancestor = line.process();
        if (isGuardian(ancestor.identity.id))
            return false;
        if (ancestor.parent <= 1)
            return true;
        if (!line.up())
            return false;
    }
    return false;
}

bool HostAuthority::isRetired() const
{
    const auto marked = holderOf(file_, retirePlace);
    return marked && isRuledBy(*marked);
}

} // namespace korvo::host
