/*
 * Opens the store key of a state directory, or makes one where there is no header yet. With a
 * header, ensureStoreKey fetches the key, opens the header's slot and only then settles a leftover
 * record; without one it settles first and goes on to makeStoreKey. The pending record ties one
 * run to the next, since a run that is cut short leaves it behind. parsePendingKey recomputes the
 * key's id with pendingKeyBinding, the function that made it, and settling removes a key only
 * where the two agree.
 */
#include "host/store/StoreKeyCreation.h"

#include "base/Hash.h"
#include "base/JsonRecord.h"
#include "base/Text.h"
#include "host/platform/StateEntries.h"

#include <unistd.h>

namespace korvo::host {
namespace {

constexpr const char* pendingFile = "host.store.pending";
// Limits the read in settlePendingKey and sizes the arena in parsePendingKey. The id and the nonce
// take 32 digits each; a new field that makes the record longer than this has to raise it.
constexpr std::size_t longestPending = 256;
// Goes into the digest behind each new id. With another label, records already on the disk would
// no longer be bound, while stores that have a header go on, as they use the id written there.
constexpr std::string_view bindingLabel = "korvo host store v1 pending key";

using Nonce = std::array<Byte, 16>;

struct PendingRecord {
    std::uint64_t version = 2;
    StoreKeyProvider provider{};
    KeyId keyId{};
    std::optional<std::string> nonce;
};

constexpr auto members(Record<PendingRecord>)
{
    return record(optional("version", &PendingRecord::version), required("provider", &PendingRecord::provider),
                  required("key_id", &PendingRecord::keyId), optional("nonce", &PendingRecord::nonce));
}

Outcome writePendingKey(const StoreKeyContext& context, StoreKeyProvider provider, const KeyId& id, const Nonce& nonce)
{
    const PendingRecord pending{.provider = provider, .keyId = id, .nonce = hexText(nonce)};
    const std::string text = TRY(json::toText(pending));
    TRY(context.state.checkUnchanged());
    return writeRecordFile(context.state.folder(), pendingFile, asBytes(text), context.random);
}

Outcome removePendingKey(const StateFolder& state)
{
    // A record that is gone already counts as removed. The flush of the folder makes the removal
    // itself last through a power failure.
    if (::unlinkat(state.folder(), pendingFile, 0) != 0 && errno != ENOENT)
        return Error::UnsafeStateFile;
    return flushToDisk(state.folder());
}

// A start was cut short. `inUse` is the key that the header names, if there is one by now.
Outcome settlePendingKey(const StoreKeyContext& context, const KeyId* inUse)
{
    const auto text = TRY(readPrivateStateFile(context.state.folder(), pendingFile, longestPending));
    if (!text)
        return {};
    // The id's digits are looked for in the raw text, before any parsing. So a record of the key
    // in use is just dropped, even if the directory has another inode by now and the record would
    // no longer count as bound.
    if (!inUse || !text->text().contains(hexText(*inUse))) {
        const PendingStoreKey pending = TRY(parsePendingKey(context.state.folder(), text->text()));
        if (!pending.bound)
            return Error::StorePendingUnbound;
        // The key goes before its record. If this fails, the record still names the key and the
        // next start tries again.
        TRY(removeStoreKey(context, pending.provider, pending.keyId));
    }
    return removePendingKey(context.state);
}

// After a failure, so that the next start doesn't depend on a keyring that never had the key. Where even the removal
// fails there may be one, and the record stays to tell of it.
void takeBack(const StoreKeyContext& context, StoreKeyProvider provider, const KeyId& id)
{
    if (removeStoreKey(context, provider, id))
        (void)removePendingKey(context.state);
}

Result<OpenedStoreKey> makeStoreKey(const StoreKeyContext& context, StoreKeyRequest request)
{
    const bool inKeyring = request == StoreKeyRequest::Os;
    const StoreKeyProvider provider = inKeyring ? StoreKeyProvider::SecretService : StoreKeyProvider::KeyFile;
    // Asked before anything is written, so that a computer without a keyring is left with no
    // record to settle. The failure is returned; a key file doesn't step in.
    if (inKeyring)
        TRY(probeKeyring(context));

    const Nonce nonce = TRY(context.random.draw<16>());
    const KeyId id = TRY(pendingKeyBinding(context.state.folder(), nonce));
    TRY(writePendingKey(context, provider, id, nonce));
    const auto storeKey = createStoreKey(context, provider, id);
    if (!storeKey) {
        takeBack(context, provider, id);
        return storeKey.error();
    }

    // From here on a failure just returns and leaves both key and record. The next start settles
    // them: if the header was written, only the record goes, otherwise the key goes too.
    MasterKey master;
    TRY(context.random.fill(master.mutableBytes()));
    StoreHeader header = TRY(buildStoreHeader(provider, id, *storeKey, master, TRY(context.random.draw<24>())));
    const std::string text = TRY(encodeStoreHeader(header));
    TRY(context.state.checkUnchanged());
    TRY(writeRecordFile(context.state.folder(), storeHeaderFile, asBytes(text), context.random));

    TRY(removePendingKey(context.state));
    StoreKeyMaterial keys = TRY(openStoreKeySlot(header, *storeKey));
    return OpenedStoreKey{std::move(header), std::move(keys)};
}

std::string setUpMessage(const StateFolder& state, const StoreHeader& header)
{
    return fmt::format("Set up this host's store key ({}): {}. Back it up together with the state directory; without "
                       "it the state cannot be opened.\n",
                       nameOf(header.provider), describeStoreKeyLocation(state, header.provider, header.keyId));
}

} // namespace

Result<OpenedStoreKey> ensureStoreKey(const StoreKeyContext& context, StoreKeyRequest request,
                                      const std::function<void(std::string_view)>& announce)
{
    // The header decides where the key is; `request` matters only for a new one.
    if (auto header = TRY(loadStoreHeader(context.state.folder()))) {
        const StoreKey key = TRY(fetchStoreKey(context, header->provider, header->keyId));
        StoreKeyMaterial keys = TRY(openStoreKeySlot(*header, key));
        // Comes after the slot has opened, so the record stays as long as the header's key can't
        // be had.
        TRY(settlePendingKey(context, &header->keyId));
        return OpenedStoreKey{std::move(*header), std::move(keys)};
    }
    TRY(settlePendingKey(context, nullptr));
    OpenedStoreKey made = TRY(makeStoreKey(context, request));
    announce(setUpMessage(context.state, made.header));
    return made;
}

Result<KeyId> pendingKeyBinding(int stateFolder, std::span<const Byte, 16> nonce)
{
    // The file system is named in a way that lasts: a device number may be another after a power failure.
    const StateStamp stamp = TRY(korvo_host_state_stamp(stateFolder, StampKind::privateDirectory));
    // Eight bytes of file system, then eight of inode. A copy of the directory has another inode,
    // so the same nonce gives another id there.
    std::array<Byte, 16> place;
    storeLittleEndian(place.data(), stamp.fileSystem);
    storeLittleEndian(place.data() + 8, stamp.inode);
    const auto binding = digest<Sha256>(bindingLabel, Bytes(place), Bytes(nonce));
    KeyId id;
    std::copy_n(binding.begin(), id.size(), id.begin());
    return id;
}

Result<PendingStoreKey> parsePendingKey(int stateFolder, std::string_view text)
{
    std::array<Byte, 2 * longestPending> memory;
    Arena arena(memory);
    const auto record = json::read<PendingRecord>(text, arena);
    if (!record || record->version < 1 || record->version > 2)
        return Error::InvalidStateRecord;
    Nonce nonce;
    // A version 1 record is still read but never bound, with or without a nonce: a key that it
    // names is not removed, and settling ends with `StorePendingUnbound` unless that key is in
    // use.
    const bool hasNonce = record->version == 2 && record->nonce && readHex(*record->nonce, nonce);
    const bool bound = hasNonce && TRY(pendingKeyBinding(stateFolder, nonce)) == record->keyId;
    return PendingStoreKey{record->provider, record->keyId, bound};
}

} // namespace korvo::host
