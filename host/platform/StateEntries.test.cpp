/*
 * Runs the state directory functions against real files, links and sockets in a temporary folder.
 * The fixture holds that folder and a descriptor of it, which most tests pass as the state
 * directory; `put` writes a file with exact permissions. The tests typically go from an accepted
 * entry to a slightly changed one that must be refused, and check that the refusal has altered
 * nothing.
 */
#include "host/platform/StateEntries.h"

#include "base/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace korvo::host {
namespace {

namespace fs = std::filesystem;

class StateEntries : public ::testing::Test {
protected:
    // An existing file is rewritten in place and keeps its inode, on which the stamp test relies.
    // The mode is set separately because the umask limits what creation gives, and because an old
    // file would keep its old mode.
    void put(const char* name, std::string_view content = "x", mode_t mode = 0600)
    {
        std::ofstream(folder / name) << content;
        ASSERT_EQ(::chmod((folder / name).c_str(), mode), 0);
    }

    FileDescriptor open(const std::string& path) { return FileDescriptor(::open(path.c_str(), O_RDONLY)); }

    korvo::testing::TemporaryFolder folder;
    // Must stay below `folder`: members are initialized in order of declaration, and this one
    // opens the folder's path.
    FileDescriptor state{open(folder.path())};
};

TEST_F(StateEntries, OpensOnlyAPrivateDirectory)
{
    EXPECT_TRUE(korvo_host_directory(folder / "new").has_value());
    // The second call finds the directory in place, which must be as good as having made it.
    EXPECT_TRUE(korvo_host_directory(folder / "new").has_value());
    EXPECT_EQ(fs::status(folder / "new").permissions(), fs::perms(0700));

    // The target is private and was accepted just above, so it is the link alone that is refused.
    fs::create_symlink("new", folder / "link");
    EXPECT_EQ(korvo_host_directory(folder / "link").error(), Error::UnsafeStateDirectory);
    ::chmod((folder / "new").c_str(), 0750);
    EXPECT_EQ(korvo_host_directory(folder / "new").error(), Error::UnsafeStateDirectory);
    EXPECT_EQ(fs::status(folder / "new").permissions(), fs::perms(0750)) << "it isn't repaired";
    put("file");
    EXPECT_EQ(korvo_host_directory(folder / "file").error(), Error::UnsafeStateDirectory);
    // Only the last part of a path is created; here its parent is missing, so `mkdir` fails.
    EXPECT_EQ(korvo_host_directory(folder / "missing/new").error(), Error::UnsafeStateDirectory);
    EXPECT_EQ(korvo_host_directory("relative").error(), Error::InvalidPath);
}

TEST_F(StateEntries, IsLockedByOne)
{
    auto lock = korvo_host_lock(state.get()).value();
    // Refused even within the same process, so the lock belongs to the opened file and not to the
    // process.
    EXPECT_EQ(korvo_host_lock(state.get()).error(), Error::Busy);
    // Closing the descriptor is all it takes to unlock.
    lock.reset();
    EXPECT_TRUE(korvo_host_lock(state.get()).has_value());
}

TEST_F(StateEntries, AStampTellsWhatChanged)
{
    put("record", "one");
    const auto file = open(folder / "record");
    const StateStamp before = korvo_host_state_stamp(file.get(), StampKind::privateFile).value();
    EXPECT_EQ(before.size, 3u);
    // A second descriptor gives an equal stamp: opening a file to read changes none of the fields.
    EXPECT_EQ(korvo_host_state_stamp(open(folder / "record").get(), StampKind::privateFile).value(), before);

    // Same inode, but 6 bytes in place of 3, so the stamps differ even if the clock is too coarse
    // to tell the two writes apart.
    put("record", "longer");
    const StateStamp changed = korvo_host_state_stamp(file.get(), StampKind::privateFile).value();
    EXPECT_TRUE(changed.isSameFile(before));
    EXPECT_NE(changed, before);

    // Both files exist at once before the rename, so their inodes must differ. Afterwards `file`
    // still refers to the old one, while the name leads to the new one.
    put("other", "longer");
    fs::rename(folder / "other", folder / "record");
    const auto replaced = open(folder / "record");
    EXPECT_FALSE(korvo_host_state_stamp(replaced.get(), StampKind::privateFile).value().isSameFile(before));
    EXPECT_FALSE(korvo_host_fd_matches_entry(state.get(), "record", file.get()));
    EXPECT_TRUE(korvo_host_fd_matches_entry(state.get(), "record", replaced.get()));
    EXPECT_FALSE(korvo_host_fd_matches_entry(state.get(), "missing", file.get()));
}

TEST_F(StateEntries, AStampIsOnlyForItsKind)
{
    const auto passes = [&](const std::string& path, StampKind kind) {
        // The temporary descriptor lives until the end of the full expression, long enough for the
        // stamp.
        return korvo_host_state_stamp(open(path).get(), kind).has_value();
    };
    fs::create_directory(folder / "shared");
    ::chmod((folder / "shared").c_str(), 0755);
    put("file");
    EXPECT_TRUE(passes(folder.path(), StampKind::privateDirectory));
    EXPECT_FALSE(passes(folder.path(), StampKind::privateFile));
    EXPECT_FALSE(passes(folder / "file", StampKind::privateDirectory));
    EXPECT_FALSE(passes(folder / "shared", StampKind::privateDirectory));
    // With 0755 others may look but not write: enough for a trusted directory, too much for a
    // private one. The 0775 below lets the group write and fails both.
    EXPECT_TRUE(passes(folder / "shared", StampKind::trustedDirectory));
    ::chmod((folder / "shared").c_str(), 0775);
    EXPECT_FALSE(passes(folder / "shared", StampKind::trustedDirectory));
    // Root's, for everyone to write, with the sticky bit.
    EXPECT_TRUE(passes("/tmp", StampKind::trustedDirectory));
    EXPECT_FALSE(passes("/tmp", StampKind::privateDirectory));
}

TEST_F(StateEntries, AnswersWhatLiesInTheDirectory)
{
    put("file", "12345");
    fs::create_symlink("nowhere", folder / "dangling");
    EXPECT_TRUE(korvo_host_state_entry(state.get(), "file").value());
    EXPECT_TRUE(korvo_host_state_entry(state.get(), "dangling").value());
    EXPECT_FALSE(korvo_host_state_entry(state.get(), "missing").value());
    // An invalid directory descriptor fails with something other than `ENOENT`, which must not be
    // taken for a missing file.
    EXPECT_EQ(korvo_host_state_entry(-1, "missing").error(), Error::StorageFailed);

    EXPECT_TRUE(korvo_host_file_safe(state.get(), "file").has_value());
    EXPECT_TRUE(korvo_host_file_safe(state.get(), "missing").has_value());
    // A second hard link is another way to the same content, so the file stops being private
    // although its mode is still 0600.
    fs::create_hard_link(folder / "file", folder / "again");
    EXPECT_EQ(korvo_host_file_safe(state.get(), "file").error(), Error::UnsafeStateFile);

    const auto metadata = korvo_host_file_metadata_at(state.get(), "file").value();
    // The mode is passed on whole, with the bits of the file type and not just the permissions.
    EXPECT_EQ(metadata.mode, static_cast<std::uint32_t>(S_IFREG | 0600));
    EXPECT_EQ(metadata.owner, ::getuid());
    EXPECT_EQ(metadata.links, 2u);
    EXPECT_EQ(korvo_host_file_metadata_at(state.get(), "missing").error(), Error::FileNotFound);

    // Two names of one inode are one program.
    EXPECT_EQ(korvo_host_program_identity(folder / "file").value(),
              korvo_host_program_identity(folder / "again").value());
    EXPECT_EQ(korvo_host_file_size(folder / "file").value(), 5u);
    EXPECT_EQ(korvo_host_file_size(folder.path()).error(), Error::UnsafeStateFile);
}

TEST_F(StateEntries, RemovesOnlyItsOwnSocket)
{
    const auto listenAt = [&](const char* name) {
        // The path starts as all zeros and the copy leaves the last byte alone, so it stays
        // terminated. A longer path would be cut short.
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        (folder / name).copy(address.sun_path, sizeof address.sun_path - 1);
        const FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM, 0));
        // Binding creates the entry, which stays behind when the descriptor is closed at the end
        // of the lambda. That is the leftover a new listener has to clear away.
        ASSERT_EQ(::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    };
    listenAt("host.sock");
    ::chmod((folder / "host.sock").c_str(), 0666);
    EXPECT_EQ(korvo_host_state_remove_socket(state.get(), "host.sock").error(), Error::UnsafeStateFile);
    ::chmod((folder / "host.sock").c_str(), 0600);
    EXPECT_TRUE(korvo_host_state_remove_socket(state.get(), "host.sock").has_value());
    EXPECT_FALSE(fs::exists(folder / "host.sock"));
    // Nothing left to remove is a success too.
    EXPECT_TRUE(korvo_host_state_remove_socket(state.get(), "host.sock").has_value());

