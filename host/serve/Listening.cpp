/*
 * Opens the host's sockets in the state directory, takes their files away again, and ends the
 * event loop after a request to stop. Both ways to open one clear the name, listen, and hand the
 * descriptor to a `ListeningSocket` that knows the name relative to the state folder. That object
 * keeps a pointer to the `StateFolder`, which therefore has to outlive it.
 */
#include "host/serve/Listening.h"

#include "host/platform/Signals.h"
#include "host/platform/StateEntries.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr const char* walledAgentsFolder = "agent";
constexpr const char* walledAgentsSocket = "agent/agent.sock";

} // namespace

Result<ListeningSocket> ListeningSocket::open(const StateFolder& folder, std::string name)
{
    // A Unix socket can't be bound to a path that exists, so the old file goes first.
    TRY(korvo_host_state_remove_socket(folder.folder(), name));
    FileDescriptor socket = TRY(korvo_host_listen(folder.path() + "/" + name));
    return ListeningSocket(folder, std::move(name), std::move(socket));
}

Result<ListeningSocket> ListeningSocket::openForWalledAgents(const StateFolder& folder)
{
    const int state = folder.folder();
    if (::mkdirat(state, walledAgentsFolder, 0700) != 0 && errno != EEXIST)
        return storageError(errno, Error::ListenerFailed);
    const FileDescriptor agents = openEntry(state, walledAgentsFolder, O_RDONLY | O_DIRECTORY);
    // `mkdirat` gives its mode only to a folder that it makes, so one that was there already is
    // stamped too.
    TRY(korvo_host_state_stamp(agents.get(), StampKind::privateDirectory));
    TRY(korvo_host_state_remove_socket(state, walledAgentsSocket));
    // Nobody calls it by its whole path, which may be too long for a socket.
    FileDescriptor socket = TRY(korvo_host_listen(fmt::format("/proc/self/fd/{}/agent.sock", agents.get())));
    return ListeningSocket(folder, walledAgentsSocket, std::move(socket));
}

ListeningSocket::~ListeningSocket()
{
    // A socket that was moved from has no folder, so the file goes only with the last holder.
    if (folder_)
        (void)korvo_host_state_remove_socket(folder_->folder(), name_); // the next start would remove it as well
}

bool hasFolderOfWalledAgents(const StateFolder& folder)
{
    return ::faccessat(folder.folder(), walledAgentsFolder, F_OK, AT_SYMLINK_NOFOLLOW) == 0;
}

// The socket has to go first, as only an empty folder can be removed.
void removeFolderOfWalledAgents(const StateFolder& folder)
{
    (void)korvo_host_state_remove_socket(folder.folder(), walledAgentsSocket); // of a run that was killed
    ::unlinkat(folder.folder(), walledAgentsFolder, AT_REMOVEDIR);
}

Result<std::unique_ptr<StopWatch>> StopWatch::begin(EventLoop& loop, std::int64_t grace)
{
    TRY(korvo_host_signals());
    auto stop = std::make_unique<StopWatch>();
    StopWatch* self = stop.get();
    stop->timer_ = loop.timer([&loop] { loop.stop(); });
    // Ending the watch lets only the first request set the deadline: with a grace of 5000, a
    // second one doesn't push it back. The callback points at the `StopWatch` itself, which stays
    // in place when its `unique_ptr` is moved.
    stop->watch_ = TRY(loop.watch(korvo_host_stop_descriptor(), Readiness::readable, [self, &loop, grace](Readiness) {
        self->watch_.end();
        self->timer_.at(loop.now() + grace);
    }));
    return stop;
}

} // namespace korvo::host
