/*
 * Keeps the record of guardians as files in one folder, named by incarnation and ending. A
 * guardian creates its lease and holds the lock on it, then listens on its socket, seals the lease
 * once the agent's identity is known, and leaves an exit record. Others learn its state by trying
 * that lock: held means alive, and otherwise the exit record and the computer's start id in the
 * lease tell how it ended. Listing, forgetting and containing all go through the same probe, and
 * keep a released lease locked while they work on it.
 */
#include "host/process/guardian/GuardianFiles.h"

#include "base/PrivateFile.h"
#include "host/platform/Computer.h"
#include "host/platform/StateEntries.h"
#include "host/process/Session.h"

#include <cerrno>
#include <csignal>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// In the order of GuardianFile: nameOf indexes this with the enum's value, and entryNamed turns a
// position back into the enum.
constexpr std::array<std::string_view, 4> endings = {".lease", ".sock", ".stage", ".exit"};

// A lease is "KRVL", the version, the incarnation and the id of the computer's start, and once the agent runs who is
// guarded by whom, with a seal.
constexpr std::string_view leaseMagic = "KRVL";
constexpr std::string_view exitMagic = "KRVE";
constexpr Byte version = 1;
constexpr std::size_t incarnationSize = 32;
constexpr std::size_t startIdSize = 36;
// 73 bytes, which is also the offset where sealLease puts the seal.
constexpr std::size_t leaseSize = 4 + 1 + incarnationSize + startIdSize;
// The guardian's id at 0, the agent's id at 4, its start time at 8 and the proof at 16: 48 bytes,
// so a sealed lease has 121.
constexpr std::size_t sealedSize = 4 + 4 + 8 + 32;
constexpr std::size_t exitSize = 4 + 1 + 1 + incarnationSize;

// The proof takes 32 bytes, so the last 4 of the id's 36 characters are left out. The result
// points into `startId`, which has to outlive it.
std::span<const Byte, 32> sealedPart(const std::string& startId)
{
    return asBytes(startId).first<32>();
}

// Groups of 8, 4, 4, 4 and 12 lower-case hex digits with dashes between them. A text that is too
// short can get through the loop, and is refused by its size at the end.
bool isStartId(std::string_view text)
{
    for (std::size_t place = 0; place < text.size(); ++place) {
        const bool dash = place == 8 || place == 13 || place == 18 || place == 23;
        if (dash ? text[place] != '-' : !std::string_view("0123456789abcdef").contains(text[place]))
            return false;
    }
    return text.size() == startIdSize;
}

// Empty when there is none.
Result<FileDescriptor> openPrivate(int folder, const std::string& name, int flags)
{
    // Without O_NONBLOCK, opening a pipe that somebody put under this name could wait forever.
    FileDescriptor file = openEntry(folder, name, flags | O_NONBLOCK);
    if (!file && errno == ENOENT)
        return FileDescriptor();
    if (!file)
        return storageError(errno, Error::UnsafeStateFile);
    // The size itself is dropped; the call is here for the error it can give.
    TRY(privateFileSize(file.get()));
    // The name must still lead to the file that was opened, or it was replaced in between.
    if (!korvo_host_fd_matches_entry(folder, name, file.get()))
        return Error::UnsafeStateFile;
    return file;
}

