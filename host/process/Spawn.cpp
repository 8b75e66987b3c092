#include "host/process/Spawn.h"

#include "base/Secret.h"
#include "host/platform/ErrorOutput.h"
#include "host/platform/ProcessRegistry.h"
#include "host/platform/StateEntries.h"
#include "host/process/Confinement.h"
#include "host/process/Keeper.h"

#include <array>
#include <cerrno>
#include <fcntl.h>
#include <pty.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr int socketBuffer = 65'536;

GuardianLauncher launchGuardian = nullptr;

struct Ends {
    FileDescriptor host;
    FileDescriptor program;
};

Result<Ends> makeTerminal()
{
    FileDescriptor master(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC | O_NONBLOCK));
    const winsize size{.ws_row = 24, .ws_col = 80, .ws_xpixel = 0, .ws_ypixel = 0};
    if (!master || ::unlockpt(master.get()) != 0 || ::ioctl(master.get(), TIOCSWINSZ, &size) != 0)
        return Error::SystemResources;
    // By its master, as a path could lead to another system's terminals.
    FileDescriptor slave(::ioctl(master.get(), TIOCGPTPEER, O_RDWR | O_NOCTTY | O_CLOEXEC));
    if (!slave)
        return Error::SystemResources;
    return Ends{std::move(master), std::move(slave)};
}

Result<Ends> makeSockets()
{
    std::array<int, 2> ends{};
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()) != 0)
        return Error::SystemResources;
    Ends sockets{FileDescriptor(ends[0]), FileDescriptor(ends[1])};
    for (const int end : ends)
        for (const int buffer : {SO_SNDBUF, SO_RCVBUF})
            if (::setsockopt(end, SOL_SOCKET, buffer, &socketBuffer, sizeof socketBuffer) != 0)
                return Error::SystemResources;
    if (::fcntl(sockets.host.get(), F_SETFL, O_NONBLOCK) != 0)
        return Error::SystemResources;
    return sockets;
}

// While sessions are walled in, what has no guardian may only be a probe that walls itself in.
bool isAllowed(const ProgramStart& start)
{
    return start.scope && start.scope->variable == "HOME" && start.program == "/proc/self/exe" &&
           start.arguments.size() > 1 && start.arguments[1] == "confined-provider-probe";
}

Result<PreparedStart> prepare(const SessionStart& wanted, bool guarded)
{
    const ProgramStart& start = wanted.program;
    if (start.program.empty() || start.arguments.empty())
        return Error::InvalidArgument;
    if (start.scope && (start.scope->credentialHelper || !start.scope->credentialBroker.empty()))
        return Error::UnsupportedAccountAdapter;
    if (isSessionConfined() && !guarded && !isAllowed(start))
        return Error::PermissionDenied;
    struct stat executable;
    if (wanted.executable >= 0 && (::fstat(wanted.executable, &executable) != 0 || !S_ISREG(executable.st_mode)))
        return Error::InvalidArgument;

    PreparedStart prepared;
    prepared.environment = TRY(agentEnvironment({.connection = wanted.connection,
                                                 .scope = start.scope,
                                                 .confined = isSessionConfined(),
                                                 .packageRoot = wanted.packageRoot,
                                                 .serverPassword = start.serverPassword,
                                                 .terminalToken = wanted.terminalToken,
                                                 .agentVariables = start.agentVariables},
                                                ownEnvironment()));
    prepared.program = start.program;
    prepared.arguments = start.arguments;
    prepared.folder = start.folder;
    prepared.connection = wanted.connection;
    prepared.executable = wanted.executable;

    Ends ends = TRY(wanted.connection == Connection::terminal ? makeTerminal() : makeSockets());
    prepared.hostEnd = std::move(ends.host);
    prepared.programEnd = std::move(ends.program);
    std::array<int, 2> status{};
    if (::pipe2(status.data(), O_CLOEXEC | O_NONBLOCK) != 0)
        return Error::SystemResources;
    prepared.statusReading = FileDescriptor(status[0]);
    prepared.statusWriting = FileDescriptor(status[1]);

    if (start.scope && start.scope->holdCredentials) {
        auto lock = korvo_host_account_lock(start.scope->folder);
        if (!lock)
            return lock.error() == Error::Busy ? Error::AccountCredentialBusy : lock.error();
        prepared.credentialLock = std::move(*lock);
    }
    if (wanted.errorPlace && wanted.connection == Connection::stream)
        prepared.errors = TRY(listenToErrors(*wanted.errorPlace, guarded ? &prepared.errorsReading : nullptr));
    return prepared;
}

Result<pid_t> launchKept(const PreparedStart& start)
{
    const int end = start.programEnd.get();
    return startKept({.program = start.program,
                      .arguments = start.arguments,
                      .environment = start.environment,
                      .folder = start.folder,
                      .input = end,
                      .output = end,
                      .errors = start.connection == Connection::stream ? start.errors.get() : end,
                      .terminal = start.connection == Connection::terminal,
                      .status = start.statusWriting.get(),
                      .credentialLock = start.credentialLock.get(),
                      .executable = start.executable});
}

Result<Spawned> spawn(const SessionStart& wanted)
{
    PreparedStart prepared = TRY(prepare(wanted, false));
    const pid_t process = TRY(launchKept(prepared));
    return Spawned{process, std::move(prepared.hostEnd), std::move(prepared.statusReading)};
}

} // namespace

PreparedStart::~PreparedStart()
{
    for (std::string& variable : environment)
        wipe({reinterpret_cast<Byte*>(variable.data()), variable.size()});
}

Result<Spawned> korvo_host_spawn_stream(const ProgramStart& start)
{
    if (start.scope || !start.serverPassword.empty())
        return Error::InvalidArgument;
    return spawn({.program = start});
}

Result<Spawned> korvo_host_spawn_authenticated(const ProgramStart& start)
{
    if (start.scope || start.serverPassword.empty())
        return Error::InvalidArgument;
    return spawn({.program = start});
}

Result<Spawned> korvo_host_spawn_scoped(const ProgramStart& start)
{
    if (!start.scope)
        return Error::InvalidArgument;
    return spawn({.program = start});
}

Result<Spawned> korvo_host_spawn_account_login(const ProgramStart& start)
{
    if (!start.scope || !start.agentVariables.empty())
        return Error::InvalidArgument;
    return spawn({.program = start, .connection = Connection::signIn});
}

SpawnStatus korvo_host_spawn_status(int status)
{
    int reason = 0;
    const ssize_t size = ::read(status, &reason, sizeof reason);
    if (size == 0)
        return SpawnStatus::running;
    if (size < 0)
        return errno == EAGAIN || errno == EINTR ? SpawnStatus::undecided : SpawnStatus::failed;
    return reason == EMFILE || reason == ENFILE ? SpawnStatus::outOfDescriptors : SpawnStatus::failed;
}

Result<Spawned> korvo_host_spawn_session(const SessionStart& start)
{
    if (start.connection == Connection::signIn)
        return Error::InvalidArgument;
    if (!korvo_host_spawn_guarded())
        return spawn(start);
    if (!launchGuardian)
        return Error::GuardianRegistryFailed;
    PreparedStart prepared = TRY(prepare(start, true));
    const pid_t guardian = TRY(launchGuardian(prepared, start.guardian));
    return Spawned{guardian, std::move(prepared.hostEnd), std::move(prepared.statusReading)};
}

bool korvo_host_spawn_guarded()
{
    return korvo_host_processes_registry() != nullptr;
}

void korvo_host_launch_guardians_with(GuardianLauncher launcher)
{
    launchGuardian = launcher;
}

} // namespace korvo::host
