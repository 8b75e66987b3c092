/*
 * Runs the guardian files against a real folder that is made anew for each test. The test itself
 * plays the guardian: it holds the lease from createLease to be alive and closes it to die. The
 * cases follow one guardian from its first file to being forgotten, fix the bytes of the records,
 * and check an earlier start of the computer, unsafe files and a damaged record.
 */
#include "host/process/guardian/GuardianFiles.h"

#include "base/testing/TemporaryFolder.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

namespace korvo::host {
namespace {

namespace files = std::filesystem;

const core::IncarnationId run = core::IncarnationId::fromHex(std::string(32, 'd')).value();

class GuardianFilesTest : public ::testing::Test {
protected:
    void SetUp() override
    {
        files::create_directory(path());
        // Only the owner gets rights here, whatever the umask of the test run is.
        files::permissions(path(), files::perms::owner_all);
        state = FileDescriptor(::open(folder.path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        processes = openEntry(state.get(), "processes", O_RDONLY | O_DIRECTORY);
    }

    std::string path() const { return folder / "processes"; }
    std::string path(GuardianFile file) const { return path() + '/' + nameOf(run, file); }
    // Both helpers use the incarnation or descriptors of the fixture, and status() expects
    // success, since it reads the result without a check.
    auto list(bool dead = false) const { return listGuardians(state.get(), processes.get(), dead); }
    GuardianState status() const { return guardianStatus(processes.get(), run)->state; }

    const testing::TemporaryFolder folder;
    FileDescriptor state;
    FileDescriptor processes;
};

TEST_F(GuardianFilesTest, TellWhatBecameOfAGuardian)
{
    EXPECT_EQ(status(), GuardianState::none);
    // An optional, so that reset() below can close the lease and with it release the lock.
    std::optional lease(createLease(processes.get(), run).value());
    EXPECT_EQ(list().error(), Error::GuardianRegistryFailed) << "it can't be reached";
    const FileDescriptor listener = listenAsGuardian(processes.get(), run).value();
    EXPECT_EQ(status(), GuardianState::live);
    EXPECT_EQ(list()->size(), 1u);
    EXPECT_EQ(forgetGuardian(processes.get(), run).error(), Error::Busy);
    EXPECT_EQ(createLease(processes.get(), run).error(), Error::PathAlreadyExists);

    // From here on the guardian is dead without an exit record, so only the list with `dead` shows
    // it.
    lease.reset();
    EXPECT_EQ(status(), GuardianState::died);
    EXPECT_TRUE(list()->empty());
    EXPECT_EQ(list(true)->size(), 1u);

    // With the record the same guardian has ended properly, and drops out of that list too.
    writeExitRecord(processes.get(), run, 129).value();
    EXPECT_EQ(guardianStatus(processes.get(), run)->exitStatus, 129);
    EXPECT_TRUE(list(true)->empty());
    ASSERT_TRUE(forgetGuardian(processes.get(), run));
    EXPECT_TRUE(files::is_empty(path()));
}

TEST_F(GuardianFilesTest, HaveTheFormThatOtherVersionsKnow)
{
    const FileDescriptor lease = createLease(processes.get(), run).value();
    sealLease(lease.get(), GuardianKey(), 7, {.id = 8, .started = 9}).value();
    writeExitRecord(processes.get(), run, 3).value();
    const auto contentOf = [](const std::string& name) {
        std::ifstream file(name);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    const std::string record = contentOf(path(GuardianFile::lease));
    // 73 bytes of lease and 48 of seal.
    ASSERT_EQ(record.size(), 121u);
    EXPECT_EQ(record.substr(0, 37), "KRVL\x01" + run.text());
    // Right behind the lease: guardian 7 and agent 8 in four little-endian bytes each, then the
    // first byte of the start time 9.
    EXPECT_EQ(record.substr(73, 9), std::string("\7\0\0\0\x08\0\0\0\x09", 9));
    EXPECT_EQ(contentOf(path(GuardianFile::exit)), "KRVE\x01\x03" + run.text());
}

TEST_F(GuardianFilesTest, KnowGuardiansThatDiedWithTheComputer)
{
    (void)createLease(processes.get(), run).value();
    // The start id begins at 37, after 4 bytes of magic, 1 of version and 32 of incarnation. The
    // new one has the right form, but isn't that of this start. The lease was closed at once
    // above, so it counts as released.
    std::fstream(path(GuardianFile::lease), std::ios::in | std::ios::out).seekp(37)
        << "00000000-0000-0000-0000-000000000000";
    EXPECT_EQ(status(), GuardianState::earlierStart);
    EXPECT_TRUE(list(true)->empty());
}

TEST_F(GuardianFilesTest, AreNeitherTrustedNorRemovedWhenOthersCouldReachThem)
{
    const auto put = [&](GuardianFile file) { std::ofstream(path(file)) << "x"; };
    // Each case makes one entry that has to fail the listing and still be there afterwards.
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"readable", [&] { put(GuardianFile::exit); }},
        {"linked", [&] { files::create_symlink("/etc/passwd", path(GuardianFile::stage)); }},
        {"no socket", [&] { put(GuardianFile::socket); }},
        {"a folder", [&] { files::create_directory(path(GuardianFile::lease)); }},
    };
    for (const auto& [what, make] : cases) {
        make();
        EXPECT_EQ(list().error(), Error::UnsafeStateFile) << what;
        EXPECT_FALSE(files::is_empty(path())) << what;
        // Emptied by hand, so that the next case meets only its own entry.
        for (const auto& entry : files::directory_iterator(path()))
            files::remove(entry);
    }
}

TEST_F(GuardianFilesTest, DontCountADamagedRecordAsAnEnd)
{
    (void)createLease(processes.get(), run).value();
    writeExitRecord(processes.get(), run, 0).value();
    // One byte too many makes 39, and the status 0 in the record must not be believed.
    std::ofstream(path(GuardianFile::exit), std::ios::app) << "x";
    EXPECT_EQ(status(), GuardianState::died);
}

} // namespace
} // namespace korvo::host
