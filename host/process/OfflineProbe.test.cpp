/*
 * Runs the probe in a forked child, since success replaces the whole process, and judges it by the
 * exit status: 7 from a Python script that opened its file and socket pair but no other socket,
 * 150 when the exec came back.
 */
#include "host/process/OfflineProbe.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

int statusOf(const std::vector<std::string>& arguments)
{
    const pid_t child = ::fork();
    if (child == 0) {
        korvo_host_probe_exec(arguments);
        ::_exit(150);
    }
    int status = 0;
    EXPECT_EQ(::waitpid(child, &status, 0), child);
    // A child ended by a signal gives -1, which no exit status from 0 to 255 can equal.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

TEST(OfflineProbe, OpensFilesButNoSocket)
{
    // Only PermissionError counts as a refusal: a socket that opens exits with 1, and so does
    // Python on another exception.
    const std::string script = "import errno, socket\n"
                               "open('/etc/passwd').read()\n"
                               "socket.socketpair()\n"
                               "for family in socket.AF_UNIX, socket.AF_INET, socket.AF_INET6, socket.AF_NETLINK:\n"
                               "    try: socket.socket(family, socket.SOCK_RAW if family == socket.AF_NETLINK else "
                               "socket.SOCK_STREAM)\n"
                               "    except PermissionError: continue\n"
                               "    exit(1)\n"
                               "exit(7)\n";
    EXPECT_EQ(statusOf({"/usr/bin/python3", "-c", script}), 7);
    EXPECT_EQ(statusOf({"python3", "-c", script}), 150);
    EXPECT_EQ(statusOf({"/no/such/program"}), 150);
    EXPECT_EQ(statusOf({}), 150);
}

} // namespace
} // namespace korvo::host
