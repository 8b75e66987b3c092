/*
 * Keeps the daemon's list of guardians and does everything the daemon wants of them. A handle
 * enters the list in one of two ways: Handles::start launches a guardian as our child, or request,
 * prove and adopt, in this order, take over one that an earlier daemon left. After that a guardian
 * is found by its process id: advance takes a new one through its gate, send gives it orders, and
 * reap finds out how its agent ended and drops the handle. One mutex guards the list.
 * korvo_host_guardian_authority_begin has to succeed first, since it takes the daemon's lock and
 * hooks these functions into the rest of the host.
 */
#include "host/process/guardian/GuardianHandles.h"

#include "host/platform/ErrorOutput.h"
#include "host/platform/Peers.h"
#include "host/platform/ProcessRegistry.h"
#include "host/process/Confinement.h"
#include "host/process/OwnProgram.h"
#include "host/process/Session.h"
#include "host/process/Spawn.h"
#include "host/process/guardian/GuardianCommand.h"
#include "host/process/guardian/GuardianMessage.h"
#include "host/process/guardian/HostAuthority.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <mutex>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using Operation = GuardianMessage::Operation;

// One guardian that this daemon has started or taken over.
struct Handle {
    // The key for finding the handle, and also the id of the session in which the agent runs.
    pid_t guardian;
    core::IncarnationId incarnation;
    // Goes into each order, and what the guardian says counts only when it names the same one.
    std::uint64_t epoch;
    FileDescriptor control; // nothing once it's lost; the files then tell what becomes of the guardian
    FileDescriptor gate;    // nothing once the agent was let run, or never will
    // Only a number to look up by; -1 once the start was cancelled.
    int connection;         // the agent's terminal or socket, which somebody else owns
    // A child's id can't be used again before we have waited for it, so it can be signalled
    // without asking the control connection.
    bool isOurChild = false;
    bool isStartSent = false;
    // No longer stands in the way of a new start of the same incarnation, and is left to
    // reapCancelled.
    bool isCancelled = false;
    bool isKilled = false; // its guardian was told to end it
    // From the guardian itself, or from the exit record when it was taken over.
    std::optional<int> exitStatus = {};
    GuardianKey key = {}; // of one that was taken over
};

// -1 without a registry, so calls with it fail instead of reaching some other folder.
int processes()
{
    const ProcessRegistry* registry = korvo_host_processes_registry();
    return registry ? registry->processes.get() : -1;
}

HostAuthority authority()
{
    const ProcessRegistry* registry = korvo_host_processes_registry();
    return HostAuthority(registry ? registry->authority.get() : -1);
}

// Whether the other end is still the same process of this user.
std::optional<pid_t> peerOf(int socket)
{
    const auto peer = korvo_host_peer_open(socket);
    if (!peer || peer->user != ::geteuid() || !korvo_host_peer_current(socket, *peer))
        return std::nullopt;
    return peer->process.id;
}

// Whether the guardian's id is still its own.
bool isThere(const Handle& handle)
{
    // A guardian that was taken over isn't our child, so its id could have gone to a stranger. It
    // counts as there only while the connection proves it, and no longer once `control` is lost.
    return handle.isOurChild || (handle.control && peerOf(handle.control.get()) == handle.guardian);
}

// `name` includes the equals sign: "HOME=" finds "/home/a" in "HOME=/home/a". The first match
// wins.
std::string valueOf(const std::vector<std::string>& environment, std::string_view name)
{
    for (const std::string& variable : environment)
        if (variable.starts_with(name))
            return variable.substr(name.size());
    return "";
}

class Handles final : public GuardianHandles {
public:
    Result<pid_t> start(const PreparedStart& start, const GuardianStart& guardian);
    Outcome add(Handle handle);
    bool has(const core::IncarnationId& incarnation);

    bool manages(pid_t guardian) override { return with(guardian, [](Handle&) { return true; }).value_or(false); }
    pid_t guardianOf(int terminal) override;
    Outcome send(pid_t guardian, GuardianAction action) override;
    Result<std::optional<int>> reap(pid_t guardian) override;

    GateState advance(pid_t guardian);
    void reapCancelled();
    bool remove(pid_t guardian);

