#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <string>
#include <sys/syscall.h>
#include <unistd.h>

// A test preloads this library into the daemon. Once the file FULL_DISK is there and holds a number, that many more
// writes to a database's log succeed, and the next one finds the disk full. With the word "flush" in place of the number
// the disk takes everything, and turns out to be full when it's to be flushed; with "after" it's full once it was flushed.

namespace {

std::atomic<long> written{0};
std::atomic<bool> isFlushed{false};

bool isLog(int file)
{
    const std::string link = "/proc/self/fd/" + std::to_string(file);
    char path[4096];
    const ssize_t length = ::readlink(link.c_str(), path, sizeof path);
    return length > 0 && std::string_view(path, static_cast<std::size_t>(length)).ends_with("-wal");
}

std::string order()
{
    const char* const path = std::getenv("FULL_DISK");
    const int file = path ? ::open(path, O_RDONLY | O_CLOEXEC) : -1;
    char text[32] = {};
    const ssize_t length = file < 0 ? 0 : ::read(file, text, sizeof text);
    if (file >= 0)
        ::close(file);
    return {text, static_cast<std::size_t>(length > 0 ? length : 0)};
}

bool isFull(int file)
{
    const std::string given = order();
    if (given.empty()) {
        written = 0;
        isFlushed = false;
    }
    if (given == "after")
        return isFlushed && isLog(file);
    return !given.empty() && given != "flush" && isLog(file) && written++ == std::atol(given.c_str());
}

} // namespace

extern "C" __attribute__((visibility("default"))) ssize_t pwrite(int file, const void* bytes, size_t size, off_t at)
{
    if (isFull(file)) {
        errno = ENOSPC;
        return -1;
    }
    return ::syscall(SYS_pwrite64, file, bytes, size, at);
}

extern "C" __attribute__((visibility("default"))) ssize_t pwrite64(int file, const void* bytes, size_t size, off64_t at)
{
    return pwrite(file, bytes, size, at);
}

extern "C" __attribute__((visibility("default"))) int fsync(int file)
{
    if (order() == "flush" && isLog(file)) {
        errno = ENOSPC;
        return -1;
    }
    const auto result = static_cast<int>(::syscall(SYS_fsync, file));
    if (order() == "after" && isLog(file))
        isFlushed = true;
    return result;
}
