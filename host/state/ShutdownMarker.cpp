/*
 * Makes a keyed digest over a stop and the stamp of the store's file, keeps it in a private record
 * and compares it later. A caller derives the key, computes the marker for the current state and
 * then either writes it or asks whether the recorded one is equal. If the file's identity, size or
 * times have changed in between, the two differ.
 */
#include "host/state/ShutdownMarker.h"

#include "base/Hash.h"
#include "base/PrivateFile.h"
#include "host/platform/StateEntries.h"
#include "host/store/SchemaSteps.h"

namespace korvo::host {
namespace {

constexpr const char* markerFile = "host.store-check";

} // namespace

Secret<32> shutdownMarkerKey(const StoreKeyMaterial& keys)
{
    // The label keeps this key apart from the sealing key it comes from. With another label,
    // markers written before would no longer match.
    return hmac<Sha256>(keys.sealingKey, "korvo host store v1 shutdown marker");
}

Result<std::optional<ShutdownMarker>> storeShutdownMarker(int stateFolder, const HostLifecycle& stop,
                                                          const Secret<32>& key)
{
    if (stop.phase == HostLifecyclePhase::dirty)
        return std::nullopt;
    // While either file exists, the database file alone may not hold the whole state, so its stamp
    // would prove too little. Even an empty one counts, as just the entry is looked for.
    for (const char* unsettled : {"host.sqlite-wal", "host.sqlite-journal"}) {
        const auto found = korvo_host_state_entry(stateFolder, unsettled);
        if (!found)
            return Error::StateDirectoryChanged;
        if (*found)
            return std::nullopt;
    }
    // Without O_NONBLOCK, opening a pipe put in this place would wait for a writer.
    const FileDescriptor store = openEntry(stateFolder, "host.sqlite", O_RDONLY | O_NONBLOCK);
    if (!store)
        return std::nullopt;
    const StateStamp stamp = TRY(korvo_host_state_stamp(store.get(), StampKind::privateFile));

    const std::string_view phase = stop.phase == HostLifecyclePhase::clean ? "clean" : "handoff";
    // Five 64-bit words leave no padding, so the 40 bytes hashed depend on these values alone, in
    // the machine's own byte order.
    const std::array<std::uint64_t, 5> stampWords = {stamp.fileSystem, stamp.inode, stamp.size,
                                                     static_cast<std::uint64_t>(stamp.modifiedNanoseconds),
                                                     static_cast<std::uint64_t>(stamp.changedNanoseconds)};
    return hmac<Sha256>(key, "korvo shutdown store v1", stop.host.text(), phase, schemaStep(currentSchemaVersion).tag,
                        stop.generation.text(),
                        Bytes(reinterpret_cast<const Byte*>(stampWords.data()), sizeof stampWords));
}

bool hasShutdownMarker(int stateFolder, const ShutdownMarker& marker)
{
    const auto recorded = readPrivateStateFile(stateFolder, markerFile, marker.bytes().size());
    return recorded && *recorded && equalInConstantTime((*recorded)->bytes(), marker);
}

Outcome writeShutdownMarker(int stateFolder, const ShutdownMarker& marker, RandomSource& random)
{
    return writeRecordFile(stateFolder, markerFile, marker, random);
}

} // namespace korvo::host
