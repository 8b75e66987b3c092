/*
 * Sets what the host's process may use, samples what it has used and finds its program file. The
 * policy works on the whole process, and programs started later inherit its limits and the ignored
 * SIGPIPE unless these are set anew. A sample joins the memory in use now, from /proc, with the
 * counters that the system keeps since the process started.
 */
#include "host/platform/Resources.h"

#include "base/FileDescriptor.h"

#include <algorithm>
#include <array>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr rlim_t wantedFiles = 10'240;

// 2 seconds and 5 microseconds become 2,000,005,000.
std::uint64_t nanoseconds(const timeval& time)
{
    return static_cast<std::uint64_t>(time.tv_sec) * 1'000'000'000 + static_cast<std::uint64_t>(time.tv_usec) * 1000;
}

std::optional<std::uint64_t> residentPages()
{
    // "12345 678 …": all pages, then those in memory.
    const FileDescriptor file(::open("/proc/self/statm", O_RDONLY | O_CLOEXEC));
    // Zeroed, and read into only up to the last byte but one, so that a zero always ends the text
    // for `strtoull`.
    std::array<Byte, 128> content{};
    const auto size = file ? readUpTo(file.get(), MutableBytes(content).first(content.size() - 1)) : 0;
    const std::size_t space = size ? asText(content).find(' ') : std::string_view::npos;
    if (space == std::string_view::npos)
        return std::nullopt;
    // Starts at the blank, which `strtoull` skips, and stops at the next one: 678 in the example
    // above.
    return std::strtoull(reinterpret_cast<const char*>(&content[space]), nullptr, 10);
}

// Other programs of the same user could read the host's keys from its memory.
bool closeMemory()
{
#ifdef __SANITIZE_ADDRESS__
    return true; // The leak checker reads the program from outside.
#else
    return ::prctl(PR_SET_DUMPABLE, 0) == 0;
#endif
}

std::string findSelf()
{
    std::array<char, PATH_MAX> path;
    const ssize_t size = ::readlink("/proc/self/exe", path.data(), path.size());
    // A path that fills the buffer may have been cut.
    if (size <= 0 || size == static_cast<ssize_t>(path.size()))
        return "";
    std::string program(path.data(), static_cast<std::size_t>(size));
    constexpr std::string_view gone = " (deleted)";
    // Linux adds this ending to the link when the file has been removed. If a file of the full
    // name exists, the ending belongs to the name and stays.
    if (program.ends_with(gone) && ::access(program.c_str(), F_OK) != 0)
        program.resize(program.size() - gone.size());
    return program;
}

} // namespace

// Stops at the first step that fails and leaves the earlier ones in force, so `false` means that
// the policy holds only in part.
bool korvo_resource_policy()
{
    const rlimit noCore{.rlim_cur = 0, .rlim_max = 0};
    rlimit files{};
    if (!closeMemory() || ::setrlimit(RLIMIT_CORE, &noCore) != 0 || ::signal(SIGPIPE, SIG_IGN) == SIG_ERR ||
        ::getrlimit(RLIMIT_NOFILE, &files) != 0)
        return false;
    // Only the soft limit is raised, and never past the hard one, which needs no privilege. A soft
    // limit that is higher already stays: 15,000 isn't lowered to 10,240.
    const rlim_t reachable = std::min(files.rlim_max, wantedFiles);
    if (files.rlim_cur >= reachable)
        return true;
    files.rlim_cur = reachable;
    return ::setrlimit(RLIMIT_NOFILE, &files) == 0;
}

std::optional<ResourceSample> korvo_resource_sample()
{
    const auto pages = residentPages();
    rusage usage{};
    if (!pages || ::getrusage(RUSAGE_SELF, &usage) != 0)
        return std::nullopt;
    const std::uint64_t resident = *pages * static_cast<std::uint64_t>(::sysconf(_SC_PAGESIZE));
    // `ru_maxrss` counts in units of 1024 bytes. It comes from another source than `resident`, so
    // the larger of the two is taken and the peak never lies below the present use.
    return ResourceSample{
        .residentBytes = resident,
        .peakResidentBytes = std::max(resident, static_cast<std::uint64_t>(usage.ru_maxrss) * 1024),
        .minorFaults = static_cast<std::uint64_t>(usage.ru_minflt),
        .majorFaults = static_cast<std::uint64_t>(usage.ru_majflt),
        .voluntarySwitches = static_cast<std::uint64_t>(usage.ru_nvcsw),
        .involuntarySwitches = static_cast<std::uint64_t>(usage.ru_nivcsw),
        .userNanoseconds = nanoseconds(usage.ru_utime),
        .systemNanoseconds = nanoseconds(usage.ru_stime),
    };
}

// The first answer is kept for good, even an empty one, so the first call should come early.
std::string korvo_host_self_executable()
{
    // As it was at first: who replaces the program may move the old one out of the way before.
    static const std::string path = findSelf();
    return path;
}

} // namespace korvo::host