// Whether the guardian's socket is there. Anything else in its place is refused.
Result<bool> hasSocket(int processes, const core::IncarnationId& incarnation)
{
    struct stat status;
    // A symbolic link is judged as itself and not by what it points to, so it's refused as not
    // being a socket.
    if (::fstatat(processes, nameOf(incarnation, GuardianFile::socket).c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
        return errno == ENOENT ? Result<bool>(false) : Error::StorageFailed;
    // Mode 0600, as listenAsGuardian creates it, passes. Any right for group or others, or a
    // second hard link, doesn't.
    if (!S_ISSOCK(status.st_mode) || status.st_uid != ::geteuid() || (status.st_mode & 077) != 0 ||
        status.st_nlink != 1)
        return Error::UnsafeStateFile;
    return true;
}

// The status is the byte at index 5, after the magic and the version, and readExitRecord relies on
// that place. One byte holds 0 to 255.
ByteVector exitRecord(const core::IncarnationId& incarnation, int status)
{
    ByteVector record;
    append(record, asBytes(exitMagic));
    record.push_back(version);
    record.push_back(static_cast<Byte>(status));
    append(record, asBytes(incarnation.text()));
    return record;
}

// Nothing when there is none. `Malformed` when it isn't this guardian's record.
Result<std::optional<int>> readExitRecord(int processes, const core::IncarnationId& incarnation)
{
    const FileDescriptor file = TRY(openPrivate(processes, nameOf(incarnation, GuardianFile::exit), O_RDONLY));
    if (!file)
        return std::nullopt;
    // Room for one byte more than a record has, so that a file that is too long shows itself: it
    // reads as 39 bytes instead of 38.
    std::array<Byte, exitSize + 1> record;
    // Building the record anew with the status that was found, and comparing the whole, checks
    // magic, version and incarnation at once. A wrong size ends the test before record[5] is
    // looked at.
    if (TRY(readUpTo(file.get(), record)) != exitSize ||
        !std::ranges::equal(Bytes(record).first(exitSize), exitRecord(incarnation, record[5])))
        return Error::Malformed;
    return record[5];
}

enum class LeaseRecord { unreadable, earlierStart, current };

// Reads only the first 73 bytes, so it works with or without a seal. A lease whose guardian died
// while writing it is too short and counts as unreadable, not as an error.
Result<LeaseRecord> readLeaseRecord(int lease, const core::IncarnationId& incarnation)
{
    std::array<char, leaseSize> record;
    if (::pread(lease, record.data(), record.size(), 0) != static_cast<ssize_t>(leaseSize))
        return LeaseRecord::unreadable;
    const std::string_view text(record.data(), record.size());
    const std::string_view started = text.substr(leaseSize - startIdSize);
    if (!text.starts_with(leaseMagic) || text[4] != version || text.substr(5, incarnationSize) != incarnation.text() ||
        !isStartId(started))
        return LeaseRecord::unreadable;
    return started == TRY(korvo_host_computer_start()) ? LeaseRecord::current : LeaseRecord::earlierStart;
}

// Of a guardian that is gone.
Result<GuardianStatus> statusAfterwards(int processes, const core::IncarnationId& incarnation, int lease)
{
    // A whole exit record settles it. A damaged one is treated as no word at all, while other
    // errors, such as an unsafe file, go to the caller.
    const auto exited = readExitRecord(processes, incarnation);
    if (exited && *exited)
        return GuardianStatus{GuardianState::exited, **exited};
    if (!exited && exited.error() != Error::Malformed)
        return exited.error();
    // `exited` is false here for a damaged record, so that gives `died` without a look at the
    // lease. An unreadable lease gives `died` as well.
    const bool earlier = exited && TRY(readLeaseRecord(lease, incarnation)) == LeaseRecord::earlierStart;
    return GuardianStatus{earlier ? GuardianState::earlierStart : GuardianState::died};
}

struct Entry {
    core::IncarnationId incarnation;
    GuardianFile file;
};

std::optional<Entry> entryNamed(std::string_view name)
{
    const auto incarnation = core::IncarnationId::fromHex(name.substr(0, incarnationSize));
    // The start is capped at the name's size, since substr throws when it begins beyond the end.
    // "." thus gets an empty ending and is no entry.
    const auto ending = std::ranges::find(endings, name.substr(std::min(name.size(), incarnationSize)));
    if (!incarnation || ending == endings.end())
        return std::nullopt;
    return Entry{*incarnation, static_cast<GuardianFile>(ending - endings.begin())};
}

Result<std::vector<Entry>> entriesOf(int processes)
{
    // Opened anew instead of duplicated, because a duplicate would share its reading position with
    // `processes`.
    FileDescriptor copy = openEntry(processes, ".", O_RDONLY | O_DIRECTORY);
    // On success the stream owns the descriptor, and so `copy` gives it up below. On failure
    // `copy` still closes it.
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::fdopendir(copy.get()), ::closedir);
    if (!folder)
        return Error::StorageFailed;
    (void)copy.release();
    std::vector<Entry> entries;
    // readdir returns null both at the end and on an error, and only errno tells them apart.
    errno = 0;
    while (const dirent* const found = ::readdir(folder.get()))
        if (const auto entry = entryNamed(found->d_name))
            entries.push_back(*entry);
    if (errno != 0)
        return Error::StorageFailed;
    return entries;
}

// Whether the guardian that left this entry counts. Entries are looked at one by one, while their guardians go on.
Result<bool> counts(int processes, const Entry& entry, bool dead)
{
    // Opened only to be checked: an unsafe file makes the whole listing fail instead of being
    // passed over.
    if (entry.file == GuardianFile::exit || entry.file == GuardianFile::stage)
        TRY(openPrivate(processes, nameOf(entry.incarnation, entry.file), O_RDONLY));
    // A released lease stays locked by us until this function returns, so its state can't change
    // under statusAfterwards.
    const Lease lease = TRY(probeLease(processes, entry.incarnation));
    const bool socket = TRY(hasSocket(processes, entry.incarnation));
    // A guardian can have several files here, and counting it by its lease alone keeps it from
    // being listed twice. The checks above still run for its other files.
    if (entry.file != GuardianFile::lease || lease.state == LeaseState::absent)
        return false;
    // A guardian that lives but has no socket can't be reached, which is reported and not hidden.
    if (lease.state == LeaseState::held)
        return socket ? Result<bool>(true) : Error::GuardianRegistryFailed;
    return dead &&
           TRY(statusAfterwards(processes, entry.incarnation, lease.file.get())).state == GuardianState::died;
}

// A file that is already gone is fine, so that forgetting can be repeated after it was broken off.
Outcome removeEntry(int processes, const std::string& name)
{
    if (::unlinkat(processes, name.c_str(), 0) != 0 && errno != ENOENT)
        return storageError(errno, Error::GuardianRegistryFailed);
    return {};
}

} // namespace

