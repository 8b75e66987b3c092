#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <string>
#include <sys/syscall.h>
#include <unistd.h>

// A test preloads this library into the daemon. Once the file FULL_DISK is there and holds a number, that many more
// writes to a database's log succeed, and the next one finds the disk full.

namespace {

std::atomic<long> written{0};

bool isLog(int file)
{
    const std::string link = "/proc/self/fd/" + std::to_string(file);
    char path[4096];
    const ssize_t length = ::readlink(link.c_str(), path, sizeof path);
    return length > 0 && std::string_view(path, static_cast<std::size_t>(length)).ends_with("-wal");
}

bool isFull(int file)
{
    const char* const path = std::getenv("FULL_DISK");
    const int order = path ? ::open(path, O_RDONLY | O_CLOEXEC) : -1;
    if (order < 0) {
        written = 0;
        return false;
    }
    char text[32] = {};
    const bool isRead = ::read(order, text, sizeof text - 1) > 0;
    ::close(order);
    return isRead && isLog(file) && written++ == std::atol(text);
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
