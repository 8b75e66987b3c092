/*
 * Holds the place of a directory through a locked file in its parent, named after a hash of the
 * path. Taking a claim checks the form of the path, resolves and opens the parent, checks that
 * parent and then takes the lock. The descriptors live as long as the claim, and its end removes
 * the lock file if this claim had created it.
 */
#include "host/state/StateClaim.h"

#include "base/Hash.h"
#include "base/PrivateFile.h"
#include "base/Text.h"
#include "host/platform/StateEntries.h"

#include <unistd.h>

namespace korvo::host {
namespace {

bool canBeStateDirectory(const std::string& path)
{
    if (path.size() > 4096 || !path.starts_with('/') || !isUtf8(path) || path.contains('\0'))
        return false;
    // A trailing slash leaves an empty name, so "/srv/state/" is refused.
    const std::string name = path.substr(path.rfind('/') + 1);
    return !name.empty() && name.size() <= 255 && name != "." && name != "..";
}

Result<std::string> resolve(const std::string& path)
{
    const std::unique_ptr<char, decltype(&std::free)> real(::realpath(path.c_str(), nullptr), &std::free);
    if (real)
        return std::string(real.get());
    switch (errno) {
    case ENOENT: return Error::FileNotFound;
    case EACCES: return Error::PermissionDenied;
    default: return Error::UnsafeStateDirectory;
    }
}

std::string recordNameFor(const std::string& path)
{
    // Half of the digest gives 32 hex digits, so the name has 53 characters however long the path
    // is.
    return ".korvo-state-erasure-" + hexText(Bytes(digest<Sha256>(path)).first<16>());
}

} // namespace

// `path_` is declared before `recordName_` and so is already filled when the name is computed from
// it.
StateClaim::StateClaim(std::string path, FileDescriptor parent)
    : path_(std::move(path)), recordName_(recordNameFor(path_)), parent_(std::move(parent))
{
}

Result<StateClaim> StateClaim::take(const std::string& path, Error whenHeld)
{
    if (!canBeStateDirectory(path))
        return Error::InvalidStateDirectory;
    const std::size_t last = path.rfind('/');
    // The slash stays on, so that "/state" resolves "/" and not an empty path. The last part is
    // left unresolved, since it needn't exist yet.
    std::string parentPath = TRY(resolve(path.substr(0, last + 1)));
    FileDescriptor parent = openEntry(AT_FDCWD, parentPath, O_RDONLY | O_DIRECTORY);
    if (!parent)
        return Error::UnsafeStateDirectory;
    TRY(korvo_host_state_stamp(parent.get(), StampKind::trustedDirectory));
    // Otherwise a directory right below the root would become "//state", with another hash and so
    // another lock.
    if (parentPath == "/")
        parentPath.clear();

    StateClaim claim(parentPath + path.substr(last), std::move(parent));
    if (const Outcome locked = claim.lock(); !locked)
        return locked.error() == Error::Busy ? whenHeld : locked.error();
    return claim;
}

Outcome StateClaim::lock()
{
    const std::string name = recordName_ + ".lock";
    // O_EXCL tells whether this claim made the file. If an existing one vanishes before the second
    // open, that open fails and the claim with it.
    FileDescriptor file = openEntry(parent(), name, O_RDWR | O_CREAT | O_EXCL);
    const bool created = static_cast<bool>(file);
    if (!file && errno == EEXIST)
        file = openEntry(parent(), name, O_RDWR | O_NONBLOCK);
    if (!file)
        return storageError(errno, Error::Busy);
    TRY(korvo_host_state_stamp(file.get(), StampKind::privateFile));
    // Its last holder may have removed it after we opened it. Then the lock is worth nothing.
    if (!korvo_host_state_lock(file.get()) || !korvo_host_fd_matches_entry(parent(), name, file.get()))
        return Error::Busy;
    // Set after both checks, because the destructor removes the entry just for a claim that has
    // its lock.
    lock_ = std::move(file);
    created_ = created;
    return {};
}

StateClaim::~StateClaim()
{
    const std::string name = recordName_ + ".lock";
    // The entry goes while the lock is still held, as members close after this body. Whoever
    // opened the old file meanwhile finds that the entry no longer matches.
    if (lock_ && created_ && korvo_host_fd_matches_entry(parent(), name, lock_.get()))
        ::unlinkat(parent(), name.c_str(), 0);
}

} // namespace korvo::host
