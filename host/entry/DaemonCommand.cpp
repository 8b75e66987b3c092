/*
 * Runs the host for one state directory, from its command line to its exit status. runDaemon turns
 * down unreadable arguments, missing services, unusable pins and confinement that can't be had
 * before serve settles limits and signals and opens the state. One StartupFailure travels along:
 * openHostState and the notices get to it, and fail words its report from it when an Outcome
 * carries an error. The notices refer to serve's own variables, so those have to outlive the
 * daemon.
 */
#include "host/entry/DaemonCommand.h"

#include "base/HostFolder.h"
#include "host/entry/DaemonArguments.h"
#include "host/entry/StartupFailure.h"
#include "host/entry/Usage.h"
#include "host/platform/Log.h"
#include "host/platform/Release.h"
#include "host/platform/Resources.h"
#include "host/platform/Signals.h"
#include "host/process/Confinement.h"
#include "host/process/StoreKeyRun.h"
#include "host/process/guardian/GuardianHandles.h"
#include "host/process/guardian/Walls.h"
#include "host/provider/programs/ProgramSearch.h"
#include "host/serve/Daemon.h"
#include "host/serve/IncompatibleState.h"
#include "host/serve/Listening.h"

#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// Apart from the 1 that a failed start returns, so that a caller can tell a command line that
// wasn't understood.
constexpr int wrongUsage = 2;

// The same in every language, like all that is said of walls.
constexpr std::string_view openToNamedServices =
    "korvo-host: before Linux 6.12, confined agents still reach services that listen under a name without a file, such "
    "as the display\n";

// Each client takes one, besides the host's own. With far fewer the start would end wherever it needs the next one, and
// blame something else.
constexpr rlim_t fewestFiles = 256;

// Nobody may be listening any more, which is no reason to stop.
void tell(std::string_view text)
{
    (void)writeAll(STDOUT_FILENO, asBytes(text));
}

// Reads the header again from the state folder, since the notice's own argument isn't used.
// Without a readable header it says nothing, and the start goes on.
void tellOfNewKey(const Texts& texts, const StateFolder& state)
{
    const auto header = loadStoreHeader(state.folder());
    if (!header || !*header)
        return;
    const auto& [provider, keyId] = std::tie((*header)->provider, (*header)->keyId);
    tell(texts.say(Message::storeKeyMade, {korvo::nameOf(provider), describeStoreKeyLocation(state, provider, keyId)}));
    if (provider == StoreKeyProvider::KeyFile)
        tell(texts[Message::storeKeyInFile]);
}

// Ties the end of logging to a scope, so that each early return of serve by TRY ends it too.
struct LogThread {
    LogThread() { korvo_host_log_begin(); }
    ~LogThread() { korvo_host_log_end(); }
};

// Nothing of the daemon is left when this returns.
Outcome serveUntilStopped(HostState& state, const DaemonOptions& options, const DaemonNotices& notices)
{
    // A local, so that its destructor has run before serve lets refuseAll answer in its place or
    // lists the guardians, also when start fails.
    Daemon daemon(state, options, notices);
    TRY(daemon.start());
    return daemon.run();
}

// The store is another version's. The person is told now, clients as long as the host is left running.
Outcome refuseAll(const StateFolder& folder, const SchemaFormat& stored, const Texts& texts, StartupFailure& failure)
{
    // Both versions have to be set before reportOf, which otherwise calls the storage unreadable
    // instead of newer.
    failure.storedFormat = stored.version;
    failure.supportedFormat = currentSchemaVersion;
    (void)writeAll(STDERR_FILENO, asBytes(reportOf(texts, Error::IncompatibleHostState, failure)));
    // Its Outcome becomes serve's, so a refusal that ends in order exits with 0.
    return answerIncompatibleState(folder, {.stateDirectory = failure.stateDirectory,
                                            .storedFormat = stored.version,
                                            .supportedFormat = currentSchemaVersion,
                                            .hostVersion = hostVersion});
}

// Before anything is touched: a host that was to end with its parent must not outlive it.
Outcome watchParent(const DaemonOptions& options)
{
    TRY(korvo_host_signals());
    // Without the option there is no parent to watch, and only the signals are set up.
    if (options.exitWithParent && !korvo_host_exit_with_parent(*options.exitWithParent))
        return Error::ParentWatchFailed;
    return {};
}

Outcome settleLimits()
{
    rlimit files{};
    // The policy comes first, so that the limit read here is the one it leaves behind.
    if (!korvo_resource_policy() || ::getrlimit(RLIMIT_NOFILE, &files) != 0)
        return Error::SystemResources;
    // The soft limit counts, as that is what the system enforces: 255 is refused, 256 is enough.
    return files.rlim_cur < fewestFiles ? Error::ProcessFdQuotaExceeded : Outcome();
}