    // What a task makes of the guardian's handle, or nothing for an unknown one.
    template <class Task>
    auto with(pid_t guardian, Task task) -> std::optional<std::invoke_result_t<Task, Handle&>>
    {
        // The task runs with the mutex held. It must not call a method that locks again, such as
        // remove or has, since std::mutex can't be locked twice by one thread.
        const std::lock_guard guard(mutex_);
        const auto found = std::ranges::find(handles_, guardian, &Handle::guardian);
        if (found == handles_.end())
            return std::nullopt;
        return task(*found);
    }

private:
    // For callers that hold the mutex already.
    Outcome requireRoom(const core::IncarnationId& incarnation) const;

    std::mutex mutex_; // of the list; never held while something is waited for
    std::vector<Handle> handles_;
};

Handles& handles()
{
    // One list for the whole process, made at its first use.
    static Handles all;
    return all;
}

bool holds(const std::vector<Handle>& handles, const core::IncarnationId& incarnation)
{
    return std::ranges::any_of(handles, [&](const Handle& handle) {
        // A cancelled start is only waiting to be collected, so it doesn't keep its incarnation
        // busy.
        return handle.incarnation == incarnation && !handle.isCancelled;
    });
}

bool Handles::has(const core::IncarnationId& incarnation)
{
    const std::lock_guard guard(mutex_);
    return holds(handles_, incarnation);
}

Outcome Handles::requireRoom(const core::IncarnationId& incarnation) const
{
    if (holds(handles_, incarnation))
        return Error::Busy;
    // Cancelled handles do count here, since their processes are still around.
    if (handles_.size() >= mostGuardians)
        return Error::SystemResources;
    return {};
}

Outcome Handles::add(Handle handle)
{
    const std::lock_guard guard(mutex_);
    TRY(requireRoom(handle.incarnation));
    handles_.push_back(std::move(handle));
    return {};
}

// Checks the request, builds the command line and the two socket pairs, and only then starts the
// guardian. What fails before that leaves no process behind, and the descriptors opened here close
// by themselves.
Result<pid_t> Handles::start(const PreparedStart& start, const GuardianStart& guardian)
{
    const auto incarnation = core::IncarnationId::fromHex(guardian.incarnation);
    const ProcessRegistry* registry = korvo_host_processes_registry();
    if (!incarnation || guardian.epoch == 0 || guardian.key.size() != GuardianKey().bytes().size() || !registry)
        return Error::InvalidArgument;
    // systemd sets INVOCATION_ID for what it runs, so its presence stands for running as a
    // service. An empty folder becomes "/", because the guardian refuses a path that isn't
    // absolute.
    const auto line = TRY(guardianCommandLine({.incarnation = *incarnation,
                                               .epoch = guardian.epoch,
                                               .isTerminal = start.connection == Connection::terminal,
                                               .keepsErrors = static_cast<bool>(start.errorsReading),
                                               .scope = std::getenv("INVOCATION_ID") != nullptr,
                                               .opensProgram = start.executable >= 0,
                                               .confinement = sessionConfinement().level,
                                               .confinementOption = guardian.confinementOption,
                                               .adoption = TRY(adoptionWindow(
                                                   std::getenv("KORVO_GUARDIAN_ADOPTION_SECONDS"))),
                                               .stateDirectory = registry->statePath,
                                               .folder = start.folder.empty() ? "/" : start.folder,
                                               .program = start.program,
                                               .home = valueOf(start.environment, "HOME="),
                                               .userHome = "",
                                               .arguments = start.arguments}));

    // A descriptor of its own for the guardian, so that its locks are its own too.
    const FileDescriptor directory = openEntry(registry->stateDirectory.get(), ".", O_RDONLY | O_DIRECTORY);
    std::array<int, 2> keys{};
    std::array<int, 2> gate{};
    if (!directory || ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, keys.data()) != 0)
        return Error::SystemResources;
    // Wrapped at once, so that no later return leaves them open.
    FileDescriptor control(keys[0]);
    const FileDescriptor guardianControl(keys[1]);
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, gate.data()) != 0)
        return Error::SystemResources;
    FileDescriptor ourGate(gate[0]);
    const FileDescriptor guardianGate(gate[1]);
    // Written before there is a guardian: the socket pair holds the key until it reads, so the key
    // never shows in the command line or the environment.
    TRY(writeAll(control.get(), guardian.key));

    // The position is the number that the descriptor gets in the guardian, so 0 to 2 are left at
    // -1 and the status pipe is 3. The order has to be that of GuardianPlace; the assertion below
    // notices a wrong count, but not two places that were swapped.
    const std::array descriptors{-1,
                                 -1,
                                 -1,
                                 start.statusWriting.get(),
                                 directory.get(),
                                 registry->processes.get(),
                                 guardianControl.get(),
                                 start.hostEnd.get(),
                                 start.programEnd.get(),
                                 guardianGate.get(),
                                 start.errors.get(),
                                 start.errorsReading.get(),
                                 start.credentialLock.get(),
                                 start.executable,
                                 guardian.project};
    static_assert(descriptors.size() == +GuardianPlace::count);

    // Held from the check to the new entry, or two starts of one incarnation could both find room.
    // Our copies of the guardian's ends close on return, so they don't hide that the guardian has
    // gone.
    const std::lock_guard guard(mutex_);
    TRY(requireRoom(*incarnation));
    const pid_t process = TRY(startOwnProgram(line, start.environment, descriptors));
    handles_.push_back({.guardian = process,
                        .incarnation = *incarnation,
                        .epoch = guardian.epoch,
                        .control = std::move(control),
                        .gate = std::move(ourGate),
                        .connection = start.hostEnd.get(),
                        .isOurChild = true});
    return process;
}

