/*
 * Keeps the journal of a host that replaced another one, and decides whether what stands here is
 * still that host. A record read from disk must first be consistent in itself. The checks then go
 * from the outside in: `verifyHostCreation` compares the directory's stamp without a store, and
 * `verifyHostCreationValues` compares what the store holds and passes its identity on to
 * `checkCreationIdentity`. Where there is no record, there is nothing to compare, and
 * `verifyHostCreation` succeeds.
 */
#include "host/state/HostCreation.h"

#include "base/PrivateFile.h"
#include "host/platform/StateEntries.h"
#include "host/state/StateClaim.h"
#include "host/store/HostIdentity.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestRecord = 4096;

std::string journalName(const StateClaim& claim)
{
    return claim.recordName() + ".creation";
}

bool isSound(const HostCreationRecord& record, const StateClaim& claim)
{
    // Each pair is there whole or not at all: an inode says nothing without its device, nor a host
    // without its key.
    const bool hasDirectory = record.directoryDevice && record.directoryInode;
    const bool hasHost = record.host && record.publicKey;
    if (record.directoryDevice.has_value() != record.directoryInode.has_value() ||
        record.host.has_value() != record.publicKey.has_value())
        return false;
    if (record.phase == HostCreationPhase::complete && !(hasDirectory && hasHost))
        return false;
    // The made host shares neither identifier nor key with the one it replaced; a single match is
    // enough to refuse.
    if (hasHost && (*record.host == record.originalHost || *record.publicKey == record.originalPublicKey))
        return false;
    // A journal that was carried along to another path fails here, since it names the directory it
    // was written for.
    return record.version == 1 && record.stateDirectory == claim.path();
}

} // namespace

Result<std::optional<HostCreationRecord>> readHostCreationRecord(const StateClaim& claim)
{
    auto read = readPrivateStateFile(claim.parent(), journalName(claim), longestRecord);
    if (!read && read.error() == Error::InvalidStateRecord)
        return std::nullopt; // empty or too long: never written by a host
    const auto content = TRY(std::move(read));
    if (!content)
        return std::nullopt;
    Arena arena;
    auto record = json::read<HostCreationRecord>(content->text(), arena, {.accept = Accept::Nothing});
    // A malformed identifier, such as "x" for the host, becomes this record's own error. A
    // malformed key keeps the error that its decoder gave.
    if (!record)
        return record.error() == Error::InvalidIdentifier ? Error::InvalidHostCreation : record.error();
    if (!isSound(*record, claim))
        return Error::InvalidHostCreation;
    return *std::move(record);
}

Outcome writeCreationJournal(const StateClaim& claim, const HostCreationRecord& record, RandomSource& random)
{
    const std::string text = TRY(json::toText(record));
    // The reader takes a longer file for no record at all, so writing one would silently turn the
    // checks off.
    if (text.size() > longestRecord)
        return Error::InvalidHostCreation;
    return writeRecordFile(claim.parent(), journalName(claim), asBytes(text), random, Durable::yes,
                           claim.unfinishedPrefix());
}

Outcome verifyHostCreation(const StateClaim& claim)
{
    const auto record = TRY(readHostCreationRecord(claim));
    if (!record)
        return {};
    if (record->phase != HostCreationPhase::complete)
        return Error::HostCreationPending;
    const FileDescriptor directory = openEntry(claim.parent(), claim.name(), O_RDONLY | O_DIRECTORY);
    if (!directory)
        return Error::HostCreationChanged;
    const StateStamp stamp = TRY(korvo_host_state_stamp(directory.get(), StampKind::privateDirectory));
    // An absent device or inode would match no stamp, but `isSound` has already demanded both of a
    // complete record.
    if (stamp.fileSystem != record->directoryDevice || stamp.inode != record->directoryInode)
        return Error::HostCreationChanged;
    return {};
}

Outcome checkCreationIdentity(const HostCreationRecord& record, const HostIdentity& identity)
{
    if (identity.identifier != record.host || HostKeyRecord{identity.publicKey} != record.publicKey)
        return Error::HostCreationChanged;
    return {};
}

Outcome verifyHostCreationValues(const HostCreationRecord& record, Store& store, const StoreKeyMaterial& keys)
{
    // A store without this text differs from every operation, so it is refused like one with
    // another text.
    if (TRY(readMetaText(store, "host_creation")) != record.operation.text())
        return Error::HostCreationChanged;
    // Both values must be there, or the identity would be made anew.
    if (!TRY(readMetaText(store, "host")) || !TRY(readMetaText(store, "remote_secret")))
        return Error::HostCreationChanged;
    return checkCreationIdentity(record, TRY(ensureHostIdentity(store, keys, systemRandom())));
}

} // namespace korvo::host
