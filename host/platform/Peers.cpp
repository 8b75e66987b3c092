#include "host/platform/Peers.h"

#include "base/FileDescriptor.h"
#include "base/Hash.h"
#include "base/LocalSocket.h"
#include "base/Text.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::size_t longestContent = 1 << 20;

std::optional<std::string> ownGroup; // once it was looked at

std::string contentOf(int file, std::size_t limit)
{
    std::string content(limit, '\0');
    const auto size = readUpTo(file, {reinterpret_cast<Byte*>(content.data()), content.size()});
    content.resize(size ? *size : 0);
    return content;
}

std::string contentOf(const std::string& path)
{
    const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    return file ? contentOf(file.get(), longestContent) : "";
}

std::string pathIn(pid_t process, const char* name)
{
    return fmt::format("/proc/{}/{}", process, name);
}

std::optional<std::string> digestOf(int file)
{
    Sha256 hash;
    std::array<Byte, 65536> piece;
    for (;;) {
        const auto size = readUpTo(file, piece);
        if (!size)
            return std::nullopt;
        hash.add(Bytes(piece).first(*size));
        if (*size < piece.size())
            return hexText(hash.finish());
    }
}

struct OwnerApp {
    std::string digest;
    std::string path;
};

std::optional<OwnerApp> readOwnerApp(const std::string& path)
{
    const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_uid != 0 ||
        (status.st_mode & 022) != 0)
        return std::nullopt;
    std::string line = contentOf(file.get(), 8192);
    if (line.ends_with('\n'))
        line.pop_back();
    constexpr std::size_t digestSize = 64;
    if (line.size() < digestSize + 3 || line.substr(digestSize, 2) != " /" || line.contains('\n'))
        return std::nullopt;
    return OwnerApp{line.substr(0, digestSize), line.substr(digestSize + 1)};
}

bool isTraced(pid_t process)
{
    return !contentOf(pathIn(process, "status")).contains("\nTracerPid:\t0\n");
}

// A process whose start can't be read, or not to its end, counts as one with foreign libraries.
bool hasForeignLibraries(pid_t process)
{
    const std::string environment = '\0' + contentOf(pathIn(process, "environ"));
    return environment.size() == 1 || environment.size() > longestContent ||
           std::ranges::any_of(std::array{"LD_PRELOAD=", "LD_AUDIT=", "LD_LIBRARY_PATH="},
                               [&](const char* name) { return environment.contains('\0' + std::string(name)); });
}

bool isManager(pid_t process)
{
    return process == 1 || korvo_host_process_name(process) == "systemd";
}

bool isSameFile(const struct stat& one, const struct stat& other)
{
    return one.st_dev == other.st_dev && one.st_ino == other.st_ino;
}

} // namespace

std::optional<Peer> korvo_host_peer_open(int socket)
{
    const auto peer = peerOf(socket);
    const auto process = peer ? korvo_host_process_snapshot(peer->process) : std::nullopt;
    if (!process)
        return std::nullopt;
    return Peer{.process = process->identity, .user = peer->user};
}

bool korvo_host_peer_current(int socket, const Peer& peer)
{
    const auto now = korvo_host_peer_open(socket);
    return now && now->process == peer.process && now->user == peer.user;
}

bool korvo_host_peer_signed(const Peer& peer, const std::string& ownerApp)
{
    const auto app = readOwnerApp(ownerApp);
    const pid_t id = peer.process.id;
    const FileDescriptor running(app ? ::open(pathIn(id, "exe").c_str(), O_RDONLY | O_CLOEXEC) : -1);
    struct stat program;
    struct stat named;
    if (!running || ::fstat(running.get(), &program) != 0 || ::stat(app->path.c_str(), &named) != 0 ||
        !isSameFile(program, named) || digestOf(running.get()) != app->digest || isTraced(id) || hasForeignLibraries(id))
        return false;
    // All of that was about the peer only if the id is still its own, and it still runs that program.
    const auto now = korvo_host_process_snapshot(id);
    struct stat after;
    return now && now->identity == peer.process && ::stat(pathIn(id, "exe").c_str(), &after) == 0 &&
           isSameFile(program, after);
}

