/*
 * Pins what a person reads when a start fails, and the search that finds what is wrong with a
 * state directory. The first three tests need no files: they pass an error and a `StartupFailure`
 * to `explain` or `reportOf` and look at the text, in all languages only for places left open. The
 * last one builds a real directory, spoils it step by step and asks `findUnsafeFile` and
 * `examineDirectory` after each step. Its steps build on one another, so moving one changes what
 * the later ones expect.
 */
#include "host/entry/StartupFailure.h"

#include "base/testing/TemporaryFolder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

namespace fs = std::filesystem;

const Texts english(Language::english);

TEST(StartupFailure, IsExplainedWithWhatIsKnown)
{
    // An error stands here more than once where the known facts change the sentence: a stored
    // format of 15 against a supported 14 is called newer, while 9 against 14 is only one that
    // can't be read.
    const struct {
        Error error;
        // Members that a case doesn't name keep their defaults, so `{}` checks the text for an
        // error of which nothing else is known.
        StartupFailure failure;
        // Has to occur somewhere in the explanation, so the words around it can change without
        // breaking the case.
        std::string_view part;
    } cases[] = {
        {Error::StorageFull, {}, "The disk that holds the state directory is full"},
        {Error::InvalidStateDirectory, {}, "not an empty path;"},
        {Error::FileNotFound, {.stateDirectory = "/a/b/c"}, "/a/b/c does not exist; create it (mkdir -p /a/b)"},
        {Error::UnsafeStateFile, {.unsafeFile = "/s/host.store"}, "/s/host.store must be a regular file"},
        {Error::UnsafeStateFile, {.stateDirectory = "/s"}, "A file in /s is a link"},
        {Error::UnsafeStateDirectory, {.stateDirectory = "/s"}, "/s must be a folder"},
        {Error::UnsafeStateDirectory,
         {.stateDirectory = "/s", .unsafeDirectory = UnsafeDirectory::parentOpenToOthers},
         "Others can change /, the folder"},
        {Error::IncompatibleHostState,
         {.stateDirectory = "/s", .storedFormat = 15, .supportedFormat = 14},
         "newer Korvo (storage format 15), and this korvo-host 0.1.5 reads formats up to 14;"},
        {Error::IncompatibleHostState,
         {.stateDirectory = "/s", .storedFormat = 9, .supportedFormat = 14},
         "by a Korvo build this korvo-host 0.1.5 cannot read"},
        {Error::StoreKeyMissing, {.state = {.missingKeyFile = "/.key"}}, "should be in /.key, beside"},
        {Error::StoreKeyMissing, {}, "is not in this computer's key store"},
        {Error::StorePlaintext, {.stateDirectory = "/s"}, "is encrypted, but /s/host.sqlite"},
        {Error::HostIdentityRunning, {.state = {.runningFrom = "/t"}}, "on this computer, from /t;"},
        {Error::HostIdentityRunning, {}, "on this computer; nothing"},
        {Error::HostCopyConflict,
         {.stateDirectory = "/s", .state = {.conflictingHost = "12ab"}},
         "--state-dir \"/s\" --confirm-host 12ab,"},
        {Error::BackupTooLarge, {}, "larger than the 512 MiB"},
        {Error::CorruptStorage, {.stateDirectory = "/s"}, "could not start with /s;"},
    };
    for (const auto& [error, failure, part] : cases)
        EXPECT_TRUE(explain(english, error, failure).contains(part)) << explain(english, error, failure);
}

TEST(StartupFailure, KeepsItsNameHoweverLongTheRestIs)
{
    // The path alone has 201 characters, twice the limit below, so the cut has to fall inside it.
    const StartupFailure failure{.stateDirectory = "/" + std::string(200, 's')};
    const std::string report = reportOf(english, Error::CorruptStorage, failure, 100);
    EXPECT_EQ(report.size(), 100);
    // The ending " (CorruptStorage)\n" takes 18 of the 100 bytes, which leaves 82 for the
    // explanation; the cut is made before the name and not at the end of the whole.
    EXPECT_TRUE(report.ends_with("sss (CorruptStorage)\n")) << report;
}

// Every error has an explanation in every language that fills all its places.
TEST(StartupFailure, LeavesNoPlaceOpen)
{
    // The list is generated from the same kind of entries as the error names, so an error added to
    // the file is tested without a change here.
    constexpr Error errors[] = {
#define KORVO_ERROR(name) Error::name,
#include "base/ErrorNames.inc"
#undef KORVO_ERROR
    };
    // The index is cast to a `Language`, so the languages have to be numbered from 0 without a
    // gap.
    for (std::size_t language = 0; language < languageCount; ++language)
        for (const Error error : errors)
            EXPECT_FALSE(explain(Texts(static_cast<Language>(language)), error, {}).contains('{')) << errorName(error);
}

TEST(UnsafeState, IsFound)
{
    const testing::TemporaryFolder place;
    const std::string state = place / "state";
    // The umask can take bits away from the mode given to `open`, so the wanted mode is set by
    // `chmod` afterwards. An old file goes first, so that each call starts anew.
    const auto put = [&](const std::string& path, mode_t mode) {
        fs::remove(path);
        ::close(::open(path.c_str(), O_CREAT | O_WRONLY, 0600));
        ::chmod(path.c_str(), mode);
    };
    ::mkdir(state.c_str(), 0700);
    put(state + "/host.sqlite", 0600);
    // Others can read this one, but its name isn't among the state files, so it doesn't count.
    put(state + "/notes", 0644);
    // It has the name of a state file but is a directory, and those are passed over.
    fs::create_directory(state + "/host.lock");
    EXPECT_EQ(findUnsafeFile(state), "");
    EXPECT_EQ(examineDirectory(state), UnsafeDirectory::no);

    // Key files lie beside the state directory, in the folder that holds it.
    const std::string key = place / ".korvo-store-key-00";
    put(key, 0640);
    EXPECT_EQ(findUnsafeFile(state), key);
    ::mkfifo((state + "/host.store").c_str(), 0600);
    // A FIFO is no regular file, so it counts even with mode 0600. It is told instead of the key,
    // which is still open to the group, because the state directory is searched first.
    EXPECT_EQ(findUnsafeFile(state), state + "/host.store");
    fs::remove(state + "/host.store");
    put(state + "/host.sqlite", 0604);
    EXPECT_EQ(findUnsafeFile(state), state + "/host.sqlite");

    const std::string link = place / "link";
    fs::create_symlink(state, link);
    EXPECT_EQ(examineDirectory(link), UnsafeDirectory::link);
    // Nothing is searched through a link, so host.sqlite with its mode 0604 isn't told. The link's
    // own parent is still `place`, where the key is found.
    EXPECT_EQ(findUnsafeFile(link), key);
    EXPECT_EQ(examineDirectory(key), UnsafeDirectory::notAFolder);
    ::chmod(state.c_str(), 0710);
    // 0710 leaves the group one bit, 010, and that is enough.
    EXPECT_EQ(examineDirectory(state), UnsafeDirectory::openToOthers);
    ::chmod(state.c_str(), 0700);
    ::chmod(place.path().c_str(), 0777);
    // The directory itself is private again; now anyone could rename it or put another in its
    // place.
    EXPECT_EQ(examineDirectory(state), UnsafeDirectory::parentOpenToOthers);
    ::chmod(place.path().c_str(), 01777);
    // With the sticky bit others can't move what isn't theirs, so the same write bits do no harm.
    EXPECT_EQ(examineDirectory(state), UnsafeDirectory::no);
}

} // namespace
} // namespace korvo::host
