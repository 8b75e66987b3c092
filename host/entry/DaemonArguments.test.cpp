/*
 * Checks the reading of the daemon's command line from both sides: one long line whose values must
 * all arrive in the options, and a list of lines that must each be refused. A helper cuts a line
 * at its spaces, so a case reads as it would be typed, without quoting.
 */
#include "host/entry/DaemonArguments.h"

#include "base/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// The words are views into the line, which is gone by the time the results are compared, so the
// reader has to copy what it keeps. An empty line gives no words, and a space at the end gives an
// empty last word.
std::optional<DaemonArguments> read(const std::string& line)
{
    std::vector<std::string_view> words;
    for (const auto word : std::views::split(line, ' '))
        words.emplace_back(word);
    return readDaemonArguments(words);
}

TEST(DaemonArguments, BecomeOptions)
{
    // Joins the unusual forms that are still accepted: a repeated flag, a repeated "--store-key"
    // whose last value counts, "-0" as port, an underscore and a plus in numbers, and a second "="
    // that belongs to the path.
    const auto given = read("--state-dir /s --listen ::1 --port -0 --advertise --advertise --browse "
                            "--relay https://r --store-key os --store-key file --owner-proof required "
                            "--home-kind apple_vm --agent-mcp on --veto-window-seconds 1_00 "
                            "--a2a-session-bytes +2048 --a2a-total-bytes 4096 "
                            "--provider-executable claude=/usr/bin/c=c --exit-with-parent 12 --a2a-listen 65535");
    ASSERT_TRUE(given);
    const DaemonOptions& options = given->options;
    EXPECT_EQ(options.stateDirectory, "/s");
    EXPECT_EQ(options.listener.value().address, "::1");
    EXPECT_EQ(options.listener->port, 0);
    EXPECT_TRUE(options.advertise && options.browse && !options.directPeers && !given->defaultStateDirectory);
    EXPECT_EQ(options.relay, "https://r");
    EXPECT_EQ(options.storeKey, StoreKeyRequest::File);
    EXPECT_EQ(options.ownerProof, OwnerProof::required);
    EXPECT_EQ(options.homeKind, HomeKind::appleVm);
    EXPECT_TRUE(options.agentTools);
    EXPECT_EQ(options.vetoWindowSeconds, 100);
    EXPECT_EQ(options.agentMessages.bytesPerAuthor, 2048);
    EXPECT_EQ(options.agentMessages.bytes, 4096);
    EXPECT_EQ(options.providerPins.at(0).provider, "claude");
    EXPECT_EQ(options.providerPins[0].executable, "/usr/bin/c=c");
    EXPECT_EQ(options.exitWithParent, 12);
    EXPECT_EQ(options.gatewayPort, 65535);

    EXPECT_TRUE(read("--default-state-dir").value().defaultStateDirectory);
    // The space at the end matters: without it the option has no value and the line is refused, as
    // the next test shows.
    EXPECT_EQ(read("--state-dir ").value().options.stateDirectory, ""); // refused with an explanation, not the usage
}

TEST(DaemonArguments, AreRefusedWhenTheyDontFit)
{
    // Apart from the lines about the folder itself, each has a valid "--state-dir", so that the
    // refusal comes from what follows it. Many numbers lie just outside their range, such as 29
    // and 301 seconds or port 65536. The total of 1048575 bytes is refused only because the
    // default limit per author is larger, so this line depends on that default.
    for (const char* line : {
             "",
             "--browse",
             "--state-dir",
             "--state-dir /a --state-dir /b",
             "--state-dir /a --default-state-dir",
             "--default-state-dir --default-state-dir",
             "--state-dir /a serve",
             "--state-dir /a --listen ::1",
             "--state-dir /a --port 1",
             "--state-dir /a --advertise",
             "--state-dir /a --listen ::1 --port 65536",
             "--state-dir /a --listen ::1 --port -1",
             "--state-dir /a --listen ::1 --port +-1",
             "--state-dir /a --listen ::1 --port 1_",
             "--state-dir /a --listen ::1 --port 0x1",
             "--state-dir /a --relay",
             "--state-dir /a --store-key keyring",
             "--state-dir /a --veto-window-seconds 29",
             "--state-dir /a --veto-window-seconds 301",
             "--state-dir /a --veto-window-seconds +30",
             "--state-dir /a --a2a-session-bytes 1023",
             "--state-dir /a --a2a-total-bytes 1048575",
             "--state-dir /a --a2a-tombstones 0",
             "--state-dir /a --contact-setup owner.json",
             "--state-dir /a --exit-with-parent 2147483648",
         })
        EXPECT_FALSE(read(line)) << line;
}

} // namespace
} // namespace korvo::host
