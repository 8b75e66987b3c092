/*
 * Lets the C interface write a hello, sends it to a real daemon, and has the C interface judge the
 * answer. The same answer with one version changed must then be found incompatible, which shows
 * that the versions are really compared.
 */
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "core/korvo_core.h"
#include "core/testing/LocalClient.h"

#include <csignal>
#include <gmock/gmock.h>

namespace korvo {
namespace {

korvo_status validate(std::string_view reply)
{
    // Working memory for the validator, needed only during the call, as nothing but the status is
    // returned.
    ByteVector scratch(131'072);
    return korvo_hello_validate(asBytes(reply).data(), reply.size(), scratch.data(), scratch.size());
}

// The client's own text and the daemon's own answer, with nothing of ours in between.
TEST(Hello, IsAnsweredAsTheClientWantsIt)
{
    const testing::TemporaryFolder place;
    const std::string state = place / "state";
    testing::Program daemon({testing::builtProgram("korvo-host"), "--state-dir", state}, {.environment = {"LC_ALL=C"}});
    daemon.waitForLine("listening on " + state + "/host.sock");

    constexpr std::string_view id = "7c1f";
    std::array<Byte, 256> request;
    std::size_t length = 0;
    ASSERT_EQ(korvo_hello_request(asBytes(id).data(), id.size(), request.data(), request.size(), &length), 0u);
    std::string reply = testing::LocalClient(state + "/host.sock").call(asText(Bytes(request).first(length)));
    EXPECT_EQ(validate(reply), KORVO_SUCCESS) << reply;

    // Without versions in it, anything would have been accepted.
    constexpr std::string_view frames = R"("terminal_frame_version":6)";
    const std::size_t version = reply.find(frames);
    ASSERT_NE(version, std::string::npos) << reply;
    // The last character of the match is the digit: found at 100, the 26 characters end at 125.
    // Changing 6 to 7 there keeps the length and the JSON intact.
    reply[version + frames.size() - 1] = '7';
    EXPECT_EQ(validate(reply), KORVO_INCOMPATIBLE);

    daemon.signal(SIGTERM);
    EXPECT_EQ(daemon.wait(), 0) << daemon.errors();
}

} // namespace
} // namespace korvo
