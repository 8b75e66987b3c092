/*
 * Keeps a random identifier on disk together with the device and inode numbers of the state
 * directory and the lock file. While those numbers match, the stored identifier is returned;
 * otherwise a new one replaces it.
 */
#include "host/state/RelayInstance.h"

#include "base/PrivateFile.h"
#include "host/platform/ProcessRegistry.h"
#include "host/platform/StateEntries.h"
#include "host/store/StateFolder.h"

namespace korvo::host {
namespace {

constexpr const char* instanceFile = "host.relay-instance";
constexpr std::size_t boundSize = 32; // what the identifier belongs to, before it

} // namespace

Result<RelayInstanceId> loadRelayInstance(const StateFolder& state, int processLock, RandomSource& random)
{
    const StateStamp lock = TRY(korvo_host_state_stamp(processLock, StampKind::privateFile));
    const StateStamp directory = TRY(korvo_host_state_stamp(state.folder(), StampKind::privateDirectory));
    // Four numbers of 8 bytes fill the first 32, and the identifier takes the last 16: 48 bytes in
    // all.
    std::array<Byte, boundSize + 16> record;
    ByteWriter writer(record);
    for (const std::uint64_t part : {directory.fileSystem, directory.inode, lock.fileSystem, lock.inode})
        writer.bigEndian(part);
    const Bytes bound = Bytes(record).first<boundSize>();

    if (const auto found = TRY(readPrivateStateFile(state.folder(), instanceFile, record.size()))) {
        if (found->size() != record.size())
            return Error::InvalidStateRecord;
        // A record bound to other files isn't an error: control falls through to the draw below.
        if (std::ranges::equal(found->bytes().first(boundSize), bound))
            return RelayInstanceId::from(found->bytes().subspan(boundSize));
    }
    const RelayInstanceId instance{TRY(random.draw<16>())};
    // The writer stands at byte 32, just behind the bound part.
    writer.bytes(instance.bytes());
    // Stored before it is returned, so a caller never gets an identifier that the next call
    // wouldn't find.
    TRY(writeRecordFile(state.folder(), instanceFile, record, random));
    return instance;
}

Result<RelayInstanceId> loadRelayInstanceLocked(const StateFolder& state, RandomSource& random)
{
    const auto lock = korvo_host_processes_lock(state.folder());
    // A full disk keeps its own error; any other failure is reported as agents still running.
    if (!lock)
        return lock.error() == Error::StorageFull ? Error::StorageFull : Error::HostAgentsNotDrained;
    return loadRelayInstance(state, lock->get(), random);
}

} // namespace korvo::host
