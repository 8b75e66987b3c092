/*
 * Checks that renaming the computer and recording the command's receipt take effect together, even
 * when the work is interrupted between statements, and that sending the same command again answers
 * as dispatched.
 */
#include "host/view/HostStatus.h"

#include "host/request/CommandJournal.h"
#include "host/request/testing/TestCall.h"
#include "host/session/testing/SessionTest.h"

#include <gmock/gmock.h>

namespace korvo::host {
namespace {

using ::testing::StartsWith;
using testing::TestCall;

class HostCommands : public testing::SessionTest {};

TEST_F(HostCommands, AreDoneWithTheirReceiptOrNotAtAll)
{
    const HostId host = target(1).host;
    // The journal is made anew for each run, so a repeat can rely only on what the store holds
    // about the command.
    const auto rename = [&](Store& own) {
        CommandJournal commands(own, host);
        TestCall call(R"({"id":"a","op":"host.rename","command_id":"one","name":"desk"})");
        return testing::textOf(renameHost(call, commands));
    };
    killBetweenStatements([&](Store& own) { rename(own); });
    EXPECT_EQ(rows("SELECT state,(SELECT value FROM meta WHERE key='computer_name') FROM commands"), "dispatched|desk");
    EXPECT_THAT(rename(*store), StartsWith(R"({"id":"a","ok":true,"command_id":"one","state":"dispatched")"));
}

} // namespace
} // namespace korvo::host
