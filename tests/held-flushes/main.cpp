#include <cstdlib>
#include <fcntl.h>
#include <string>
#include <sys/file.h>
#include <sys/syscall.h>
#include <unistd.h>

// A test preloads this library into the daemon. While the test has the file FLUSH_GATE locked, no flush of a database's
// log begins: like a disk that no longer answers.

namespace {

bool isLog(int file)
{
    const std::string link = "/proc/self/fd/" + std::to_string(file);
    char path[4096];
    const ssize_t length = ::readlink(link.c_str(), path, sizeof path);
    return length > 0 && std::string_view(path, static_cast<std::size_t>(length)).ends_with("-wal");
}

} // namespace

extern "C" __attribute__((visibility("default"))) int fsync(int file)
{
    if (const char* gate = std::getenv("FLUSH_GATE"); gate && isLog(file)) {
        const int lock = ::open(gate, O_RDONLY | O_CLOEXEC);
        ::flock(lock, LOCK_SH);
        ::close(lock);
    }
    return static_cast<int>(::syscall(SYS_fsync, file));
}
