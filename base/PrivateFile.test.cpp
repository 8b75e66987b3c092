/*
 * Tries private files on a real temporary folder: reading, replacing, locking, and secrets kept in
 * them. Replaced flushes, a limit on file sizes and a random source that yields nothing bring
 * about the failures. After most of them the tests look at the folder again, as the old content
 * must survive and no unfinished file may stay behind.
 */
#include "base/PrivateFile.h"

#include "base/SecretFile.h"
#include "base/Text.h"
#include "base/testing/Flushes.h"
#include "base/testing/SeededRandom.h"
#include "base/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo {
namespace {

namespace fs = std::filesystem;

class PrivateFile : public ::testing::Test {
protected:
    void put(const std::string& name, std::string_view content, mode_t mode = 0600)
    {
        std::ofstream(folder / name.c_str()) << content;
        // The stream creates the file with a mode that depends on the umask, so the wanted one is
        // set explicitly.
        ASSERT_EQ(::chmod((folder / name.c_str()).c_str(), mode), 0);
    }

    std::string contentOf(const std::string& name)
    {
        std::ifstream file(folder / name.c_str());
        return {std::istreambuf_iterator(file), {}};
    }

    Outcome write(const std::string& name, std::string_view content, Durable durable = Durable::yes)
    {
        return writeRecordFile(open.get(), name, asBytes(content), random, durable);
    }

    // Counts unfinished files too, which is how the tests notice one that was left behind.
    std::size_t entries() { return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder.path()), {})); }

    // Something of every kind that is no private file, each with content that must survive.
    std::vector<std::string> unsafeEntries()
    {
        // Private itself, and so not in the list below: it's the way through `link` that must be
        // refused.
        put("target", "kept");
        fs::create_symlink("target", folder / "link");
        fs::create_symlink("nowhere", folder / "dangling");
        put("readable", "kept", 0640);
        put("twice", "kept");
        // From here on both names have a link count of 2, so `twice` is refused as well as
        // `again`.
        fs::create_hard_link(folder / "twice", folder / "again");
        fs::create_directory(folder / "folder");
        ::mkfifo((folder / "pipe").c_str(), 0600);
        std::vector<std::string> names = {"link", "dangling", "readable", "twice", "again", "folder", "pipe"};
        // Only root can give a file to another user. As root may open it regardless of its mode,
        // the check of the owner has to refuse it.
        if (::getuid() == 0) {
            put("foreign", "kept");
            EXPECT_EQ(::chown((folder / "foreign").c_str(), 12345, 0), 0);
            names.push_back("foreign");
        }
        return names;
    }

    testing::TemporaryFolder folder;
    // Opened from `folder`, which must therefore be declared before it.
    FileDescriptor open{::open(folder.path().c_str(), O_RDONLY | O_DIRECTORY)};
    testing::SeededRandom random;
};

TEST_F(PrivateFile, ReadsBackWhatWasWritten)
{
    // A missing file is a result without content, not an error.
    EXPECT_EQ(readPrivateStateFile(open.get(), "record", 10).value(), std::nullopt);
    // "the second" has ten characters and just fits the limit of 10; below, a limit of 9 refuses
    // it.
    for (const auto* const content : {"first", "the second"}) {
        ASSERT_TRUE(write("record", content).has_value());
        EXPECT_EQ(readPrivateStateFile(open.get(), "record", 10).value()->text(), content);
    }
    EXPECT_EQ(readPrivateStateFile(open.get(), "record", 9).error(), Error::InvalidStateRecord);
    // An empty record can be written, but isn't accepted when it is read.
    EXPECT_TRUE(write("record", "").has_value());
    EXPECT_EQ(readPrivateStateFile(open.get(), "record", 10).error(), Error::InvalidStateRecord);
    // What the owner may do doesn't matter, as 0400 & 077 is 0.
    put("readonly", "x", 0400);
    EXPECT_EQ(readPrivateStateFile(open.get(), "readonly", 1).value()->text(), "x");
    EXPECT_EQ(fs::status(folder / "record").permissions(), fs::perms(0600));
    EXPECT_EQ(entries(), 2u);
}

TEST_F(PrivateFile, NeitherReadsNorReplacesNorLocksWhatIsntPrivate)
{
    const auto names = unsafeEntries();
    const std::size_t before = entries();
    for (const auto& name : names) {
        EXPECT_EQ(readPrivateStateFile(open.get(), name, 100).error(), Error::UnsafeStateFile) << name;
        EXPECT_EQ(write(name, "new").error(), Error::UnsafeStateFile) << name;
        EXPECT_EQ(openLocked(open.get(), name).error(), Error::UnsafeStateFile) << name;
        EXPECT_FALSE(readSecretFile(folder / name.c_str()).has_value()) << name;
        // This follows links, so `link` is checked through its target. The pipe must be left out,
        // as opening it to read would wait for a writer.
        if (fs::is_regular_file(folder / name.c_str())) {
            EXPECT_EQ(contentOf(name), "kept") << name;
        }
    }
    EXPECT_TRUE(fs::is_symlink(folder / "link"));
    // Nothing was added, neither an unfinished file nor a target for `dangling`.
    EXPECT_EQ(entries(), before);
}

