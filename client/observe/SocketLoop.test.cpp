/*
 * Checks that one task can wait both for a time and for a socket on another thread. It starts on
 * the test's loop, moves to the client's, pauses there, writes to one end of a socket pair, waits
 * until the other end is readable, and brings the text back.
 */
#include "client/observe/SocketLoop.h"
#include "client/observe/Task.h"
#include "client/observe/WorkLoop.h"

#include <array>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace korvo {
namespace {

using namespace std::chrono_literals;

TEST(SocketLoop, WaitsForASocketAndATimeBesideItsTasks)
{
    std::array<int, 2> ends{};
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends.data()), 0);
    const FileDescriptor near(ends[0]), far(ends[1]);

    WorkLoop loop;
    LoopThread client;
    std::string heard;
    const auto talk = [&]() -> Task<> {
        heard = co_await on(client, [&]() -> Task<std::string> {
            EventLoop::Watch watch;
            co_await pause(1ms);
            EXPECT_EQ(::write(far.get(), "word", 4), 4);
            co_await answered<void>([&](Answer<void> answer) {
                const auto kept = std::make_shared<Answer<void>>(std::move(answer));
                watch = client->events()
                            .watch(near.get(), Readiness::readable, [&watch, kept](Readiness) {
                                // The watch ends before the answer is given: an Answer is emptied
                                // by its first call, so a second readable turn must not reach it.
                                watch.end();
                                (*kept)({});
                            })
                            .value();
            });
            std::array<char, 8> bytes{};
            co_return std::string(bytes.data(), ::read(near.get(), bytes.data(), bytes.size()));
        });
        loop.stop();
    };
    Tasks tasks;
    tasks.start(talk());
    loop.run();
    EXPECT_EQ(heard, "word");
}

} // namespace
} // namespace korvo
