/*
 * Runs the built korvo-store-load as a process of its own and looks at what it leaves behind. One
 * test kills it while it writes and then opens the store itself to find every printed key; the
 * other runs it with and without a keyring and reads its messages. All runs of a test share one
 * state folder, so a later run meets the store of an earlier one.
 */
#include "base/testing/MessageBus.h"
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "host/store/HostStore.h"
#include "host/store/Meta.h"

#include <csignal>
#include <gmock/gmock.h>

namespace korvo::host {
namespace {

using korvo::testing::builtProgram;
using korvo::testing::Keyring;
using korvo::testing::MessageBus;
using korvo::testing::Program;
using ::testing::HasSubstr;

class StoreLoad : public ::testing::Test {
protected:
    std::vector<std::string> command(std::vector<std::string> more) const
    {
        more.insert(more.begin(), {builtProgram("korvo-store-load"), "--state-dir", folder / "state"});
        return more;
    }

    korvo::testing::TemporaryFolder folder;
};

TEST_F(StoreLoad, LosesNoKeyThatItPrintedWhenItIsKilled)
{
    std::vector<std::string> keys;
    {
        // The 1000 seconds are only there so that the program doesn't end by itself before it is
        // killed.
        Program load(command({"--writers", "8", "--seconds", "1000"}));
        while (keys.size() < 500)
            keys.push_back(load.readLine().value());
        load.signal(SIGKILL);
        // What was printed until then counts too; the last line may be cut.
        std::string rest = load.readToEnd();
        // Keeps everything up to the last line break: "a\nb" becomes "a\n". Without a line break,
        // npos + 1 is 0 and nothing is left.
        rest.resize(rest.rfind('\n') + 1);
        for (const auto line : std::views::split(std::string_view(rest), '\n'))
            if (!line.empty())
                keys.emplace_back(std::string_view(line));
    }
    const StateFolder state = StateFolder::open(folder / "state").value();
    const HostStore host = openHostStore(state, {}).value();
    for (const std::string& key : keys)
        EXPECT_TRUE(readMetaText(*host.connection, key).value()) << key;
}

TEST_F(StoreLoad, KeepsItsKeyInARealKeyring)
{
    const MessageBus bus;
    // With zero seconds the program opens the store and writes no row. Its output is read before
    // the wait, as a program with a full pipe would never exit.
    const auto run = [&] {
        Program load(command({"--seconds", "0", "--store-key", "os"}), {.environment = bus.environment()});
        load.readToEnd();
        return std::pair(load.wait(), load.errors());
    };
    EXPECT_THAT(run().second, HasSubstr("StoreKeyProviderUnavailable"));
    {
        const Keyring keyring(bus);
        const auto [first, message] = run();
        ASSERT_EQ(first, 0) << message;
        EXPECT_THAT(message, HasSubstr("Secret Service item, schema sh.quib.korvo.host-store.v1, profile "));
        // The second run finds the key that the first one put into the keyring, so it has nothing
        // to announce.
        EXPECT_EQ(run(), std::pair(0, std::string()));
    }
    // Another keyring, as on another computer.
    const Keyring other(bus);
    EXPECT_THAT(run().second, HasSubstr("StoreKeyMissing"));
}

} // namespace
} // namespace korvo::host