// 0 when nobody has this connection. The test for a negative number matters, because cancelled
// handles have -1 there and would match.
pid_t Handles::guardianOf(int terminal)
{
    const std::lock_guard guard(mutex_);
    const auto found = std::ranges::find(handles_, terminal, &Handle::connection);
    return found == handles_.end() || terminal < 0 ? 0 : found->guardian;
}

Outcome Handles::send(pid_t guardian, GuardianAction action)
{
    const auto sent = with(guardian, [&](Handle& handle) -> Outcome {
        const GuardianMessage order{.operation = Operation::signal,
                                    .incarnation = handle.incarnation,
                                    .epoch = handle.epoch,
                                    .action = action};
        // noPatience keeps a guardian that doesn't read from holding up the list. A connection
        // that failed once is given up for good.
        if (handle.control && !sendGuardianMessage(handle.control.get(), order, {}, noPatience))
            handle.control.reset();
        // Only counts when the order went out, since a failed one has just emptied `control`.
        handle.isKilled |= handle.control && action == GuardianAction::kill;
        // Its agent may have stopped it, and then it hears nothing.
        if (isThere(handle))
            ::kill(guardian, SIGCONT);
        // A guardian that is ending its agent can be gone before it hears the next word.
        return handle.control || handle.isKilled ? Outcome() : Error::SessionFailed;
    });
    // An unknown guardian gives the same error as one that can't be reached.
    return sent && *sent ? Outcome() : Error::SessionFailed;
}

// What the guardian has said of the agent's end, if anything.
void hear(Handle& handle)
{
    // Polls with no timeout, so this never waits. It's called with the mutex held.
    pollfd awaited{.fd = handle.control.get(), .events = POLLIN, .revents = 0};
    if (!handle.control || ::poll(&awaited, 1, 0) <= 0)
        return;
    const auto said = readGuardianMessage(handle.control.get(), noPatience);
    // Silence leaves things as they are, but a closed connection, another kind of message, or one
    // for another incarnation or epoch costs the guardian its connection. From then on the files
    // have to tell.
    if (said && said->operation == Operation::exited && said->incarnation == handle.incarnation &&
        said->epoch == handle.epoch)
        handle.exitStatus = said->status;
    else
        handle.control.reset();
}

// An agent whose guardian was killed may still be there, and goes first. True when nothing of it is left.
bool contain(const Handle& handle)
{
    // The seal in the lease is checked with the key that was kept from the takeover.
    if (!containAgent(processes(), handle.incarnation, handle.key))
        return false;
    // What an agent that has ended left behind keeps the session's id from being used again. Where somebody leads the
    // session, that is the guardian on its way out, or a stranger.
    const bool isLed = korvo_host_process_snapshot(handle.guardian).has_value();
    const Sweep left = sweepSession(handle.guardian, isLed ? 0 : SIGKILL);
    // Something that was found and just killed still gives false, so the caller has to come back
    // until a sweep finds nothing.
    return !left.found && !left.failed;
}

