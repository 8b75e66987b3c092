/*
 * Defines fsync for the whole program and passes each call to the replacement in force, or to the
 * kernel. There is a single replacement, so a second Flushes takes over from the first.
 */
#include "base/testing/Flushes.h"

#include <mutex>
#include <sys/syscall.h>
#include <unistd.h>

namespace korvo::testing {
namespace {

std::mutex mutex;
std::function<int(int)> replacement;

} // namespace

Flushes::Flushes(std::function<int(int)> instead)
{
    const std::scoped_lock lock(mutex);
    replacement = std::move(instead);
}

Flushes::~Flushes()
{
    const std::scoped_lock lock(mutex);
    replacement = nullptr;
}

int Flushes::reallyFlush(int file)
{
    // Asks the kernel directly, as calling fsync would lead back to the replacement.
    return static_cast<int>(::syscall(SYS_fsync, file));
}

} // namespace korvo::testing

// The program's own symbol comes before the C library's.
extern "C" __attribute__((visibility("default"))) int fsync(int file)
{
    using namespace korvo::testing;
    // Copied under the lock but called outside it, so a replacement may block or flush itself.
    std::function<int(int)> instead;
    {
        const std::scoped_lock lock(mutex);
        instead = replacement;
    }
    return instead ? instead(file) : Flushes::reallyFlush(file);
}
