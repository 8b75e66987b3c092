/*
 * Runs the channel between separate programs and judges it by their exit codes and by what they
 * print. Each test goes through all four sets of credentials, with new processes for each set. The
 * host tells its port and key on its first line, which the test passes on to the client's command
 * line.
 */
#include "base/testing/Program.h"

#include <gmock/gmock.h>

// Client and host as processes of their own. The client has only the C interface, the host only the C++ classes.
namespace korvo {
namespace {

using testing::builtProgram;
using testing::Program;

const std::vector<std::vector<std::string>> credentials{
    {}, {"invitation"}, {"generation"}, {"invitation", "generation"}};

struct Address {
    std::string port;
    std::string key;
};

// Splits the line at its first space: "40123 ab12" gives port "40123" and key "ab12". Reading it
// also waits until the program has printed where it listens.
Address addressOf(Program& program)
{
    const std::string line = program.readLine().value();
    const std::size_t space = line.find(' ');
    return {line.substr(0, space), line.substr(space + 1)};
}

// Port and key go in front, since the client looks for options only from its third argument on.
std::vector<std::string> clientCommand(const std::string& port, const std::string& key,
                                       std::vector<std::string> options)
{
    options.insert(options.begin(), {builtProgram("channel-client"), port, key});
    return options;
}

TEST(Channel, CarriesEnvelopesOverADirectConnection)
{
    for (const auto& options : credentials) {
        SCOPED_TRACE(::testing::PrintToString(options));
        Program host({builtProgram("channel-host")});
        const Address address = addressOf(host);
        Program client(clientCommand(address.port, address.key, options));
        EXPECT_EQ(client.wait(), 0) << client.errors();
        EXPECT_EQ(host.wait(), 0) << host.errors();
    }
}

TEST(Channel, CarriesEnvelopesThroughARelayThatCannotReadThem)
{
    // A copy, unlike in the test above, because "relay" is added to it.
    for (auto options : credentials) {
        SCOPED_TRACE(::testing::PrintToString(options));
        options.push_back("relay");
        Program host({builtProgram("channel-host"), "relay"});
        const Address address = addressOf(host);
        Program relay({builtProgram("channel-relay"), address.port});
        // The port is the relay's but the key is the host's, so the client connects to one and
        // expects to talk with the other.
        Program client(clientCommand(addressOf(relay).port, address.key, options));
        EXPECT_EQ(client.wait(), 0) << client.errors();
        EXPECT_EQ(host.readToEnd(), "8 under way\n") << "it has to wait for acknowledgements";
        EXPECT_EQ(host.wait(), 0) << host.errors();
        // The largest envelope takes over 4 MB, there and back.
        EXPECT_THAT(relay.readToEnd(), ::testing::MatchesRegex("could not read 8[0-9]{6} bytes\n"));
        EXPECT_EQ(relay.wait(), 0) << relay.errors();
    }
}

} // namespace
} // namespace korvo
