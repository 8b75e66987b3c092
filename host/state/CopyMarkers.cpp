/*
 * Settles from two marker files in the state folder whether this copy of a host may serve. A
 * conflict marker stops it, unless the caller allows a take-over and the check marker carries an
 * approval made for this copy's own relay instance. Nothing here deletes a marker, so both keep
 * their say at the next check.
 */
#include "host/state/CopyMarkers.h"

#include "base/PrivateFile.h"
#include "host/platform/StateEntries.h"
#include "host/state/RelayInstance.h"
#include "host/store/StateFolder.h"

namespace korvo::host {
namespace {

constexpr const char* conflictFile = "host.copy-conflict";
constexpr const char* checkFile = "host.copy-check";
constexpr std::string_view takeOverMark = "take-over";

// One of a size that no host writes is there all the same, and says nothing.
Result<std::optional<SecretBytes>> readMarker(const StateFolder& state, const char* name, std::size_t longest)
{
    auto marker = readPrivateStateFile(state.folder(), name, longest);
    if (!marker && marker.error() == Error::InvalidStateRecord)
        return SecretBytes();
    return marker;
}

} // namespace

Outcome checkHostCopyConflict(const StateFolder& state, TakeOver takeOver, int processLock, RandomSource& random,
                              std::string& host)
{
    const auto conflict = TRY(readMarker(state, conflictFile, 32));
    if (!conflict)
        return {};
    // An error while reading the approval is returned in place of the conflict.
    if (takeOver == TakeOver::allowed && TRY(readTakeOverApproval(state, processLock, random)))
        return {};
    // Text that is no host identifier leaves `host` as the caller passed it.
    if (HostId::fromHex(conflict->text()))
        host = conflict->text();
    return Error::HostCopyConflict;
}

Result<bool> readTakeOverApproval(const StateFolder& state, int processLock, RandomSource& random)
{
    const auto approval = TRY(readMarker(state, checkFile, takeOverMark.size() + 16));
    // An approval is the 9 bytes of the mark and 16 of the instance, 25 in all, so the lone "1"
    // from `markCopyCheck` is none.
    if (!approval || approval->size() != takeOverMark.size() + 16 || !approval->text().starts_with(takeOverMark))
        return false;
    const RelayInstanceId instance = TRY(loadRelayInstance(state, processLock, random));
    return std::ranges::equal(approval->bytes().subspan(takeOverMark.size()), instance.bytes());
}

Outcome markCopyCheck(const StateFolder& state, RandomSource& random)
{
    const auto noted = korvo_host_state_entry(state.folder(), checkFile);
    if (!noted)
        return Error::StateDirectoryChanged;
    return *noted ? Outcome() : writeRecordFile(state.folder(), checkFile, asBytes("1"), random);
}

} // namespace korvo::host
