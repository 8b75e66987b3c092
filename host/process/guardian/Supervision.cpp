#include "host/process/guardian/Supervision.h"

#include "base/Random.h"
#include "host/platform/Peers.h"
#include "host/platform/StateEntries.h"
#include "host/process/Session.h"
#include "host/process/guardian/GuardianFiles.h"
#include "host/process/guardian/GuardianMessage.h"
#include "host/process/guardian/Walls.h"

#include <cerrno>
#include <poll.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <sys/signalfd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Operation = GuardianMessage::Operation;

constexpr int killed = 128 + SIGKILL;

bool holdsBytes(const FileDescriptor& file)
{
    int size = 0;
    return file && ::ioctl(file.get(), FIONREAD, &size) == 0 && size > 0;
}

class Supervision {
public:
    explicit Supervision(GuardedAgent guarded);

    int watchAgent();                 // until it must end or has ended
    void recordExit(int status);
    void waitForReader(int status); // until a daemon has read what the agent still said

private:
    struct Claim {
        FileDescriptor socket;
        Clock::time_point until; // to say what it wants
    };

    bool isPending() const { return holdsBytes(guarded_.connection) || holdsBytes(guarded_.errors); }
    bool isOwnMessage(const GuardianMessage& message) const
    {
        return message.incarnation == guarded_.command.incarnation;
    }
    GuardianMessage message(Operation operation) const
    {
        return {.operation = operation, .incarnation = guarded_.command.incarnation, .epoch = epoch_};
    }

    bool turn(std::optional<Clock::duration> atMost = {}); // false when the agent must end
    Clock::time_point nextDeadline() const;
    bool checkDirectory();
    bool isDirectoryCurrent() const;

    void takeSignals();
    void reap();
    int endAgent();

    void obeyDaemon();
    void obey(GuardianAction action);
    void loseDaemon();
    void tellExit();

    void acceptClaim();
    void answerClaim();
    Outcome handOver(FileDescriptor socket);

    GuardedAgent guarded_;
    std::uint64_t epoch_;
    pid_t daemon_;
    FileDescriptor changes_; // of the folders that the guardian can be found by
    std::optional<Claim> claim_;

    Clock::time_point directoryCheck_ = Clock::now() + 10s;
    std::optional<Clock::time_point> adoptionEnd_;
    bool stopped_ = false;
    bool killed_ = false;
    bool discarded_ = false;
    std::optional<int> status_;
};

Supervision::Supervision(GuardedAgent guarded)
    : guarded_(std::move(guarded)), epoch_(guarded_.command.epoch), daemon_(guarded_.daemon),
      changes_(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC))
{
    for (const int folder : {guarded_.stateDirectory.get(), guarded_.processes.get()})
        ::inotify_add_watch(changes_.get(), fmt::format("/proc/self/fd/{}", folder).c_str(),
                            IN_DELETE_SELF | IN_MOVE_SELF | IN_ONLYDIR);
}

int Supervision::watchAgent()
{
    reap(); // its end may have come before the signals were looked at
    while (!status_ && !killed_)
        if (!turn())
            return endAgent();
    return status_.value_or(killed);
}

// The agent gets a moment to end by itself.
int Supervision::endAgent()
{
    discarded_ = true;
    sweepSession(::getpid(), SIGTERM, isWallProgram);
    const auto end = Clock::now() + 500ms;
    for (reap(); !status_ && Clock::now() < end; reap())
        ::poll(nullptr, 0, 10);
    return status_.value_or(killed);
}

void Supervision::recordExit(int status)
{
    const auto end = Clock::now() + guarded_.command.adoption;
    while (isDirectoryCurrent() && !writeExitRecord(guarded_.processes.get(), guarded_.command.incarnation, status)) {
        takeSignals();
        if (stopped_ || Clock::now() >= end)
            return;
        ::poll(nullptr, 0, 100);
    }
}

void Supervision::waitForReader(int status)
{
    status_ = status;
    tellExit();
    while (!discarded_ && !stopped_ && isPending())
        if (!turn(20ms))
            return;
}

