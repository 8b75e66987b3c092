/*
 * Checks stop signals, the watch on the parent and the records of fatal signals, with the work
 * done in forked children, since handlers and flags belong to a whole process. A child reports by
 * its exit status, where 0 is success and other numbers tell which step went wrong. Where a
 * process can't be waited for, or a record is to be read, a pipe made before the fork carries the
 * bytes.
 */
#include "host/platform/Signals.h"

#include "base/FileDescriptor.h"
#include "host/platform/FatalSignals.h"

#include <array>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <functional>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

struct Pipe {
    Pipe()
    {
        std::array<int, 2> ends{};
        EXPECT_EQ(::pipe2(ends.data(), O_CLOEXEC), 0);
        reading = FileDescriptor(ends[0]);
        writing = FileDescriptor(ends[1]);
    }
    FileDescriptor reading;
    FileDescriptor writing;
};

// Signals are for a whole process, so each test has its own.
pid_t inChild(const std::function<int()>& work)
{
    // _exit keeps the child from running the test program's own cleanup and from going on with the
    // remaining tests.
    const pid_t child = ::fork();
    if (child == 0)
        ::_exit(work());
    return child;
}

int statusOf(pid_t child)
{
    int status = 0;
    EXPECT_EQ(::waitpid(child, &status, 0), child);
    // An exit code stays as it is and a deadly signal turns negative: exit(2) gives 2, death by
    // SIGBUS gives -SIGBUS.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

bool readableWithin(int descriptor, int milliseconds)
{
    pollfd awaited{.fd = descriptor, .events = POLLIN, .revents = 0};
    while (::poll(&awaited, 1, milliseconds) < 0 && errno == EINTR) {
    }
    // After a timeout revents is still 0. With 0 milliseconds this only looks and doesn't wait.
    return awaited.revents != 0;
}

// By either sign.
bool isStopping()
{
    return korvo_host_stopping() || readableWithin(korvo_host_stop_descriptor(), 0);
}

TEST(Signals, EachStopSignalAsksTheHostToStop)
{
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        EXPECT_EQ(statusOf(inChild([&] {
                      if (!korvo_host_signals() || isStopping())
                          return 1;
                      ::raise(signal);
                      // raise returns after the handler has run, so both signs must be there
                      // without waiting.
                      return korvo_host_stopping() && readableWithin(korvo_host_stop_descriptor(), 0) ? 0 : 2;
                  })),
                  0)
            << signal;
    }
}

TEST(Signals, AForkedChildDoesNotStopItsParent)
{
    EXPECT_EQ(statusOf(inChild([] {
                  if (!korvo_host_signals())
                      return 1;
                  // This child inherits the handler and the eventfd, but its id isn't the owner's.
                  const pid_t child = inChild([] {
                      ::raise(SIGTERM);
                      return korvo_host_stopping() ? 0 : 1;
                  });
                  // statusOf has waited for the child, so a wrong write to the shared eventfd
                  // would show by now.
                  return statusOf(child) == 0 && !isStopping() ? 0 : 2;
              })),
              0);
}

