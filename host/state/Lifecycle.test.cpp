/*
 * Checks the lifecycle record against its exact text on disk, in both directions. One test writes
 * records and compares the file byte for byte, then reads it back; the other puts handmade text in
 * the file and expects a particular error for each defect. Both go through the fixture's temporary
 * folder and its open descriptor.
 */
#include "host/state/Lifecycle.h"

#include "base/FileDescriptor.h"
#include "base/testing/SeededRandom.h"
#include "base/testing/TemporaryFolder.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace korvo::host {
namespace {

class Lifecycle : public ::testing::Test {
protected:
    std::string written()
    {
        std::ifstream file(folder / "host.lifecycle");
        return {std::istreambuf_iterator<char>(file), {}};
    }

    Result<std::optional<HostLifecycle>> read(const std::string& text)
    {
        // The stream is a temporary, so the text is flushed and the file closed at the end of this
        // statement, before the mode is set and the record read.
        std::ofstream(folder / "host.lifecycle") << text;
        ::chmod((folder / "host.lifecycle").c_str(), 0600);
        return readHostLifecycle(state.get());
    }

    korvo::testing::TemporaryFolder folder;
    // Declared after the folder, because members are initialized in order and this opens its path.
    FileDescriptor state = openEntry(AT_FDCWD, folder.path(), O_RDONLY | O_DIRECTORY);
    korvo::testing::SeededRandom random;
    const std::string id = "000102030405060708090a0b0c0d0e0f";
};

TEST_F(Lifecycle, ListsIncarnationsOnlyWhereTheyWereHandedOver)
{
    // The phase stays at its default, dirty, although a list is given: the first write must drop
    // it. The inode is the largest 64-bit number, which has to survive as an exact integer.
    HostLifecycle run{.host = HostId::fromHex(id).value(),
                      .publicKey = {{1}},
                      .incarnations = std::vector<core::IncarnationId>(1),
                      .leaseDevice = 3,
                      .leaseInode = ~0ull};
    // The key is 32 bytes, the first of them 1: "01" and 62 zeros.
    const std::string start = R"({"version":1,"host":")" + id + R"(","public_key":"01)" + std::string(62, '0') +
        R"(","generation":")" + std::string(32, '0') + R"(","phase":)";
    const std::string end = R"("lease_device":3,"lease_inode":18446744073709551615)";

    // Before the first write there is no file, which is an empty result and no error.
    EXPECT_EQ(readHostLifecycle(state.get()).value(), std::nullopt);
    ASSERT_TRUE(writeHostLifecycle(state.get(), run, random));
    EXPECT_EQ(written(), start + R"("dirty",)" + end + "}");
    run.phase = HostLifecyclePhase::handoff;
    run.directoryDevice = 5;
    run.directoryInode = 6;
    ASSERT_TRUE(writeHostLifecycle(state.get(), run, random));
    EXPECT_EQ(written(), start + R"("handoff","incarnations":[")" + std::string(32, '0') + R"("],)" + end +
                  R"(,"directory_device":5,"directory_inode":6})");
    // Equal only if the list and both optional directory numbers come back too.
    EXPECT_EQ(readHostLifecycle(state.get()).value(), run);
}

TEST_F(Lifecycle, RefusesWhatNoHostWrites)
{
    // An empty host or key stands for a valid default. The text in more follows the phase
    // directly, so it has to begin with a comma.
    const auto record = [&](std::string phase, std::string more = "", std::string host = "", std::string key = "") {
        return R"({"host":")" + (host.empty() ? id : host) + R"(","generation":")" + id + R"(","public_key":")" +
               (key.empty() ? std::string(64, 'a') : key) + R"(","lease_device":1,"lease_inode":2,"phase":")" + phase +
               "\"" + more + "}";
    };
    // Placed between two equal identifiers below, so that the duplicates aren't neighbours in the
    // file.
    const std::string other(32, 'b');
    // The base record is accepted without a version, which then defaults to 1, and null counts as
    // an absent directory number. The refusals below thus come from the one thing each case
    // changes.
    EXPECT_TRUE(read(record("clean", R"(,"directory_device":null)")).value());

    std::string many;
    // Counts from 0 to 256, which gives 257 different identifiers, one more than mostIncarnations.
    for (int number = 0; number <= 256; ++number)
        many += fmt::format(R"({}"{:032x}")", number == 0 ? "" : ",", number);
    // Uppercase hex is refused for both host and key, but with different errors, since only a bad
    // identifier is turned into InvalidStateRecord. The last case is an empty file, which is
    // damage, unlike a missing one.
    const std::pair<std::string, Error> cases[] = {
        {record("clean", R"(,"version":2)"), Error::InvalidStateRecord},
        {record("clean", R"(,"incarnations":[")" + id + "\"]"), Error::InvalidStateRecord},
        {record("handoff", R"(,"incarnations":[")" + id + R"(",")" + other + R"(",")" + id + "\"]"),
         Error::InvalidStateRecord},
        {record("handoff", R"(,"incarnations":[)" + many + "]"), Error::InvalidStateRecord},
        {record("clean", "", std::string(32, 'A')), Error::InvalidStateRecord},
        {record("clean", "", "", std::string(64, '0')), Error::InvalidDevice},
        {record("clean", "", "", std::string(64, 'A')), Error::InvalidDevice},
        {record("1"), Error::InvalidEnumTag},
        {record("clean", R"(,"owner":1)"), Error::UnknownField},
        {record("clean", R"(,"phase":"clean")"), Error::DuplicateField},
        {R"({"phase":"clean"})", Error::MissingField},
        {"", Error::InvalidStateRecord},
    };
    for (const auto& [text, error] : cases)
        EXPECT_EQ(read(text).error(), error) << text;
}

} // namespace
} // namespace korvo::host