bool Supervision::turn(std::optional<Clock::duration> atMost)
{
    if (Clock::now() >= directoryCheck_ && !checkDirectory())
        return false;
    if (adoptionEnd_ && Clock::now() >= *adoptionEnd_)
        return false;

    pollfd awaited[] = {{guarded_.signals, POLLIN, 0},
                        {changes_.get(), POLLIN, 0},
                        {guarded_.control.get(), POLLIN, 0},
                        {guarded_.listener.get(), static_cast<short>(claim_ ? 0 : POLLIN), 0},
                        {claim_ ? claim_->socket.get() : -1, POLLIN, 0}};
    auto left = std::max(nextDeadline() - Clock::now(), Clock::duration::zero());
    if (atMost)
        left = std::min(left, *atMost);
    if (::poll(awaited, std::size(awaited), static_cast<int>(std::chrono::ceil<std::chrono::milliseconds>(left).count())) < 0)
        return errno == EINTR;

    if (awaited[0].revents)
        takeSignals();
    if (awaited[1].revents) {
        std::array<char, 4096> events;
        while (::read(changes_.get(), events.data(), events.size()) > 0) {
        }
        directoryCheck_ = Clock::now();
    }
    if (awaited[2].revents)
        obeyDaemon();
    if (awaited[3].revents)
        acceptClaim();
    if (awaited[4].revents)
        answerClaim();
    else if (claim_ && Clock::now() >= claim_->until)
        claim_.reset();
    return !stopped_;
}

Clock::time_point Supervision::nextDeadline() const
{
    auto next = directoryCheck_;
    if (adoptionEnd_)
        next = std::min(next, *adoptionEnd_);
    if (claim_)
        next = std::min(next, claim_->until);
    return next;
}

bool Supervision::checkDirectory()
{
    if (guarded_.authority.isRetired() && !guarded_.control)
        return false;
    const auto now = Clock::now();
    directoryCheck_ = now + (guarded_.control ? 10s : 1s);
    // The next daemon may still be looking through a large store.
    const auto ruler = guarded_.control ? std::nullopt : guarded_.authority.daemon();
    if (ruler && guarded_.authority.mayRule(*ruler))
        adoptionEnd_ = now + guarded_.command.adoption;
    return isDirectoryCurrent();
}

bool Supervision::isDirectoryCurrent() const
{
    struct stat named;
    struct stat open;
    const int directory = guarded_.stateDirectory.get();
    return ::lstat(guarded_.command.stateDirectory.c_str(), &named) == 0 && ::fstat(directory, &open) == 0 &&
           named.st_dev == open.st_dev && named.st_ino == open.st_ino &&
           korvo_host_fd_matches_entry(directory, "processes", guarded_.processes.get()) &&
           korvo_host_fd_matches_entry(guarded_.processes.get(),
                                       nameOf(guarded_.command.incarnation, GuardianFile::lease), guarded_.lease.get());
}

void Supervision::takeSignals()
{
    signalfd_siginfo signal{};
    while (::read(guarded_.signals, &signal, sizeof signal) == sizeof signal)
        stopped_ |= signal.ssi_signo != SIGCHLD;
    reap();
}

// Its orphans fall to the guardian too.
void Supervision::reap()
{
    int status = 0;
    for (pid_t ended; (ended = ::waitpid(-1, &status, WNOHANG)) > 0;)
        if (ended == guarded_.agent)
            status_ = exitStatusOf(status);
}

void Supervision::loseDaemon()
{
    guarded_.control.reset();
    daemon_ = 0;
    const auto now = Clock::now();
    adoptionEnd_ = now + guarded_.command.adoption;
    directoryCheck_ = std::min(directoryCheck_, now + 1s);
}

void Supervision::obeyDaemon()
{
    const auto order = readGuardianMessage(guarded_.control.get());
    if (!order || order->operation != Operation::signal || !isOwnMessage(*order) || order->epoch != epoch_ ||
        guarded_.authority.daemon() != daemon_)
        loseDaemon();
    else
        obey(order->action);
}