// True when our child is gone. Without a record of the end its agent may still be there, and goes first.
bool collect(pid_t guardian, bool hasRecord)
{
    siginfo_t ended{};
    // WNOWAIT leaves the dead child in place. Its id, which is the session's id too, thus can't go
    // to another process while the session is swept below.
    if (::waitid(P_PID, static_cast<id_t>(guardian), &ended, WEXITED | WNOHANG | WNOWAIT) != 0)
        return errno == ECHILD;
    // With WNOHANG, a zero id means that the child still runs.
    if (ended.si_pid == 0)
        return false;
    if (!hasRecord && !freezeAndKill(guardian))
        sweepSession(guardian, SIGKILL);
    // Only this frees the id, so it has to stay behind the sweep.
    return ::waitpid(guardian, nullptr, WNOHANG) == guardian;
}

// Gives the exit status once, nothing while the agent or its remains may still be there, and
// `ProviderExited` for a guardian that isn't in the list. The status is -1 when neither the
// guardian nor a record told it. Call it again as long as it gives nothing.
Result<std::optional<int>> Handles::reap(pid_t guardian)
{
    const auto ended = with(guardian, [&](Handle& handle) -> Result<std::optional<int>> {
        hear(handle);
        const GuardianStatus status = TRY(guardianStatus(processes(), handle.incarnation));
        if (status.state == GuardianState::live)
            return std::nullopt;
        // What the guardian has said itself counts: an agent without walls can write the same file.
        const int exitStatus = handle.exitStatus.value_or(status.exitStatus);
        // The record has to agree with the guardian. If that said 3 and the file says 0, the
        // result is 3, and the file isn't taken as proof that the agent is gone.
        const bool hasRecord = status.state == GuardianState::exited && status.exitStatus == exitStatus;
        // Our own child is waited for in any case. One that was taken over can't be, so without a
        // good record its session has to be shown empty.
        if (handle.isOurChild ? !collect(guardian, hasRecord) : !hasRecord && !contain(handle))
            return std::nullopt;
        return exitStatus;
    });
    if (!ended)
        return Error::ProviderExited;
    // Has to happen after with() has returned, because remove takes the mutex itself. An end that
    // isn't certain yet keeps the handle.
    if (*ended && **ended)
        remove(guardian);
    return *ended;
}

// One step of the start, without waiting: sends `start` once, looks for `ready`, and answers it
// with `run`. Call it again while it gives `waiting`. `failed` comes only once: the gate is closed
// by then, and a handle without a gate counts as open.
GateState Handles::advance(pid_t guardian)
{
    const auto state = with(guardian, [](Handle& handle) {
        if (!handle.gate)
            return GateState::open;
        const int gate = handle.gate.get();
        const auto send = [&](GateByte byte) {
            const char value = static_cast<char>(byte);
            // MSG_NOSIGNAL, because a guardian that is gone would otherwise end the daemon with
            // SIGPIPE.
            return ::send(gate, &value, 1, MSG_NOSIGNAL | MSG_DONTWAIT) == 1;
        };
        // The exchange marks it as sent before the try, so later calls go straight to the answer.
        if (!std::exchange(handle.isStartSent, true) && !send(GateByte::start)) {
            handle.gate.reset();
            return GateState::failed;
        }
        char answer = 0;
        const ssize_t size = ::recv(gate, &answer, 1, MSG_DONTWAIT);
        // Nothing has come yet. A size of 0, in contrast, means that the other end is closed, and
        // fails below.
        if (size < 0 && (errno == EAGAIN || errno == EINTR))
            return GateState::waiting;
        // The agent gets its word only after the guardian can be found by later daemons, or a
        // daemon that died in between would leave an agent nobody knows of.
        const bool runs = size == 1 && answer == static_cast<char>(GateByte::ready) && send(GateByte::run);
        // Closing is right in both cases: a byte already sent can still be read, and without one
        // the close itself stops the start.
        handle.gate.reset();
        return runs ? GateState::open : GateState::failed;
    });
    return state.value_or(GateState::open);
}

void Handles::reapCancelled()
{
    const std::lock_guard guard(mutex_);
    std::erase_if(handles_, [](const Handle& handle) {
        // Passed as if there were a record, so nothing is swept: a cancelled agent never got the
        // word to run.
        if (!handle.isCancelled || !collect(handle.guardian, true))
            return false;
        // One that was cancelled late has left its files. What can't be removed is found at the next start.
        (void)forgetGuardian(processes(), handle.incarnation).has_value();
        return true;
    });
}