Outcome serve(const DaemonOptions& options, const Texts& texts, StartupFailure& failure)
{
    TRY(settleLimits());
    TRY(watchParent(options));
    // Declared before the HostState and so destroyed after it, which lets closing the state still
    // log.
    const LogThread log;
    const HostStateSettings settings{
        .path = options.stateDirectory,
        .relay = options.relay.has_value(),
        .directListener = options.listener.has_value(),
        .runHelper = runStoreKeyProgram,
    };
    HostState state = TRY(openHostState(settings, failure.state));

    // Set by the notice while the daemon starts or runs, and read once it is gone.
    std::optional<SchemaFormat> unknownFormat;
    const DaemonNotices notices{
        .storeKeyMade = [&](std::string_view) { tellOfNewKey(texts, state.folder()); },
        .lastRunUnclean = [&] { (void)writeAll(STDERR_FILENO, asBytes(texts[Message::lastRunUnclean])); },
        .serving =
            [&](const HostId&) {
                // From here on an error is no failed start any more, and explain words it as a
                // stop that went wrong.
                failure.hasServed = true;
                tell(startLine(texts, options));
            },
        .unknownFormat = [&](const SchemaFormat& stored) { unknownFormat = stored; },
    };
    const Outcome served = serveUntilStopped(state, options, notices);
    // Looked at before served, whose error TRY would otherwise return, leaving clients without
    // refuseAll's answer.
    if (unknownFormat)
        return refuseAll(state.folder(), *unknownFormat, texts, failure);
    TRY(served);
    // Listed only after the daemon is gone. While a guardian is left, the walled agents' folder
    // stays. The list is checked before it is moved into recordStop.
    auto guardians = TRY(korvo_host_guardian_list());
    if (guardians.empty())
        removeFolderOfWalledAgents(state.folder());
    return state.recordStop(std::move(guardians));
}

// Sessions are promised walls only where they can be built. Gives back why they can't, the same in every language.
std::string_view settleConfinement(const DaemonOptions& options)
{
    // An empty result means that the start may go on. Without confinement nothing is tried out,
    // and project is refused before any wall is.
    switch (options.sessionConfinement) {
    case SessionConfinement::none: return {};
    case SessionConfinement::project: return "project needs macOS; use state or none";
    case SessionConfinement::state: break;
    }
    // The level is asked for only once walls could be built, and for the final state directory.
    if (tryWalls() && korvo_host_session_confinement_level(options.stateDirectory, 1))
        return {};
    return "needs bubblewrap and user namespaces, and this system does not offer them";
}

// The reason has to read on from the option's name, as in "--session-confinement needs bubblewrap
// and user namespaces".
int refuseConfinement(std::string_view reason)
{
    const std::string report = fmt::format("korvo-host: --session-confinement {}; nothing was started ({})\n", reason,
                                           errorName(Error::SessionConfinementUnavailable));
    (void)writeAll(STDERR_FILENO, asBytes(report));
    return 1;
}

} // namespace

int runDaemon(std::span<const std::string_view> words, const Texts& texts)
{
    auto arguments = readDaemonArguments(words);
    if (!arguments) {
        (void)writeAll(STDERR_FILENO, asBytes(agentHint(texts) + usageText(texts)));
        return wrongUsage;
    }
    DaemonOptions& options = arguments->options;
    // The options are checked before makeHostFolder, so that a command line that can't work leaves
    // no folder behind.
    if (const std::string_view missing = missingService(options); !missing.empty())
        return failNotInThisBuild(texts, missing);
    // Only tells whether the pins can be used; the result itself is dropped here.
    if (const auto pinned = ExecutablePins::of(options.providerPins); !pinned)
        return fail(texts, pinned.error());
    if (arguments->defaultStateDirectory) {
        auto made = makeHostFolder();
        if (!made)
            return fail(texts, made.error());
        options.stateDirectory = std::move(*made);
    }

    // Needs options.stateDirectory, so it comes after the default folder is filled in.
    if (const std::string_view reason = settleConfinement(options); !reason.empty())
        return refuseConfinement(reason);
    // A warning and no refusal: the walls hold for all else that they cover, and the start goes
    // on.
    if (isSessionConfined() && !canLeaveNamedServices())
        (void)writeAll(STDERR_FILENO, asBytes(openToNamedServices));

    ::umask(077);
    // Made once the directory is final, because the report and fail's search for unsafe files both
    // go by this path.
    StartupFailure failure{.stateDirectory = options.stateDirectory};
    const Outcome served = serve(options, texts, failure);
    return served ? 0 : fail(texts, served.error(), failure);
}

} // namespace korvo::host