std::optional<ProcessIdentity> korvo_host_self_identity()
{
    const auto self = korvo_host_process_snapshot(::getpid());
    return self ? std::optional(self->identity) : std::nullopt;
}

std::string controlGroupOf(pid_t process)
{
    // "0::/user.slice/…" is the line of the unified hierarchy.
    const std::string groups = '\n' + contentOf(pathIn(process, "cgroup"));
    constexpr std::string_view unified = "\n0::";
    const std::size_t start = groups.find(unified);
    if (start == std::string::npos)
        return "";
    const std::size_t path = start + unified.size();
    const std::string group = groups.substr(path, groups.find('\n', path) - path);
    return group == "/" ? "" : group;
}

bool descendFromHosts(const std::vector<GroupMember>& members, pid_t self)
{
    const auto find = [&](pid_t id) { return std::ranges::find(members, id, &GroupMember::id); };
    return std::ranges::all_of(members, [&](const GroupMember& member) {
        if (member.id == self || member.isHost)
            return true;
        auto ancestor = find(member.parent);
        for (int step = 0; step < 255 && ancestor != members.end() && ancestor->id != self; ++step) {
            if (ancestor->isHost)
                return true;
            ancestor = find(ancestor->parent);
        }
        return false;
    });
}

bool korvo_host_origin_begin()
{
    ownGroup = controlGroupOf(::getpid());
    struct stat own;
    if (ownGroup->empty() || *ownGroup == controlGroupOf(1) || !isManager(::getppid()) ||
        ::stat("/proc/self/exe", &own) != 0)
        return false;
    std::vector<GroupMember> members;
    for (const ProcessSnapshot& process : allProcesses()) {
        const pid_t id = process.identity.id;
        struct stat program;
        if (!process.hasEnded() && controlGroupOf(id) == *ownGroup)
            members.push_back({.id = id,
                               .parent = process.parent,
                               .isHost = ::stat(pathIn(id, "exe").c_str(), &program) == 0 && isSameFile(program, own)});
    }
    return descendFromHosts(members, ::getpid());
}

Coalition korvo_host_peer_coalition(pid_t process)
{
    const std::string group = controlGroupOf(process);
    if (!ownGroup || group.empty())
        return Coalition::unknown;
    return group == *ownGroup ? Coalition::own : Coalition::foreign;
}

Result<bool> korvo_host_consume_recovery(int directory, const std::string& name, uid_t owner, std::string_view text)
{
    const auto isProof = [&](const struct stat& status) {
        return S_ISREG(status.st_mode) && (status.st_mode & 022) == 0 && status.st_uid == owner && status.st_nlink == 1;
    };
    if (text.empty() || text.size() > 65)
        return Error::InvalidArgument;
    struct stat named;
    if (::fstatat(directory, name.c_str(), &named, AT_SYMLINK_NOFOLLOW) != 0)
        return errno == ENOENT ? Result<bool>(false) : Error::StorageFailed;
    if (!isProof(named))
        return false;
    const FileDescriptor file = openEntry(directory, name, O_RDONLY | O_NONBLOCK);
    if (!file)
        return errno == EACCES || errno == EPERM ? Result<bool>(false) : Error::StorageFailed;
    struct stat opened;
    if (::fstat(file.get(), &opened) != 0 || !isSameFile(named, opened) || !isProof(opened))
        return Error::StorageFailed;
    if (contentOf(file.get(), text.size() + 2) != std::string(text) + '\n')
        return false;
    // It counts only if it is gone for good.
    if (::unlinkat(directory, name.c_str(), 0) != 0 || ::fstat(file.get(), &opened) != 0 || opened.st_nlink != 0)
        return Error::StorageFailed;
    return true;
}

} // namespace korvo::host