// Only forgets. The guardian isn't signalled, but its control connection closes with the handle.
bool Handles::remove(pid_t guardian)
{
    const std::lock_guard guard(mutex_);
    return std::erase_if(handles_, [&](const Handle& handle) { return handle.guardian == guardian; }) != 0;
}

// Goes through the descriptor of the folder, as listenAsGuardian does, so that a long state path
// still fits into the address.
Result<FileDescriptor> connectTo(const core::IncarnationId& incarnation)
{
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::ranges::copy(fmt::format("/proc/self/fd/{}/{}", processes(), nameOf(incarnation, GuardianFile::socket)),
                      address.sun_path);
    FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    // A local connection stands at once, or the guardian has too many waiting.
    if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        return Error::Disconnected;
    return socket;
}

// A terminal, or the end of a socket with, maybe, the reading end of a pipe.
bool areExpected(const GuardianMessage& adopted)
{
    const auto kindOf = [&](std::size_t place) {
        struct stat status{};
        // 0 when fstat fails, which matches none of the kinds below.
        return ::fstat(adopted.descriptors[place].get(), &status) == 0 ? status.st_mode & S_IFMT : 0;
    };
    const int connection = adopted.descriptors[0].get();
    // A connection that can only be read or only be written is of no use to the daemon.
    if ((::fcntl(connection, F_GETFL) & O_ACCMODE) != O_RDWR)
        return false;
    if (adopted.isTerminal)
        return adopted.descriptors.size() == 1 && ::isatty(connection);
    return kindOf(0) == S_IFSOCK &&
           (adopted.descriptors.size() == 1 ||
            (kindOf(1) == S_IFIFO && (::fcntl(adopted.descriptors[1].get(), F_GETFL) & O_ACCMODE) == O_RDONLY));
}

Outcome makeNonBlocking(int file)
{
    // Adds to the flags that are there, since F_SETFL replaces them all.
    if (::fcntl(file, F_SETFL, ::fcntl(file, F_GETFL) | O_NONBLOCK) != 0)
        return Error::SystemResources;
    return {};
}

Result<std::size_t> countGuardians(int folder)
{
    // listGuardians wants the state directory as well, and that is the parent of the folder.
    const FileDescriptor stateDirectory = openEntry(folder, "..", O_RDONLY | O_DIRECTORY);
    return TRY(listGuardians(stateDirectory.get(), folder, false)).size();
}

} // namespace

// Works once per process: `Busy` afterwards. The authority is stored and the hooks are set only
// when this process may rule and has the daemon's lock, so a refused daemon can't start or control
// guardians through them.
Outcome korvo_host_guardian_authority_begin()
{
    ProcessRegistry* registry = korvo_host_processes_registry();
    if (!registry)
        return Error::InvalidState;
    if (registry->authority)
        return Error::Busy;
    const HostAuthority opened = TRY(HostAuthority::open(registry->stateDirectory.get()));
    // HostAuthority only borrows a descriptor, as authority() shows, so it gets its owner here and
    // is closed again on a refusal.
    FileDescriptor file(opened.file());
    if (!opened.mayRule(::getpid()) || !opened.lockAsDaemon())
        return Error::AccessDenied;
    registry->authority = std::move(file);
    korvo_host_launch_guardians_with([](const PreparedStart& start, const GuardianStart& guardian) {
        return handles().start(start, guardian);
    });
    korvo_host_control_guardians_with(&handles());
    korvo_host_count_guardians_with(countGuardians);
    return {};
}

Outcome korvo_host_guardian_retire_unavailable()
{
    return authority().retireGuardians() ? Outcome() : Error::AccessDenied;
}

Result<std::vector<core::IncarnationId>> korvo_host_guardian_list(bool dead)
{
    const ProcessRegistry* registry = korvo_host_processes_registry();
    if (!registry)
        return Error::InvalidState;
    return listGuardians(registry->stateDirectory.get(), registry->processes.get(), dead);
}

Result<std::vector<core::IncarnationId>> korvo_host_ended_guardians()
{
    return listEndedGuardians(processes());
}