    // A regular file under the socket's name is refused and must survive.
    put("host.sock");
    EXPECT_EQ(korvo_host_state_remove_socket(state.get(), "host.sock").error(), Error::UnsafeStateFile);
    EXPECT_TRUE(fs::exists(folder / "host.sock"));
}

TEST_F(StateEntries, PutsALogBesideADatabaseThatIsOnlyRead)
{
    EXPECT_EQ(korvo_host_readonly_wal(state.get()).error(), Error::FileNotFound);
    put("host.sqlite");
    ASSERT_TRUE(korvo_host_readonly_wal(state.get()).has_value());
    EXPECT_EQ(fs::file_size(folder / "host.sqlite-wal"), 0u);
    // A log with content has to keep its 7 bytes, since creating one applies only where none
    // exists.
    put("host.sqlite-wal", "commits");
    EXPECT_TRUE(korvo_host_readonly_wal(state.get()).has_value());
    EXPECT_EQ(fs::file_size(folder / "host.sqlite-wal"), 7u);
    // The database is still fine here; the log's mode alone causes the refusal.
    put("host.sqlite-wal", "commits", 0644);
    EXPECT_EQ(korvo_host_readonly_wal(state.get()).error(), Error::UnsafeStateFile);
}

TEST_F(StateEntries, OpensCredentials)
{
    EXPECT_EQ(korvo_host_credentials_file(state.get(), "auth.json", CredentialsUse::read).error(), Error::FileNotFound);
    // Writing creates the missing file, reading doesn't.
    EXPECT_TRUE(korvo_host_credentials_file(state.get(), "auth.json", CredentialsUse::write).has_value());
    put("auth.json", "old");
    EXPECT_TRUE(korvo_host_credentials_file(state.get(), "auth.json", CredentialsUse::read).has_value());
    EXPECT_EQ(fs::file_size(folder / "auth.json"), 3u);
    // Each differs from 0600 in another way: 0640 lets the group read, 0400 lacks the owner's
    // right to write, and 0700 adds the right to execute. The match must be exact, not merely
    // strict enough.
    for (const mode_t mode : {0640, 0400, 0700}) {
        ::chmod((folder / "auth.json").c_str(), mode);
        EXPECT_EQ(korvo_host_credentials_file(state.get(), "auth.json", CredentialsUse::read).error(), Error::UnsafeStateFile);
    }
    EXPECT_EQ(fs::file_size(folder / "auth.json"), 3u);
    ::chmod((folder / "auth.json").c_str(), 0600);
    // Opening to write empties the file at once, before a byte is written.
    EXPECT_TRUE(korvo_host_credentials_file(state.get(), "auth.json", CredentialsUse::write).has_value());
    EXPECT_EQ(fs::file_size(folder / "auth.json"), 0u);
}

TEST_F(StateEntries, AnAccountIsUsedByOneAtATime)
{
    EXPECT_TRUE(korvo_host_account_available(folder.path()).value());
    // Succeeds only because the question before it has released the lock it took to find out.
    auto lock = korvo_host_account_lock(folder.path()).value();
    EXPECT_FALSE(korvo_host_account_available(folder.path()).value());
    lock.reset();
    EXPECT_TRUE(korvo_host_account_available(folder.path()).value());
    // A folder that is missing is an error and not a "no", and it isn't created.
    EXPECT_EQ(korvo_host_account_available(folder / "missing").error(), Error::UnsafeStateDirectory);
}

} // namespace
} // namespace korvo::host
