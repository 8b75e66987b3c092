/*
 * Takes a state directory into use and gives it back. `openHostState` claims the place, looks for
 * unfinished work beside it, opens the directory, begins the process registry and judges how the
 * last run ended. While the store is being opened, `inspectStore` picks the depth of its check and
 * keeps a key for later. `markRunning` then writes the record of this run, and `recordStop`
 * rewrites it as ended. The order matters: `recordStop` refuses without a preceding `markRunning`,
 * and a run that never gets there leaves its first record for the next start to find.
 */
#include "host/state/HostState.h"

#include "base/Clock.h"
#include "base/LocalSocket.h"
#include "base/PrivateFile.h"
#include "host/platform/ProcessRegistry.h"
#include "host/platform/StateEntries.h"
#include "host/state/CopyMarkers.h"
#include "host/state/ErasureJournal.h"
#include "host/state/HostCreation.h"
#include "host/state/ShutdownMarker.h"

#include <thread>

namespace korvo::host {
namespace {

constexpr std::string_view longestSocketName = "/agent.sock";

// Does what can be done before the directory is opened or made: both records read here lie beside
// it, so a pending erasure or creation is refused without touching what is inside.
Result<StateClaim> claimPlace(const HostStateSettings& settings)
{
    StateClaim claim = TRY(StateClaim::take(settings.path));
    // Refused now instead of when a socket is bound. "/agent.sock" adds 11 characters to the path;
    // ending sessions needs no such room.
    if (settings.use == StateUse::serve && claim.path().size() + longestSocketName.size() > longestSocketPath)
        return Error::ListenerFailed;
    TRY(readStateErasureRecord(claim));
    TRY(verifyHostCreation(claim));
    return claim;
}

std::string missingKeyPath(const StateFolder& state, const StoreHeader& header)
{
    return header.provider == StoreKeyProvider::KeyFile ? describeStoreKeyLocation(state, header.provider, header.keyId)
                                                        : std::string();
}

// Whether the key of the store that is here can be had, before anything is changed.
Outcome checkStoreKey(const StateFolder& state, const RunStoreKeyHelper& runHelper, StateReport& report)
{
    // No header means there is no store yet, and so no key that could be missing.
    const auto header = TRY(loadStoreHeader(state.folder()));
    if (!header)
        return {};
    const auto key = fetchStoreKey({state, runHelper}, header->provider, header->keyId);
    if (key)
        return {};
    // Only a key kept in a file gives a path here; for other providers the report stays empty.
    if (key.error() == Error::StoreKeyMissing)
        report.missingKeyFile = missingKeyPath(state, *header);
    return key.error();
}

// Where this file or directory is the one of the record.
bool isRecorded(const StateStamp& stamp, std::optional<std::uint64_t> device, std::optional<std::uint64_t> inode)
{
    // An absent value equals no number, so a record without a device or inode never counts as a
    // match.
    return stamp.fileSystem == device && stamp.inode == inode;
}

Outcome stateStampMatches(int file, const HostLifecycle& run)
{
    const StateStamp stamp = TRY(korvo_host_state_stamp(file, StampKind::privateFile));
    return isRecorded(stamp, run.leaseDevice, run.leaseInode) ? Outcome() : Error::HostProcessLeaseChanged;
}

} // namespace

// Ignores the pointer, because begin and end work on one registry for the whole process.
// `registry_` is set only after a successful begin, so an end always has its begin.
void HostState::EndRegistry::operator()(ProcessRegistry*) const
{
    korvo_host_processes_end();
}

HostState::HostState(StateDirectory directory, const HostStateSettings& settings)
    : directory_(std::move(directory)), use_(settings.use), identityLocks_(settings.identityLocks)
{
}

HostState::~HostState() = default;

Result<HostState> openHostState(const HostStateSettings& settings, StateReport& report)
{
    StateClaim claim = TRY(claimPlace(settings));
    const Missing missing = settings.use == StateUse::serve ? Missing::create : Missing::refuse;
    HostState state(TRY(openStateDirectory(std::move(claim), missing, Agents::allowed)), settings);
    // `claim` was moved into the directory, so it is reached through its new owner.
    const StateClaim& place = state.directory_.claim;
    // Removed only now that the claim and the directory are held. The names inside the directory
    // and beside it have different prefixes, hence two sweeps.
    TRY(sweepStaleTemporaryFiles(state.folder().folder(), unfinishedRecordPrefix));
    TRY(sweepStaleTemporaryFiles(place.parent(), place.unfinishedPrefix()));

    TRY(checkStoreKey(state.folder(), settings.runHelper, report));
    TRY(state.openRegistry(settings));
    // Asked only of a host that others can reach, by relay or directly. It needs the registry's
    // lock, so it can't come before `openRegistry`.
    if (settings.use == StateUse::serve && (settings.relay || settings.directListener)) {
        const TakeOver takeOver = settings.directListener ? TakeOver::allowed : TakeOver::refused;
        TRY(checkHostCopyConflict(state.folder(), takeOver, state.registry_->lock.get(), systemRandom(),
                                  report.conflictingHost));
    }
    const char* const pin = std::getenv("KORVO_GIT_LFS_SHA256");
    if (settings.use == StateUse::serve && pin)
        state.gitLfs_.emplace(TRY(PinnedGitLfs::install(state.folder(), pin, systemRandom())));

    state.lastRun_ = TRY(readHostLifecycle(state.folder().folder()));
    // No record means a first start, which has neither an old lease to compare nor a host to lock.
    if (state.lastRun_)
        TRY(state.checkLastRun(report));
    if (settings.use == StateUse::endSessions)
        TRY(state.checkAnythingToEnd());
    return state;
}

Outcome HostState::openRegistry(const HostStateSettings& settings)
{
    Clock& clock = systemClock();
    // Monotonic, so setting the computer's clock neither shortens nor stretches the wait.
    const std::int64_t deadline =
        clock.monotonicNanoseconds() + std::chrono::nanoseconds(settings.patience).count();
    for (;;) {
        const Outcome begun = korvo_host_processes_begin(folder().folder(), folder().path());
        if (begun) {
            registry_.reset(korvo_host_processes_registry());
            return {};
        }
        if (begun.error() == Error::StorageFull)
            return Error::StorageFull;
        // Looked at after the attempt, so even a patience of zero gets one try. Besides a full
        // disk, which keeps its name, every failure ends up as this error.
        if (begun.error() != Error::Busy || clock.monotonicNanoseconds() >= deadline)
            return Error::HostAgentsNotDrained;
        std::this_thread::sleep_for(std::chrono::milliseconds(10)); // nothing tells when a lock is free
    }
}

// The record names the "host.processes" that the last host and its guardians held. Another one there now proves nothing
// about agents that may still run.
Outcome HostState::checkLastRun(StateReport& report)
{
    const StateStamp lease = TRY(korvo_host_state_stamp(registry_->lock.get(), StampKind::privateFile));
    const StateStamp directory = TRY(korvo_host_state_stamp(folder().folder(), StampKind::privateDirectory));
    // Copying a directory gives "host.processes" a new inode, while moving it within a file system
    // keeps the old one. So a moved directory isn't taken for a copy.
    const bool isCopy = !isRecorded(lease, lastRun_->leaseDevice, lastRun_->leaseInode);
    if (isCopy && lastRun_->phase != HostLifecyclePhase::clean) {
        const bool inPlace = isRecorded(directory, lastRun_->directoryDevice, lastRun_->directoryInode);
        // The directory's own stamp tells two cases apart. If it still fits, the lock file was
        // exchanged in place; if it doesn't, the whole directory was copied while its host ran. A
        // record without a directory inode can't tell, and gets the first answer.
        return !lastRun_->directoryInode || inPlace ? Error::HostProcessLeaseChanged : Error::HostCopyUnclean;
    }
    // Comes before the marker is written: a copy that is refused because its original runs must
    // stay unmarked.
    TRY(lockIdentity(lastRun_->host, report.runningFrom));
    return isCopy ? markCopyCheck(folder(), systemRandom()) : Outcome();
}

Outcome HostState::lockIdentity(const HostId& host, std::string& runningFrom)
{
    // `openHostState` may have locked this host already, and `markRunning` can be called more than
    // once.
    if (identityLock_ && identityLock_->host() == host)
        return {};
    // Lets go of another host's lock before the new one is sought; if that fails, none is held.
    identityLock_.reset();
    identityLock_.emplace(TRY(IdentityLock::acquire(identityLocks_, host, folder().path(), runningFrom)));
    return {};
}

Outcome HostState::checkAnythingToEnd()
{
    const auto hasStore = korvo_host_state_entry(folder().folder(), "host.sqlite");
    if (!hasStore)
        return Error::StateDirectoryChanged;
    if (*hasStore)
        return {};
    // An earlier run or a living guardian means that there may be sessions although the store is
    // gone. Saying "nothing to end" would then leave them running.
    if (lastRun_ || TRY(korvo_host_guardian_lives(folder().folder())))
        return Error::HostRecoveryRequired;
    nothingToEnd_ = true;
    return {};
}

Result<SchemaCheck> HostState::inspectStore(Database& database, const StoreKeyMaterial& keys)
{
    // Kept for `recordStop`, which gets no key material of its own.
    markerKey_ = shutdownMarkerKey(keys);
    SchemaCheck check = SchemaCheck::full;
    if (lastRun_) {
        const auto marker = TRY(storeShutdownMarker(folder().folder(), *lastRun_, *markerKey_));
        // The quick check needs a marker that fits the last run's record. Without a record or a
        // marker it stays at the full one.
        if (marker && hasShutdownMarker(folder().folder(), *marker))
            check = SchemaCheck::quick;
    }
    if (const auto creation = TRY(readHostCreationRecord(directory_.claim))) {
        // Read-only, because until the comparison is done this may be another host's store.
        const auto store = TRY(Store::open(database, Store::Access::readOnly));
        TRY(verifyHostCreationValues(*creation, *store, keys));
    }
    return check;
}

InspectStore HostState::storeInspector()
{
    return [this](Database& database, const StoreKeyMaterial& keys) { return inspectStore(database, keys); };
}

Outcome HostState::markRunning(const HostIdentity& identity, RandomSource& random)
{
    // Asked again here, where the identity is the one that the opened store really gave.
    if (const auto creation = TRY(readHostCreationRecord(directory_.claim)))
        TRY(checkCreationIdentity(*creation, identity));
    // Only satisfies the call: from here on the caller gets the error without the other copy's
    // directory.
    std::string runningFrom;
    TRY(lockIdentity(identity.identifier, runningFrom));

    const StateStamp lease = TRY(korvo_host_state_stamp(registry_->lock.get(), StampKind::privateFile));
    const StateStamp directory = TRY(korvo_host_state_stamp(folder().folder(), StampKind::privateDirectory));
    HostLifecycle run{
        .host = identity.identifier,
        .publicKey = {identity.publicKey},
        .generation = {TRY(random.draw<16>())},
        .leaseDevice = lease.fileSystem,
        .leaseInode = lease.inode,
        .directoryDevice = directory.fileSystem,
        .directoryInode = directory.inode,
    };
    TRY(writeHostLifecycle(folder().folder(), run, random));
    // Set only after the record is on disk. If writing failed, `recordStop` finds no run and
    // refuses.
    thisRun_ = std::move(run);
    return {};
}

Outcome HostState::recordStop(std::vector<core::IncarnationId> guardians, RandomSource& random)
{
    if (!thisRun_)
        return Error::InvalidState; // it never ran
    if (guardians.size() > mostIncarnations)
        return Error::GuardianRegistryFailed;
    // Ending sessions has failed if an agent is left, so nothing is written and the directory
    // still counts as running.
    if (use_ == StateUse::endSessions && !guardians.empty())
        return Error::HostAgentsNotDrained;
    TRY(folder().checkUnchanged());

    const int state = folder().folder();
    // Opened by name instead of using the descriptor held since the start: only the name shows
    // whether another file was put there. `O_NONBLOCK` keeps a FIFO of that name from blocking the
    // open.
    const FileDescriptor lease = openEntry(state, "host.processes", O_RDONLY | O_NONBLOCK);
    TRY(stateStampMatches(lease.get(), *thisRun_));
    if (guardians.empty()) {
        // From here on nobody else can take it: that no agent runs stays true until the record says so.
        registry_.reset();
        // Fails while anyone else still holds the lock, which means that an agent's keeper lives.
        // The record then keeps saying that the host runs.
        auto alone = korvo_host_processes_lock(state);
        if (!alone)
            return Error::HostAgentsNotDrained;
        directory_.processLock = *std::move(alone);
        // Checked a second time, as the file could have been exchanged between the first look and
        // the lock.
        TRY(stateStampMatches(directory_.processLock.get(), *thisRun_));
    }

    // Keeps the generation and stamps of this run; only the phase and the guardians change.
    HostLifecycle stop = *thisRun_;
    stop.phase = guardians.empty() ? HostLifecyclePhase::clean : HostLifecyclePhase::handoff;
    stop.incarnations = std::move(guardians);
    TRY(writeHostLifecycle(state, stop, random));

    // Only spares the next start some work, so nothing of it is a failure of this run.
    if (markerKey_) {
        // Computed from the record just written, because the next start computes it from what it
        // reads back as `lastRun_`. Computed from `thisRun_`, it would belong to another phase.
        const auto marker = storeShutdownMarker(state, stop, *markerKey_);
        if (marker && *marker)
            (void)writeShutdownMarker(state, **marker, random);
    }
    return {};
}

} // namespace korvo::host
