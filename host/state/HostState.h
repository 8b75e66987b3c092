#pragma once

#include "host/state/GitLfs.h"
#include "host/state/IdentityLock.h"
#include "host/state/Lifecycle.h"
#include "host/state/StateDirectory.h"
#include "host/store/HostStore.h"

#include <chrono>

// The one way from a configured path to a running daemon and back:
//
//     auto state = TRY(openHostState(settings, report));        // alone here, and not beside a copy of itself
//     auto store = TRY(openHostStore(state.folder(), {.inspect = state.storeInspector(), …}));
//     TRY(state.markRunning(store.identity));                   // before anything of a session is touched
//     …                                                         // recover, serve, close the store
//     TRY(state.recordStop(guardians));                         // unless it failed
//
// Without `recordStop` the directory stays marked as one whose host didn't end cleanly.
namespace korvo::host {

struct ProcessRegistry;

enum class StateUse : std::uint8_t {
    serve,       // a missing directory is made
    endSessions, // it must be there; only serves to bring every agent to its end
};

struct HostStateSettings {
    std::string path;
    StateUse use = StateUse::serve;
    bool relay = false;          // a relay is configured
    bool directListener = false; // other computers may connect straight to this one
    RunStoreKeyHelper runHelper; // as openHostStore gets it
    std::string identityLocks = identityLockFolder();

    // How long agents of an earlier daemon, which was killed, may take to let go.
    std::chrono::milliseconds patience{2000};
};

// What a person is told about a refusal besides its name.
struct StateReport {
    std::string runningFrom;     // `HostIdentityRunning`: the directory of the other copy, if it says
    std::string missingKeyFile;  // `StoreKeyMissing`: where it should be, for a key kept in a file
    std::string conflictingHost; // `HostCopyConflict`: the host's identifier, if the marker has it
};

// Everything that the daemon holds of its state directory. It lets go in the reverse order.
class HostState {
public:
    HostState(HostState&&) noexcept = default;
    HostState& operator=(HostState&&) = delete;
    ~HostState();

    const StateFolder& folder() const { return directory_.folder; }

    // How the last run left the directory; nothing on the first start.
    const std::optional<HostLifecycle>& lastRun() const { return lastRun_; }

    // There is no store, so no session to end: the caller is done.
    bool nothingToEnd() const { return nothingToEnd_; }

    const PinnedGitLfs* gitLfs() const { return gitLfs_ ? &*gitLfs_ : nullptr; }

    // For `HostStoreSettings::inspect`: spares a store that is as its clean stop left it the check of every page, and
    // refuses one that was put in the place of the host that was created here (`HostCreationChanged`). It remembers a
    // key, so this object must stay where it is as long as the store is being opened.
    InspectStore storeInspector();

    // Marks the directory as in use by this host, and takes the host's lock on this computer if nobody has. Called
    // again after recovery. `UnsafeStateFile`, `HostCreationChanged`, `HostIdentityRunning`.
    Outcome markRunning(const HostIdentity& identity, RandomSource& random = systemRandom());

    // Once nothing of the store is open any more: says how this run ended, with the guardians that still keep agents.
    // `HostAgentsNotDrained` when there should be none, `HostProcessLeaseChanged` or `StateDirectoryChanged` when
    // somebody replaced what lies here; then the directory stays marked as in use.
    Outcome recordStop(std::vector<core::IncarnationId> guardians, RandomSource& random = systemRandom());

private:
    friend Result<HostState> openHostState(const HostStateSettings& settings, StateReport& report);

    struct EndRegistry {
        void operator()(ProcessRegistry* registry) const;
    };

    HostState(StateDirectory directory, const HostStateSettings& settings);
    Outcome openRegistry(const HostStateSettings& settings);
    Outcome checkLastRun(StateReport& report);
    Outcome lockIdentity(const HostId& host, std::string& runningFrom);
    Outcome checkAnythingToEnd();
    Result<SchemaCheck> inspectStore(Database& database, const StoreKeyMaterial& keys);

    StateDirectory directory_;
    StateUse use_;
    std::string identityLocks_;
    std::unique_ptr<ProcessRegistry, EndRegistry> registry_;
    std::optional<IdentityLock> identityLock_;
    std::optional<PinnedGitLfs> gitLfs_;
    std::optional<HostLifecycle> lastRun_;
    std::optional<HostLifecycle> thisRun_; // as `markRunning` wrote it
    std::optional<Secret<32>> markerKey_;
    bool nothingToEnd_ = false;
};

// `report` is filled where the error's text needs more than the path.
Result<HostState> openHostState(const HostStateSettings& settings, StateReport& report);

} // namespace korvo::host
