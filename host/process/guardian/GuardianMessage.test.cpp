#include "host/process/guardian/GuardianMessage.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using Operation = GuardianMessage::Operation;

const core::IncarnationId run = core::IncarnationId::fromHex("0123456789abcdef0123456789abcdef").value();

struct Sockets {
    Sockets()
    {
        std::array<int, 2> ends{};
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()), 0);
        near = FileDescriptor(ends[0]);
        far = FileDescriptor(ends[1]);
    }
    FileDescriptor near;
    FileDescriptor far;
};

// The header and this text, as another version of the host might send them.
Result<GuardianMessage> readText(std::string_view text, Byte version = 2, Byte reserved = 0)
{
    Sockets sockets;
    ByteVector bytes;
    append(bytes, asBytes("KRVG"));
    bytes.push_back(version);
    bytes.push_back(reserved);
    appendBigEndian(bytes, static_cast<std::uint16_t>(text.size()));
    append(bytes, asBytes(text));
    writeAll(sockets.near.get(), bytes).value();
    sockets.near.reset();
    return readGuardianMessage(sockets.far.get());
}

std::string about(std::string_view operation, std::string_view epoch, std::string_view rest)
{
    return fmt::format(R"({{"op":"{}","incarnation":"{}","epoch":{}{}}})", operation, run.text(), epoch, rest);
}

TEST(GuardianMessage, HasTheFormThatOtherVersionsKnow)
{
    Sockets sockets;
    ASSERT_TRUE(sendGuardianMessage(sockets.near.get(), {.operation = Operation::signal,
                                                         .incarnation = run,
                                                         .epoch = 18'446'744'073'709'551'615u,
                                                         .action = GuardianAction::hangup}));
    std::array<char, 300> sent;
    const ssize_t size = ::read(sockets.far.get(), sent.data(), sent.size());
    const std::string text = about("signal", "18446744073709551615", R"(,"action":"hangup")");
    EXPECT_EQ(std::string(sent.data(), static_cast<std::size_t>(size)),
              std::string("KRVG\x02\0\0", 7) + static_cast<char>(text.size()) + text);
    EXPECT_EQ(readText(text)->action, GuardianAction::hangup);
}

TEST(GuardianMessage, CarriesTheAgentsConnection)
{
    Sockets sockets;
    Sockets agent;
    const GuardianMessage adopted{
        .operation = Operation::adopted, .incarnation = run, .epoch = 1, .guardian = 10, .agent = 11};
    const std::array descriptors{agent.near.get(), agent.far.get()};
    ASSERT_TRUE(sendGuardianMessage(sockets.near.get(), adopted, descriptors));
    const auto received = readGuardianMessage(sockets.far.get());
    ASSERT_TRUE(received);
    ASSERT_EQ(received->descriptors.size(), 2u);
    writeAll(received->descriptors[0].get(), asBytes("x")).value();
    char byte = 0;
    EXPECT_EQ(::read(agent.far.get(), &byte, 1), 1);

    ASSERT_TRUE(sendGuardianMessage(sockets.near.get(), adopted));
    EXPECT_EQ(readGuardianMessage(sockets.far.get()).error(), Error::Malformed) << "without it";
    ASSERT_TRUE(sendGuardianMessage(sockets.near.get(),
                                    {.operation = Operation::exited, .incarnation = run, .epoch = 1}, descriptors));
    EXPECT_EQ(readGuardianMessage(sockets.far.get()).error(), Error::Malformed) << "with what it mustn't have";
}

TEST(GuardianMessage, TakesNoOtherForm)
{
    EXPECT_TRUE(readText(about("exited", "1", R"(,"status":255)")));
    const std::string texts[] = {
        about("exited", "1", R"(,"status":256)"),
        about("exited", "1", R"(,"status":01)"),
        about("exited", "1", R"(, "status":1)"),
        about("exited", "0", R"(,"status":1)"),
        about("exited", "01", R"(,"status":1)"),
        about("exited", "1", R"(,"status":1,"more":1)"),
        about("exited", "1", R"(,"status":1)") + " ",
        about("exited", "1", ""),
        about("adopt", "1", R"(,"daemon_pid":0)"),
        about("adopt", "1", R"(,"daemon_pid":2147483648)"),
        about("signal", "1", R"(,"action":"")"),
        about("signal", "1", R"(,"action":"resume")"),
        about("challenge", "1", R"(,"nonce":"00","proof":"00")"),
        about("other", "1", ""),
        R"({"op":"unsupported","incarnation":"0123456789ABCDEF0123456789abcdef","epoch":1})",
        "",
    };
    for (const std::string& text : texts)
        EXPECT_EQ(readText(text).error(), Error::Malformed) << text;
    EXPECT_EQ(readText(about("unsupported", "1", ""), 2, 1).error(), Error::Malformed);
    EXPECT_EQ(readText(about("unsupported", "1", ""), 3).error(), Error::UnsupportedVersion);
}

} // namespace
} // namespace korvo::host