void Supervision::obey(GuardianAction action)
{
    switch (action) {
    case GuardianAction::interrupt:
        if (guarded_.command.isTerminal)
            (void)korvo_host_interrupt(guarded_.connection.get()).has_value();
        else
            sweepSession(::getpid(), SIGINT, isWallProgram);
        break;
    case GuardianAction::stop: sweepSession(::getpid(), SIGTERM, isWallProgram); break;
    case GuardianAction::hangup: sweepSession(::getpid(), SIGHUP, isWallProgram); break;
    case GuardianAction::kill: killed_ = true; break;
    case GuardianAction::discard: killed_ = discarded_ = true; break;
    }
}

void Supervision::tellExit()
{
    if (!guarded_.control)
        return;
    GuardianMessage exited = message(Operation::exited);
    exited.status = *status_;
    if (!sendGuardianMessage(guarded_.control.get(), exited))
        loseDaemon();
}

void Supervision::acceptClaim()
{
    FileDescriptor socket(::accept4(guarded_.listener.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
    const auto peer = korvo_host_peer_open(socket.get());
    if (peer && peer->user == ::geteuid())
        claim_ = Claim{std::move(socket), Clock::now() + 500ms};
}

void Supervision::answerClaim()
{
    (void)handOver(std::move(claim_->socket)).has_value(); // who is refused loses the connection, and nobody notices
    claim_.reset();
}

// A daemon must be the one that holds the authority, and know the key.
Outcome Supervision::handOver(FileDescriptor socket)
{
    const auto peer = korvo_host_peer_open(socket.get());
    const auto adopt = readGuardianMessage(socket.get());
    if (!adopt && adopt.error() == Error::UnsupportedVersion)
        return sendGuardianMessage(socket.get(), message(Operation::unsupported));
    if (!adopt || !peer || adopt->operation != Operation::adopt || !isOwnMessage(*adopt) || adopt->epoch <= epoch_ ||
        adopt->daemon != peer->process.id || !guarded_.authority.isRuledBy(adopt->daemon))
        return Error::AccessDenied;

    GuardianMessage challenge = message(Operation::challenge);
    challenge.epoch = adopt->epoch;
    challenge.nonce = TRY(systemRandom().draw<32>());
    ProofSubject subject{.purpose = ProofPurpose::challenge,
                         .value = adopt->epoch,
                         .first = adopt->daemon,
                         .second = ::getpid(),
                         .data = challenge.nonce};
    std::ranges::copy(guardianProof(guarded_.key, subject).bytes(), challenge.proof.begin());
    TRY(sendGuardianMessage(socket.get(), challenge));

    const auto answer = TRY(readGuardianMessage(socket.get()));
    subject.purpose = ProofPurpose::answer;
    if (answer.operation != Operation::prove || !isOwnMessage(answer) || answer.epoch != adopt->epoch ||
        answer.nonce != challenge.nonce || !equalInConstantTime(guardianProof(guarded_.key, subject), answer.proof) ||
        !korvo_host_peer_current(socket.get(), *peer) || !guarded_.authority.isRuledBy(adopt->daemon))
        return Error::AccessDenied;

    GuardianMessage adopted = message(Operation::adopted);
    adopted.epoch = adopt->epoch;
    adopted.guardian = ::getpid();
    adopted.agent = guarded_.agent;
    adopted.isTerminal = guarded_.command.isTerminal;
    std::vector<int> descriptors{guarded_.connection.get()};
    if (guarded_.errors)
        descriptors.push_back(guarded_.errors.get());
    TRY(sendGuardianMessage(socket.get(), adopted, descriptors));

    guarded_.control = std::move(socket);
    epoch_ = adopt->epoch;
    daemon_ = adopt->daemon;
    adoptionEnd_.reset();
    if (status_)
        tellExit();
    return {};
}

} // namespace

sigset_t guardianSignals()
{
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGCHLD, SIGTERM, SIGHUP, SIGINT})
        sigaddset(&signals, signal);
    return signals;
}

int superviseAgent(GuardedAgent guarded)
{
    Supervision supervision(std::move(guarded));
    const int status = supervision.watchAgent();
    killSession();
    supervision.recordExit(status);
    supervision.waitForReader(status);
    return status;
}

} // namespace korvo::host