// For a state directory given by the caller instead of the one in the registry.
Result<std::vector<core::IncarnationId>> korvo_host_offline_guardians(int stateDirectory)
{
    const FileDescriptor folder = openEntry(stateDirectory, "processes", O_RDONLY | O_DIRECTORY);
    if (folder)
        return listGuardians(stateDirectory, folder.get(), false);
    // errno is read first, before the second call can change it. A missing folder means no
    // guardians only if none is found to live in another way.
    if (errno != ENOENT || TRY(korvo_host_guardian_lives(stateDirectory)))
        return Error::GuardianRegistryFailed;
    return std::vector<core::IncarnationId>();
}

Result<GuardianStatus> korvo_host_guardian_status(const core::IncarnationId& incarnation)
{
    return guardianStatus(processes(), incarnation);
}

// Only a snapshot: the lock taken by the probe is gone on return. False also stands for an absent
// lease and for an error.
bool korvo_host_guardian_released(const core::IncarnationId& incarnation)
{
    const auto lease = probeLease(processes(), incarnation);
    return lease && lease->state == LeaseState::released;
}

Outcome korvo_host_guardian_forget(const core::IncarnationId& incarnation)
{
    // Without a registry there is nothing to forget, and that is a success.
    return korvo_host_processes_registry() ? forgetGuardian(processes(), incarnation) : Outcome();
}

Outcome korvo_host_guardian_contain(const core::IncarnationId& incarnation, const GuardianKey& key)
{
    return containAgent(processes(), incarnation, key);
}

// For waiting until the gate can be read. The handle still owns it, and advance or cancel closes
// it, so don't keep the number. -1 when there is no gate or no such guardian.
int korvo_host_spawn_gate(pid_t guardian)
{
    return handles().with(guardian, [](Handle& handle) { return handle.gate.get(); }).value_or(-1);
}

GateState korvo_host_spawn_advance(pid_t guardian)
{
    return handles().advance(guardian);
}

void korvo_host_spawn_cancel(pid_t guardian)
{
    handles().with(guardian, [](Handle& handle) {
        // Done even when the agent already runs: the caller's descriptor number may soon belong to
        // something else, and guardianOf must not find this guardian by it.
        handle.connection = -1;
        // The gate is gone, so there is no start left to stop. The handle stays an ordinary one,
        // for reap.
        if (!handle.gate)
            return false;
        // The agent waits there for its last word, and ends without it.
        handle.gate.reset();
        return handle.isCancelled = true;
    });
}

void korvo_host_spawn_reap_cancelled()
{
    handles().reapCancelled();
}

// The first of three steps of a takeover: finds the living guardian, connects, and names the epoch
// under which this daemon wants it. The claim that comes back owns the connection, so dropping it
// gives the takeover up.
Result<GuardianClaim> korvo_host_guardian_request(const core::IncarnationId& incarnation, std::uint64_t epoch)
{
    if (epoch == 0)
        return Error::InvalidArgument;
    if (handles().has(incarnation)) // a second claim would cost us the first one's connection
        return Error::Busy;
    if (TRY(korvo_host_guardian_status(incarnation)).state != GuardianState::live)
        return Error::SessionFailed;
    FileDescriptor socket = TRY(connectTo(incarnation));
    if (!peerOf(socket.get()))
        return Error::AccessDenied;
    TRY(sendGuardianMessage(socket.get(), {.operation = Operation::adopt,
                                           .incarnation = incarnation,
                                           .epoch = epoch,
                                           .daemon = ::getpid()}));
    return GuardianClaim{incarnation, epoch, std::move(socket)};
}

// The second step. The guardian has to prove first that it knows the key, and only then do we
// answer with a proof of our own.
Outcome korvo_host_guardian_prove(GuardianClaim& claim, const GuardianKey& key)
{
    const int socket = claim.socket.get();
    const auto guardian = peerOf(socket);
    auto message = TRY(readGuardianMessage(socket));
    if (message.operation == Operation::unsupported)
        return Error::UnsupportedVersion;
    // Both process ids, the epoch and the guardian's nonce go into the proof, so one made for
    // another connection or another claim doesn't match.
    ProofSubject subject{.purpose = ProofPurpose::challenge,
                         .value = claim.epoch,
                         .first = ::getpid(),
                         .second = guardian.value_or(0),
                         .data = message.nonce};
    if (!guardian || message.operation != Operation::challenge || message.incarnation != claim.incarnation ||
        message.epoch != claim.epoch || !authority().isGuardian(*guardian) ||
        !equalInConstantTime(guardianProof(key, subject), message.proof))
        return Error::AccessDenied;
    // The other purpose makes our proof differ from the guardian's, so neither can be sent back as
    // the answer to itself.
    subject.purpose = ProofPurpose::answer;
    message.operation = Operation::prove;
    std::ranges::copy(guardianProof(key, subject).bytes(), message.proof.begin());
    // Needed later by contain, if the guardian dies without a record.
    claim.key = key.copy();
    return sendGuardianMessage(socket, message);
}