std::string nameOf(const core::IncarnationId& incarnation, GuardianFile file)
{
    return incarnation.text() + std::string(endings[static_cast<std::size_t>(file)]);
}

// Tries the lock without waiting for it. `Busy` is read as a living guardian, though another
// caller of this function can hold the lock for a moment too. Keep a released Lease for as long as
// its state has to stay true, since closing its file gives the lock up.
Result<Lease> probeLease(int processes, const core::IncarnationId& incarnation)
{
    FileDescriptor file = TRY(openPrivate(processes, nameOf(incarnation, GuardianFile::lease), O_RDWR));
    if (!file)
        return Lease{LeaseState::absent, {}};
    const Outcome locked = lockFile(file.get());
    if (!locked && locked.error() != Error::Busy)
        return locked.error();
    return Lease{locked ? LeaseState::released : LeaseState::held, std::move(file)};
}

Result<FileDescriptor> createLease(int processes, const core::IncarnationId& incarnation)
{
    // A socket or an exit record without a lease still shows that this incarnation was used
    // before.
    for (const GuardianFile old : {GuardianFile::socket, GuardianFile::exit})
        if (TRY(korvo_host_state_entry(processes, nameOf(incarnation, old))))
            return Error::PathAlreadyExists;
    // O_EXCL lets one creator win when two try at the same time.
    FileDescriptor lease = openEntry(processes, nameOf(incarnation, GuardianFile::lease), O_RDWR | O_CREAT | O_EXCL);
    if (!lease)
        return errno == EEXIST ? Error::PathAlreadyExists : storageError(errno, Error::GuardianRegistryFailed);
    // Whoever looks at it just now has it locked for a moment.
    while (::flock(lease.get(), LOCK_EX) != 0)
        if (errno != EINTR)
            return Error::GuardianRegistryFailed;
    ByteVector record;
    append(record, asBytes(leaseMagic));
    record.push_back(version);
    append(record, asBytes(incarnation.text()));
    append(record, asBytes(TRY(korvo_host_computer_start())));
    TRY(writeAll(lease.get(), record));
    // The lock lives with this descriptor, so the guardian has to keep it open for its whole life.
    return lease;
}

