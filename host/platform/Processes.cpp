/*
 * Reads processes from /proc and signals them by identity instead of by id alone. `snapshotOf`
 * makes a snapshot from one stat file; the lists, the walk below an ancestor and the check before
 * a signal all rest on it. Processes come and go during all this, so one that can't be read any
 * more is left out and is no error. A result tells how things were while it was read, not how they
 * are when the caller uses it.
 */
#include "host/platform/Processes.h"

#include "base/FileDescriptor.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <cinttypes>
#include <csignal>
#include <cstdio>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <sys/syscall.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// Reads piece by piece until one isn't full, as files in /proc don't tell their size beforehand. A
// text of 5000 bytes takes pieces of 4096 and 904; one of exactly 4096 takes a second, empty
// piece.
std::optional<std::string> textOf(const std::string& path)
{
    const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file)
        return std::nullopt;
    std::string text;
    std::array<Byte, 4096> piece;
    for (;;) {
        const auto size = readUpTo(file.get(), piece);
        if (!size)
            return std::nullopt; // it ended meanwhile
        text += asText(Bytes(piece).first(*size));
        if (*size < piece.size())
            return text;
    }
}

// `from_chars` skips no blanks, so whatever doesn't start a number is stepped over one character
// at a time: "12 345 " gives 12 and 345.
std::vector<pid_t> numbersIn(std::string_view text)
{
    std::vector<pid_t> numbers;
    const char* place = text.data();
    const char* const end = place + text.size();
    while (place != end) {
        pid_t number = 0;
        const auto read = std::from_chars(place, end, number);
        if (read.ec == std::errc())
            numbers.push_back(number);
        place = read.ec == std::errc() ? read.ptr : place + 1;
    }
    return numbers;
}

// The entries of a folder of /proc that are numbers.
std::vector<pid_t> numberedEntries(const std::string& path)
{
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::opendir(path.c_str()), ::closedir);
    std::vector<pid_t> numbers;
    // A folder that can't be opened, such as that of a process which has ended, gives an empty
    // list.
    while (const dirent* entry = folder ? ::readdir(folder.get()) : nullptr)
        if (entry->d_name[0] >= '0' && entry->d_name[0] <= '9')
            numbers.push_back(static_cast<pid_t>(std::atoi(entry->d_name)));
    return numbers;
}

std::optional<ProcessSnapshot> snapshotOf(pid_t id)
{
    const auto text = textOf(fmt::format("/proc/{}/stat", id));
    // The name stands in brackets and can hold anything, brackets too.
    const std::size_t name = text ? text->rfind(')') : std::string::npos;
    if (name == std::string::npos)
        return std::nullopt;
    ProcessSnapshot process{.identity = {.id = id}};
    std::uint64_t ticks = 0;
    // Reading starts after the last bracket: "7 (a) b) S 1 7 7 …" gives state S, parent 1 and
    // session 7, though the name is "a) b". Fields with an asterisk are skipped and not counted,
    // hence the 4 below.
    const int read = std::sscanf(text->c_str() + name + 1,
                                 " %c %d %*d %d %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %" SCNu64,
                                 &process.state, &process.parent, &process.session, &ticks);
    // Of one that goes at this very moment the state can still say that it runs. It has lost its session and parent.
    if (read != 4 || process.session < 0)
        return std::nullopt;
    // A process whose first thread has ended looks ended itself, while the others go on.
    if (process.state == 'Z' && numberedEntries(fmt::format("/proc/{}/task", id)).size() > 1)
        process.state = 'S';
    // Multiplied before it is divided, so that parts of a second survive: at 100 ticks a second,
    // 12,345 ticks are 123,450,000 microseconds.
    process.identity.started = ticks * 1'000'000 / static_cast<std::uint64_t>(::sysconf(_SC_CLK_TCK));
    return process;
}