// The last step: receives the agent's connection and enters the guardian in the list. The claim is
// taken by value, so on an error its socket and the received descriptors close.
Result<AdoptedAgent> korvo_host_guardian_adopt(GuardianClaim claim, std::optional<std::size_t> errorPlace)
{
    const auto guardian = peerOf(claim.socket.get());
    auto adopted = TRY(readGuardianMessage(claim.socket.get()));
    // The id in the message has to be that of the process at the other end.
    if (!guardian || adopted.operation != Operation::adopted || adopted.incarnation != claim.incarnation ||
        adopted.epoch != claim.epoch || adopted.guardian != *guardian || !areExpected(adopted))
        return Error::AccessDenied;
    FileDescriptor& connection = adopted.descriptors[0];
    TRY(makeNonBlocking(connection.get()));

    std::optional<int> exitStatus;
    // The agent can have ended while no daemon was there to hear it, and then the record has the
    // status.
    if (const auto status = TRY(korvo_host_guardian_status(claim.incarnation)); status.state == GuardianState::exited)
        exitStatus = status.exitStatus;
    Handle handle{.guardian = *guardian,
                  .incarnation = claim.incarnation,
                  .epoch = claim.epoch,
                  .control = std::move(claim.socket),
                  .gate = {},
                  .connection = connection.get()};
    handle.exitStatus = exitStatus;
    handle.key = std::move(claim.key);
    // Checks again under the mutex: since the request, another handle may have taken this
    // incarnation or the last room.
    TRY(handles().add(std::move(handle)));
    if (errorPlace && adopted.descriptors.size() > 1) // the agent is worth more than what it says there
        (void)listenToErrors(*errorPlace, std::move(adopted.descriptors[1])).has_value();
    // The caller now owns the connection, and the handle has kept only its number.
    return AdoptedAgent{*guardian, std::move(connection), adopted.isTerminal, exitStatus};
}

// Ends the agent without the guardian's help. The handle stays in the list, so reap still has to
// be called.
Outcome korvo_host_guardian_overrule(pid_t guardian)
{
    const auto killed = handles().with(guardian, [](const Handle& handle) {
        // Otherwise the signals could hit a stranger that has got the id since.
        if (!isThere(handle))
            return false;
        // As long as the guardian lives all that its agent has started can be found below it.
        if (!freezeAndKill(handle.guardian))
            sweepSession(handle.guardian, SIGKILL);
        // The guardian goes last, for the reason above.
        return ::kill(handle.guardian, SIGKILL) == 0;
    });
    return killed.value_or(false) ? Outcome() : Error::SessionFailed;
}

bool korvo_host_guardian_managed(pid_t guardian)
{
    return handles().manages(guardian);
}

// For waiting on the guardian's messages. The handle owns it and closes it when the connection
// fails, so ask again each time.
int korvo_host_guardian_control(pid_t guardian)
{
    return handles().with(guardian, [](Handle& handle) { return handle.control.get(); }).value_or(-1);
}

// Listens to the guardian only and doesn't look at the files, so nothing can also mean that the
// connection was lost. Unlike reap, it keeps the handle.
std::optional<int> korvo_host_guardian_exit_status(pid_t guardian)
{
    const auto status = handles().with(guardian, [](Handle& handle) {
        hear(handle);
        return handle.exitStatus;
    });
    return status.value_or(std::nullopt);
}

// Lets go of a guardian that goes on living, so that a later daemon can take it over.
Outcome korvo_host_guardian_detach(pid_t guardian)
{
    return handles().remove(guardian) ? Outcome() : Error::ProviderExited;
}

bool outlivesTheService(pid_t guardian)
{
    // Without a service manager nothing ends the guardian together with the daemon. With one, it
    // needs a control group of its own, since systemd by default stops a service by ending all
    // that is in its group.
    return !std::getenv("INVOCATION_ID") || controlGroupOf(guardian) != controlGroupOf(::getpid());
}

} // namespace korvo::host
