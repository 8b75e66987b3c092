/*
 * Checks that copying a state directory gives the copy a relay instance of its own, and that a
 * conflict yields only to an approval naming exactly that instance. The fixture writes markers
 * straight into the folder, and the tests read them back through the real functions.
 */
#include "host/state/CopyMarkers.h"

#include "base/FileDescriptor.h"
#include "base/testing/SeededRandom.h"
#include "base/testing/TemporaryFolder.h"
#include "host/platform/ProcessRegistry.h"
#include "host/state/RelayInstance.h"
#include "host/store/StateFolder.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace korvo::host {
namespace {

namespace fs = std::filesystem;

class CopyMarkers : public ::testing::Test {
protected:
    void put(const char* name, std::string_view content)
    {
        std::ofstream(folder / name, std::ios::binary) << content;
        ::chmod((folder / name).c_str(), 0600);
    }

    // Opens the folder anew on each call, so an equal answer must come from what was stored there.
    RelayInstanceId instanceOf(const char* name)
    {
        return loadRelayInstanceLocked(StateFolder::open(folder / name).value(), random).value();
    }

    korvo::testing::TemporaryFolder folder;
    korvo::testing::SeededRandom random;
    StateFolder state = StateFolder::open(folder / "state").value();
};

TEST_F(CopyMarkers, EachCopyIsAnotherRelayInstance)
{
    const RelayInstanceId first = instanceOf("state");
    EXPECT_EQ(instanceOf("state"), first);
    fs::copy(folder / "state", folder / "copy", fs::copy_options::recursive);
    const RelayInstanceId second = instanceOf("copy");
    // The copied directory brought the first instance's record along, yet must not go on using it.
    EXPECT_NE(second, first);
    EXPECT_EQ(instanceOf("copy"), second);
    EXPECT_EQ(instanceOf("state"), first);

    // A damaged or empty record is an error; it isn't quietly replaced by a new instance.
    put("state/host.relay-instance", std::string(47, 'x'));
    EXPECT_EQ(loadRelayInstanceLocked(state, random).error(), Error::InvalidStateRecord);
    put("state/host.relay-instance", "");
    EXPECT_EQ(loadRelayInstanceLocked(state, random).error(), Error::InvalidStateRecord);
}

TEST_F(CopyMarkers, OnlyThisCopysApprovalSettlesAConflict)
{
    const std::string own(asText(instanceOf("state").bytes()));
    const FileDescriptor lock = korvo_host_processes_lock(state.folder()).value();
    // Turns outcome and identifier into one text, so that a single comparison covers both.
    const auto check = [&](TakeOver takeOver) {
        std::string host;
        const Outcome outcome = checkHostCopyConflict(state, takeOver, lock.get(), random, host);
        return outcome ? "served" : fmt::format("{} {}", errorName(outcome.error()), host);
    };
    EXPECT_EQ(check(TakeOver::refused), "served");
    const std::string host(32, 'c');
    put("state/host.copy-conflict", host);
    EXPECT_EQ(check(TakeOver::allowed), "HostCopyConflict " + host);

    // In turn: the note that a copy has yet to ask, 24 bytes, 26 bytes, and the right 25 bytes
    // with another instance.
    for (const std::string& approval : {std::string("1"), "take-over" + own.substr(1), "take-over" + own + "x",
                                        "take-over" + std::string(16, 'x')}) {
        put("state/host.copy-check", approval);
        EXPECT_EQ(check(TakeOver::allowed), "HostCopyConflict " + host) << approval.size();
    }
    put("state/host.copy-check", "take-over" + own);
    EXPECT_EQ(check(TakeOver::allowed), "served");
    // The same approval counts for nothing where the caller refuses a take-over.
    EXPECT_EQ(check(TakeOver::refused), "HostCopyConflict " + host);

    // A marker that says nothing is still one.
    put("state/host.copy-conflict", "");
    // The text ends in a space because an empty marker names no host.
    EXPECT_EQ(check(TakeOver::refused), "HostCopyConflict ");

    // Were the check marker overwritten with "1" here, the next line would report the conflict
    // again.
    ASSERT_TRUE(markCopyCheck(state, random));
    EXPECT_EQ(check(TakeOver::allowed), "served") << "the approval stays";
}

} // namespace
} // namespace korvo::host