// Three processes take part: the test, a parent that is to end, and its child, which watches it.
// The child outlives its parent and can't be waited for here, so it reports through `told`.
TEST(Signals, TheEndOfTheParentStopsTheHost)
{
    Pipe told;
    const pid_t parent = inChild([&] {
        Pipe ready;
        // Taken before the fork, so the child knows whom to watch even if that process has ended.
        const pid_t launcher = ::getpid();
        inChild([&] {
            const bool watching = korvo_host_signals() && korvo_host_exit_with_parent(launcher);
            char answer = watching && !korvo_host_stopping() ? 'w' : '!';
            [[maybe_unused]] auto written = ::write(ready.writing.get(), &answer, 1);
            answer = readableWithin(korvo_host_stop_descriptor(), 30'000) ? 's' : '!';
            written = ::write(told.writing.get(), &answer, 1);
            return 0;
        });
        char answer = 0;
        // The parent ends only after 'w', when the child is already watching; otherwise the test
        // could pass by the check for a parent that is gone.
        return ::read(ready.reading.get(), &answer, 1) == 1 && answer == 'w' ? 0 : 1;
    });
    EXPECT_EQ(statusOf(parent), 0);
    char answer = 0;
    ASSERT_EQ(::read(told.reading.get(), &answer, 1), 1);
    EXPECT_EQ(answer, 's');
}

TEST(Signals, AParentThatIsGoneAlreadyStopsTheHostAtOnce)
{
    EXPECT_EQ(statusOf(inChild([] {
                  if (!korvo_host_signals() || korvo_host_exit_with_parent(1))
                      return 1;
                  // No process is its own parent, so its own id stands for a parent that is gone.
                  // The signal is handled before kill returns.
                  return korvo_host_exit_with_parent(::getpid()) && korvo_host_stopping() ? 0 : 2;
              })),
              0);
}

// Deeper than any stack; what it returns keeps the compiler from making a loop of it.
int overflow(int depth)
{
    // Each call takes at least 4096 bytes, so a stack of 8 MiB ends after about 2000 calls, long
    // before depth could overflow.
    volatile char page[4096];
    page[0] = static_cast<char>(depth);
    return depth < 0 ? 0 : overflow(depth + 1) + page[0];
}

TEST(FatalSignals, ACrashLeavesItsSignalAndTime)
{
    // The last one leaves no room on the stack, so its handler can't run there and needs another.
    const std::pair<int, std::function<void()>> crashes[] = {
        {SIGABRT, [] { std::abort(); }},
        {SIGSEGV, [] { ::raise(SIGSEGV); }},
        {SIGSEGV, [] { overflow(0); }},
    };
    for (const auto& [signal, crash] : crashes) {
        Pipe file;
        const auto before = static_cast<std::uint64_t>(::time(nullptr));
        // The crash must end in an exit with 128 plus the signal, 139 for SIGSEGV; 1 means that
        // the watch didn't begin or the crash returned.
        EXPECT_EQ(statusOf(inChild([&] {
                      if (korvo_host_fault_begin(file.writing.get()))
                          crash();
                      return 1;
                  })),
                  128 + signal);
        // Closes the last writing end, so reading finds an end after the record.
        file.writing.reset();
        std::array<Byte, 32> bytes;
        const auto size = readUpTo(file.reading.get(), bytes);
        ASSERT_TRUE(size);
        const auto record = readFatalSignal(MutableBytes(bytes).first(*size));
        ASSERT_TRUE(record) << *size << " bytes";
        EXPECT_EQ(record->signal, signal);
        EXPECT_GE(record->unixSeconds, before);
        EXPECT_LE(record->unixSeconds, static_cast<std::uint64_t>(::time(nullptr)));
    }
}

TEST(FatalSignals, NeitherAChildNorAnEndedWatchLeavesARecord)
{
    Pipe file;
    EXPECT_EQ(statusOf(inChild([&] {
                  if (!korvo_host_fault_begin(file.writing.get()))
                      return 1;
                  // The child inherits the handler and exits by it, yet must not write to its
                  // parent's record.
                  if (statusOf(inChild([] { return ::raise(SIGSEGV); })) != 128 + SIGSEGV)
                      return 2;
                  if (!korvo_host_fault_end())
                      return 3;
                  return statusOf(inChild([] {
                             ::signal(SIGBUS, SIG_DFL);
                             // With the default action back in place the signal itself kills the
                             // child, hence the negative status.
                             return ::raise(SIGBUS);
                         })) == -SIGBUS
                             ? 0
                             : 4;
              })),
              0);
    file.writing.reset();
    char byte = 0;
    // 0 is the end of the pipe: nobody has written a byte.
    EXPECT_EQ(::read(file.reading.get(), &byte, 1), 0);
}

} // namespace
} // namespace korvo::host
