#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

// A test preloads this library into the daemon, to end it between any two steps of its work. From the moment on at which
// the file FATAL_STEP holds the daemon's process id and a number, the daemon is killed right before so many of its
// writes to files and sockets, and flushes. A row of writes to one file is one step: a torn one is as good as none.

namespace {

std::atomic<long> steps{0};
std::atomic<int> lastFile{-1};

// 0 while nobody is to die.
long fatalStep()
{
    const char* const path = std::getenv("FATAL_STEP");
    const int file = path ? ::open(path, O_RDONLY | O_CLOEXEC) : -1;
    if (file < 0)
        return 0;
    char text[64] = {};
    const bool isRead = ::read(file, text, sizeof text - 1) > 0;
    ::close(file);
    char* rest = text;
    return isRead && std::strtol(text, &rest, 10) == ::getpid() ? std::strtol(rest, nullptr, 10) : 0;
}

bool beginsStep(int file)
{
    struct stat status {};
    if (::fstat(file, &status) != 0)
        return false;
    if (S_ISREG(status.st_mode))
        return lastFile.exchange(file) != file;
    lastFile = -1;
    return S_ISSOCK(status.st_mode);
}

void takeStep(int file, bool isFlush = false)
{
    const int error = errno;
    if (const long fatal = fatalStep(); fatal != 0) {
        if (isFlush)
            lastFile = -1;
        if ((isFlush || beginsStep(file)) && ++steps == fatal)
            ::kill(::getpid(), SIGKILL);
    }
    errno = error;
}

} // namespace

#define EXPORTED extern "C" __attribute__((visibility("default")))

EXPORTED ssize_t write(int file, const void* bytes, size_t size)
{
    takeStep(file);
    return ::syscall(SYS_write, file, bytes, size);
}

EXPORTED ssize_t pwrite(int file, const void* bytes, size_t size, off_t at)
{
    takeStep(file);
    return ::syscall(SYS_pwrite64, file, bytes, size, at);
}

EXPORTED ssize_t pwrite64(int file, const void* bytes, size_t size, off64_t at)
{
    return pwrite(file, bytes, size, at);
}

EXPORTED ssize_t send(int socket, const void* bytes, size_t size, int flags)
{
    takeStep(socket);
    return ::syscall(SYS_sendto, socket, bytes, size, flags, nullptr, 0);
}

EXPORTED ssize_t sendmsg(int socket, const msghdr* message, int flags)
{
    takeStep(socket);
    return ::syscall(SYS_sendmsg, socket, message, flags);
}

EXPORTED int fsync(int file)
{
    takeStep(file, true);
    return static_cast<int>(::syscall(SYS_fsync, file));
}

EXPORTED int fdatasync(int file)
{
    takeStep(file, true);
    return static_cast<int>(::syscall(SYS_fdatasync, file));
}