// Appends the seal to a lease from createLease. The proof covers both ids, the agent's start time
// and this start of the computer, so changing one of them, or restarting the computer, makes
// containAgent refuse it.
Outcome sealLease(int lease, const GuardianKey& key, pid_t guardian, const ProcessIdentity& agent)
{
    const std::string start = TRY(korvo_host_computer_start());
    ByteVector sealed;
    appendLittleEndian(sealed, static_cast<std::uint32_t>(guardian));
    appendLittleEndian(sealed, static_cast<std::uint32_t>(agent.id));
    appendLittleEndian(sealed, agent.started);
    append(sealed, guardianProof(key, {.purpose = ProofPurpose::lease,
                                       .value = agent.started,
                                       .first = guardian,
                                       .second = agent.id,
                                       .data = sealedPart(start)}));
    if (::pwrite(lease, sealed.data(), sealed.size(), leaseSize) != static_cast<ssize_t>(sealed.size()))
        return storageError(errno, Error::GuardianRegistryFailed);
    return {};
}

Result<FileDescriptor> listenAsGuardian(int processes, const core::IncarnationId& incarnation)
{
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    const std::string name = nameOf(incarnation, GuardianFile::socket);
    // The folder's own path can be too long for a socket's address.
    const auto path = fmt::format("/proc/self/fd/{}/{}", processes, name);
    // The address was zeroed, so the path ends in a zero. With descriptor 5 it has 53 characters,
    // well within the 108 that Linux has room for.
    std::ranges::copy(path, address.sun_path);
    FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    // Leaves the socket with mode 0600 from the moment it exists, as hasSocket demands. The mask
    // belongs to the whole process, so it's put back right after the bind.
    const mode_t before = ::umask(0177);
    const bool bound = ::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    ::umask(before);
    if (!bound || ::listen(socket.get(), 8) != 0)
        return Error::ListenerFailed;
    return socket;
}

// Writes under the stage name, flushes, and only then renames. Whoever reads the exit name finds
// either no record or a whole one, even after a crash.
Outcome writeExitRecord(int processes, const core::IncarnationId& incarnation, int status)
{
    const std::string stage = nameOf(incarnation, GuardianFile::stage);
    // There is no O_EXCL, so a stage file left by an attempt that was broken off is used again.
    const FileDescriptor file = TRY(openPrivate(processes, stage, O_WRONLY | O_CREAT));
    const ByteVector record = exitRecord(incarnation, status);
    TRY(writeAll(file.get(), record));
    // Cuts off what a longer leftover still has behind the new record.
    if (::ftruncate(file.get(), exitSize) != 0)
        return Error::StateRecordWriteFailed;
    TRY(flushToDisk(file.get()));
    if (::renameat(processes, stage.c_str(), processes, nameOf(incarnation, GuardianFile::exit).c_str()) != 0)
        return storageError(errno, Error::StateRecordWriteFailed);
    // The rename is kept in the folder, so the folder has to reach the disk as well.
    return flushToDisk(processes);
}

Result<GuardianStatus> guardianStatus(int processes, const core::IncarnationId& incarnation)
{
    const Lease lease = TRY(probeLease(processes, incarnation));
    if (lease.state == LeaseState::held)
        return GuardianStatus{GuardianState::live};
    if (lease.state == LeaseState::released)
        return statusAfterwards(processes, incarnation, lease.file.get());
    // Without a lease, an exit record alone still tells the end.
    if (const auto exited = TRY(readExitRecord(processes, incarnation)))
        return GuardianStatus{GuardianState::exited, *exited};
    return GuardianStatus{GuardianState::none};
}