TEST_F(PrivateFile, FlushesTheFileBeforeItGetsItsNameAndTheFolderAfter)
{
    std::vector<std::string> seen;
    // Notes at each flush what kind of file it is for and what `record` holds at that moment.
    const testing::Flushes flushes([&](int file) {
        struct stat status;
        ::fstat(file, &status);
        seen.push_back((S_ISDIR(status.st_mode) ? "folder, " : "file, ") + contentOf("record"));
        return testing::Flushes::reallyFlush(file);
    });
    ASSERT_TRUE(write("record", "old", Durable::no).has_value());
    EXPECT_TRUE(seen.empty());
    ASSERT_TRUE(write("record", "new").has_value());
    // The file is flushed while the name still has the old content, the folder once it has the new
    // one. The write without durability above flushed nothing.
    EXPECT_EQ(seen, (std::vector<std::string>{"file, old", "folder, new"}));
}

TEST_F(PrivateFile, KeepsTheOldRecordWhenTheNewOneCantBeSaved)
{
    ASSERT_TRUE(write("record", "old").has_value());
    for (const auto& [reason, error] : {std::pair{EIO, Error::AssetFlushFailed}, std::pair{ENOSPC, Error::StorageFull},
                                        std::pair{EDQUOT, Error::StorageFull}}) {
        // The first flush is the file's own, so its failure comes before the rename and `record`
        // isn't touched.
        const testing::Flushes flushes([&](int) {
            errno = reason;
            return -1;
        });
        EXPECT_EQ(write("record", "new").error(), error);
    }

    // The system writes what fits below the limit and then refuses.
    const auto ignored = std::signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit is lowered, since without privileges a lowered hard limit couldn't be
    // raised again. With the signal ignored, a write beyond ten bytes fails instead of ending the
    // process.
    const rlimit small{10, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const Outcome written = write("record", "longer than ten bytes");
    // Put back before anything is checked, as the limit holds for the whole process and whatever
    // else it writes.
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, ignored);
    EXPECT_EQ(written.error(), Error::StateRecordWriteFailed);

    testing::NoRandom none;
    // The random name is drawn first, so this fails before a file exists.
    EXPECT_EQ(writeRecordFile(open.get(), "record", {}, none).error(), Error::EntropyUnavailable);
    EXPECT_EQ(contentOf("record"), "old");
    EXPECT_EQ(entries(), 1u);
}

TEST_F(PrivateFile, IsLockedOnce)
{
    auto lock = openLocked(open.get(), "lock").value();
    // flock ties a lock to one opening of the file, so a second opening conflicts even within this
    // process.
    EXPECT_EQ(openLocked(open.get(), "lock").error(), Error::Busy);
    // Locking the same descriptor again turns its exclusive lock into a shared one, which lets
    // `other` in.
    ASSERT_TRUE(lockFile(lock.get(), Lock::shared).has_value());
    const auto other = openLocked(open.get(), "lock", Lock::shared).value();
    // Neither of two shared holders can become exclusive; once `lock` is closed, `other` can.
    EXPECT_EQ(lockFile(lock.get()).error(), Error::Busy);
    lock.reset();
    EXPECT_TRUE(lockFile(other.get()).has_value());
}

TEST_F(PrivateFile, HoldsOneSecretText)
{
    struct Case {
        std::string content;
        std::optional<std::string> text;
    };
    const std::string longest(4096, 'x');
    // Line ends are cut from the end, and a text that is empty then is refused. Spaces within
    // stay. 4096 characters are accepted, 4097 aren't.
    for (const Case& each : {Case{"word\r\n\n", "word"}, Case{"two words", "two words"}, Case{"\r\n\n", {}},
                             Case{"", {}}, Case{longest, longest}, Case{longest + 'x', {}}}) {
        put("secret", each.content);
        const auto read = readSecretFile(folder / "secret");
        if (each.text)
            EXPECT_EQ(read.value().text(), *each.text);
        else
            EXPECT_EQ(read.error(), Error::BackupPassphraseFile);
    }
    EXPECT_EQ(readSecretFile(folder / "missing").error(), Error::BackupPassphraseFile);
    // The content would do, so the error is about the mode and not the passphrase.
    put("secret", "word", 0644);
    EXPECT_EQ(readSecretFile(folder / "secret").error(), Error::UnsafeStateFile);
}

TEST_F(PrivateFile, StandardInputMayBeOfAnyKind)
{
    // With this mode the file would be refused by its name, as the test above shows, but "-" takes
    // it.
    put("input", "piped\n", 0644);
    // Keeps the real standard input so that it can be put back, as the tests share one process.
    const FileDescriptor before(::dup(STDIN_FILENO));
    ::dup2(FileDescriptor(::open((folder / "input").c_str(), O_RDONLY)).get(), STDIN_FILENO);
    const auto read = readSecretFile("-");
    // Reading must not close the descriptor, which belongs to the process and not to the reader.
    EXPECT_GE(::fcntl(STDIN_FILENO, F_GETFD), 0) << "it stays open";
    ::dup2(before.get(), STDIN_FILENO);
    EXPECT_EQ(read.value().text(), "piped");
}

TEST_F(PrivateFile, GeneratedPassphrasesDiffer)
{
    // Both come from the same seeded source, so they differ only because the second draw continues
    // where the first ended.
    const SecretBytes one = generatePassphrase(random).value(), other = generatePassphrase(random).value();
    EXPECT_FALSE(one == other);
    for (const auto& each : {one.text(), other.text()}) {
        EXPECT_EQ(each.size(), 32u);
        EXPECT_TRUE(isSafeName(each));
    }
}

} // namespace
} // namespace korvo
