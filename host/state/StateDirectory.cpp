/*
 * Turns a path or an existing claim into a state directory with its locks. The order is claim,
 * folder, host lock, then the process lock if agents must have ended. After that it checks that
 * the folder is the claimed one and that no rotation or restore is unfinished. A failure at any
 * step returns early and releases what was taken so far.
 */
#include "host/state/StateDirectory.h"

#include "host/platform/ProcessRegistry.h"
#include "host/platform/StateEntries.h"

namespace korvo::host {
namespace {

// A full disk is passed on as it is, since the caller's replacement would hide the real cause.
template <class Value>
Result<Value> unlessFull(Result<Value> result, Error otherwise)
{
    if (!result && result.error() != Error::StorageFull)
        return otherwise;
    return result;
}

Result<bool> hasEntry(int folder, const std::string& name)
{
    return unlessFull(korvo_host_state_entry(folder, name), Error::StateDirectoryChanged);
}

// The folder opened must lie in the very parent that holds the claim.
Outcome checkFolder(const StateClaim& claim, const StateFolder& folder)
{
    // Claim and folder each opened the parent on their own, so the two descriptors are compared by
    // file and not by path.
    const StateStamp claimed = TRY(korvo_host_state_stamp(claim.parent(), StampKind::trustedDirectory));
    if (!claimed.isSameFile(TRY(korvo_host_state_stamp(folder.parent(), StampKind::trustedDirectory))))
        return Error::StateDirectoryChanged;
    return folder.checkUnchanged();
}

} // namespace

Result<StateDirectory> openStateDirectory(const std::string& path, Agents agents)
{
    return openStateDirectory(TRY(StateClaim::take(path)), Missing::refuse, agents);
}

Result<StateDirectory> openStateDirectory(StateClaim claim, Missing missing, Agents agents)
{
    if (missing == Missing::refuse && !TRY(hasEntry(claim.parent(), claim.name())))
        return Error::UnsafeStateDirectory;
    StateFolder folder = TRY(StateFolder::open(claim.path()));
    FileDescriptor hostLock = TRY(unlessFull(korvo_host_lock(folder.folder()), Error::HostAlreadyRunning));
    // Stays empty when agents are allowed.
    FileDescriptor processLock;
    if (agents == Agents::ended)
        processLock = TRY(unlessFull(korvo_host_processes_lock(folder.folder()), Error::HostAgentsNotDrained));
    TRY(checkFolder(claim, folder));

    if (TRY(hasEntry(folder.folder(), "host.rotation-ready")))
        return Error::StoreRotationIncomplete;
    if (TRY(hasEntry(folder.folder(), "host.restore-pending")))
        return Error::BackupRestoreIncomplete;
    // Members are destroyed in reverse order, so both locks and the folder go before the claim.
    return StateDirectory{std::move(claim), std::move(folder), std::move(hostLock), std::move(processLock)};
}

} // namespace korvo::host