// One entry that is unsafe or doesn't fit fails the whole list, so a caller never takes a partial
// list for a complete one.
Result<std::vector<core::IncarnationId>> listGuardians(int stateDirectory, int processes, bool dead)
{
    if (!korvo_host_fd_matches_entry(stateDirectory, "processes", processes))
        return Error::StateDirectoryChanged;
    std::vector<core::IncarnationId> guardians;
    for (const Entry& entry : TRY(entriesOf(processes)))
        if (TRY(counts(processes, entry, dead)))
            guardians.push_back(entry.incarnation);
    if (guardians.size() > mostGuardians)
        return Error::GuardianRegistryFailed;
    if (guardians.empty()) {
        // Nobody may be putting another folder in the place of the one that was read.
        const FileDescriptor own = openEntry(stateDirectory, ".", O_RDONLY | O_DIRECTORY);
        // The lock is held until the end of this block, so the folder is compared again under it.
        // If somebody else has it, that error is the answer instead of an empty list.
        TRY(lockFile(own.get()));
        if (!korvo_host_fd_matches_entry(stateDirectory, "processes", processes))
            return Error::Busy;
    }
    return guardians;
}

// Unlike listGuardians, this also finds files whose lease is gone. The search in `ended` comes
// first, so an incarnation that is already in the list isn't probed again for its other files.
Result<std::vector<core::IncarnationId>> listEndedGuardians(int processes)
{
    std::vector<core::IncarnationId> ended;
    for (const Entry& entry : TRY(entriesOf(processes)))
        if (std::ranges::find(ended, entry.incarnation) == ended.end() &&
            TRY(probeLease(processes, entry.incarnation)).state != LeaseState::held)
            ended.push_back(entry.incarnation);
    return ended;
}

// Our lock on a released lease lasts until the return, and others see it as held meanwhile.
Outcome forgetGuardian(int processes, const core::IncarnationId& incarnation)
{
    const Lease lease = TRY(probeLease(processes, incarnation));
    if (lease.state == LeaseState::held)
        return Error::Busy;
    // These two lines only check: an unsafe exit record or socket stops everything before the
    // first file is removed.
    TRY(openPrivate(processes, nameOf(incarnation, GuardianFile::exit), O_RDONLY));
    TRY(hasSocket(processes, incarnation));
    // The lease last: while it is there, the rest can be found and forgotten again.
    for (const GuardianFile file : {GuardianFile::socket, GuardianFile::stage, GuardianFile::exit, GuardianFile::lease})
        TRY(removeEntry(processes, nameOf(incarnation, file)));
    return flushToDisk(processes);
}

// Success also means that there was nothing to do or nothing was proven. The one error of its own
// is for an agent that was identified but couldn't be ended.
Outcome containAgent(int processes, const core::IncarnationId& incarnation, const GuardianKey& key)
{
    const Lease lease = TRY(probeLease(processes, incarnation));
    std::array<Byte, sealedSize> sealed;
    // No lease, a living guardian, or a lease that was never sealed and ends at byte 73.
    if (lease.state != LeaseState::released ||
        ::pread(lease.file.get(), sealed.data(), sealed.size(), leaseSize) != static_cast<ssize_t>(sealed.size()))
        return {};
    const auto guardian = static_cast<pid_t>(loadLittleEndian<std::uint32_t>(&sealed[0]));
    const ProcessIdentity agent{.id = static_cast<pid_t>(loadLittleEndian<std::uint32_t>(&sealed[4])),
                                .started = loadLittleEndian<std::uint64_t>(&sealed[8])};
    const std::string start = TRY(korvo_host_computer_start());
    const auto seal = guardianProof(key, {.purpose = ProofPurpose::lease,
                                          .value = agent.started,
                                          .first = guardian,
                                          .second = agent.id,
                                          .data = sealedPart(start)});
    // Ids of 1 and below are refused even with a matching seal: to kill, 0 and negative numbers
    // mean whole groups, and 1 is init.
    if (guardian <= 1 || agent.id <= 1 || !equalInConstantTime(seal, Bytes(sealed).last<32>()))
        return {};
    // The id alone could belong to a new process by now. The start time has to match too, and the
    // process must still be in the session that bears the guardian's id, because that whole
    // session is ended.
    const auto now = korvo_host_process_snapshot(agent.id);
    if (now && now->identity == agent && now->session == guardian && !freezeAndKill(guardian))
        return Error::SessionFailed;
    return {};
}

} // namespace korvo::host