// Each thread of a process has its own children. Nothing when the kernel doesn't list them.
std::optional<std::vector<pid_t>> childrenOf(pid_t parent)
{
    // Asked once for the whole run. Nothing, unlike an empty list, tells `processesBelow` to
    // search all processes instead.
    static const bool listed = ::access("/proc/thread-self/children", R_OK) == 0;
    if (!listed)
        return std::nullopt;
    std::vector<pid_t> children;
    for (const pid_t thread : numberedEntries(fmt::format("/proc/{}/task", parent)))
        if (const auto text = textOf(fmt::format("/proc/{}/task/{}/children", parent, thread)))
            std::ranges::copy(numbersIn(*text), std::back_inserter(children));
    return children;
}

} // namespace

// Leaves out a process that has ended but whose status nobody has taken; the lists below keep
// those.
std::optional<ProcessSnapshot> korvo_host_process_snapshot(pid_t id)
{
    const auto process = id > 0 ? snapshotOf(id) : std::nullopt;
    return process && !process->hasEnded() ? process : std::nullopt;
}

std::optional<pid_t> korvo_host_session_id(pid_t id)
{
    // For the id 0 the system answers with the caller's own session.
    const pid_t session = ::getsid(id);
    return session >= 0 ? std::optional(session) : std::nullopt;
}

std::string korvo_host_process_name(pid_t id)
{
    std::string name = textOf(fmt::format("/proc/{}/comm", id)).value_or("");
    if (name.ends_with('\n'))
        name.pop_back();
    return name;
}

std::vector<ProcessSnapshot> processesBelow(pid_t ancestor)
{
    std::vector<ProcessSnapshot> found;
    std::optional<std::vector<ProcessSnapshot>> all; // looked at only when it must be
    pid_t parent = ancestor;
    // `found` is both the result and the queue: `next` is the first entry whose children haven't
    // been looked up. If 10 has started 11 and 12, and 11 has started 13, `found` grows from 11,
    // 12 to 11, 12, 13, and the walk ends when 13 adds nothing. The ancestor itself isn't in it.
    for (std::size_t next = 0;; parent = found[next++].identity.id) {
        if (const auto children = childrenOf(parent)) {
            for (const pid_t child : *children)
                if (const auto process = snapshotOf(child))
                    found.push_back(*process);
        } else {
            // One look at all processes serves every further parent, so the whole of /proc is read
            // once and not once for each.
            if (!all)
                all = allProcesses();
            std::ranges::copy_if(*all, std::back_inserter(found),
                                 [&](const ProcessSnapshot& process) { return process.parent == parent; });
        }
        if (next == found.size())
            return found;
    }
}

std::vector<ProcessSnapshot> allProcesses()
{
    std::vector<ProcessSnapshot> processes;
    for (const pid_t id : numberedEntries("/proc"))
        if (const auto process = snapshotOf(id))
            processes.push_back(*process);
    return processes;
}

std::vector<ProcessSnapshot> processesInSession(pid_t session)
{
    std::vector<ProcessSnapshot> processes = allProcesses();
    std::erase_if(processes, [&](const ProcessSnapshot& process) { return process.session != session; });
    return processes;
}

Signalled signalProcess(const ProcessIdentity& process, int signal)
{
    const FileDescriptor handle(static_cast<int>(::syscall(SYS_pidfd_open, process.id, 0)));
    // `ESRCH` says that nobody has the id. Any other failure, also that of a kernel without such
    // handles, is a refusal and says nothing about whether the process lives.
    if (!handle)
        return errno == ESRCH ? Signalled::gone : Signalled::refused;
    // The handle names whoever has the id now; only after that is it sure who that is.
    const auto now = snapshotOf(process.id);
    // If the caller means id 500 started at 1,000,000 and the id now belongs to one started at
    // 9,000,000, the identities differ and no signal is sent.
    if (!now || now->identity != process)
        return Signalled::gone;
    // Sent through the handle and not the id: should the process end after the check, this fails
    // with `ESRCH` even if the id has a new owner.
    if (::syscall(SYS_pidfd_send_signal, handle.get(), signal, nullptr, 0) == 0)
        return Signalled::done;
    return errno == ESRCH ? Signalled::gone : Signalled::refused;
}

} // namespace korvo::host
