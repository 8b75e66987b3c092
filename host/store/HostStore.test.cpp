/*
 * Opens the host's store in temporary directories and checks what a start makes, finds again,
 * clears away or refuses. All but the keyring test go through the fixture's `start`; between
 * starts, files are read, damaged or replaced directly. Key files lie beside the state directory
 * and not in it, so the tests look at two folders. The keyring test calls `openHostStore` itself,
 * with a helper whose answers are scripted.
 */
#include "host/store/HostStore.h"

#include "base/testing/Flushes.h"
#include "base/testing/TemporaryFolder.h"
#include "host/store/Meta.h"
#include "host/store/testing/StoreTest.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <regex>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

namespace fs = std::filesystem;
using korvo::testing::Flushes;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// A file that can't be opened reads as empty.
std::string contentOf(const fs::path& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Takes the files directly in the folder and doesn't descend: for the temporary folder that leaves
// out `state` and gives the key files. A link to a regular file counts as one, with the content of
// its target.
std::map<std::string, std::string> contentsOf(const fs::path& folder)
{
    std::map<std::string, std::string> contents;
    for (const auto& entry : fs::directory_iterator(folder))
        if (entry.is_regular_file())
            contents[entry.path().filename()] = contentOf(entry);
    return contents;
}

// The stream is a temporary, so it is closed before the permissions are set. They have to be the
// owner's alone: otherwise a start ends with `UnsafeStateFile` before it looks at the content.
void write(const fs::path& path, std::string_view content)
{
    std::ofstream(path, std::ios::binary) << content;
    fs::permissions(path, fs::perms::owner_read | fs::perms::owner_write);
}

// The beginning of a rollback journal: so many records, for a database that had so many pages.
std::string journal(Byte records, std::uint16_t pages)
{
    std::array<Byte, 512> header = {0xd9, 0xd5, 0x05, 0xf9, 0x20, 0xa1, 0x63, 0xd7, 0, 0, 0, records};
    // `findJournal` reads four big-endian bytes from 16 on, and this fills the lower two. With 3
    // pages of 0x1000 bytes it gets 3 * 4096 = 12288 as the size before.
    storeBigEndian(&header[18], pages);
    header[22] = 2;    // sectors of 512 bytes
    header[26] = 0x10; // pages of 4096
    return std::string(asText(header));
}

class Start : public ::testing::Test {
protected:
    // The state directory is let go on return, while the store stays open. Tests that start again
    // on the same directory drop the earlier store first.
    Result<HostStore> start(const std::string& name = "state")
    {
        const StateFolder state = StateFolder::open(folder / name.c_str()).value();
        sweepStaleTemporaryFiles(state.folder(), unfinishedRecordPrefix).value(); // as who opens the directory does
        return openHostStore(state, {.announce = [this](std::string_view text) { announced += text; }});
    }

    std::vector<std::string> keyFiles()
    {
        std::vector<std::string> names;
        for (const auto& [name, content] : contentsOf(folder.path()))
            names.push_back(name);
        return names;
    }

    fs::path in(const char* name) { return folder.path() / "state" / name; }

    korvo::testing::TemporaryFolder folder;
    std::string announced;
};

TEST_F(Start, MakesEverythingOnceAndFindsItAgain)
{
    HostId identifier;
    PublicKey publicKey;
    {
        // This store is closed at the end of the block, so the second start has to find everything
        // on disk.
        const HostStore host = start().value();
        identifier = host.identity.identifier;
        publicKey = host.identity.publicKey;
        EXPECT_TRUE(host.searchable);
        EXPECT_EQ(host.keyStatus.protection, StoreKeyProtection::StateCopyOnly);
        EXPECT_EQ(host.keyStatus.location, folder.path() / (".korvo-store-key-" + *host.keyStatus.keyId));
        EXPECT_THAT(announced, HasSubstr(*host.keyStatus.location + ". Back it up"));
        ASSERT_TRUE(writeMetaText(*host.connection, "note", "kept"));
        // Neither secrets nor ordinary values can be read without the key.
        for (const auto& [name, content] : contentsOf(in("")))
            EXPECT_EQ(content.find("remote_secret"), std::string::npos) << name;
    }
    // Emptied so that a second announcement would show.
    announced.clear();
    const HostStore host = start().value();
    EXPECT_EQ(host.identity.identifier, identifier);
    EXPECT_EQ(host.identity.publicKey, publicKey);
    EXPECT_EQ(readMetaText(*host.connection, "note"), "kept");
    EXPECT_THAT(announced, IsEmpty());
    EXPECT_THAT(keyFiles(), SizeIs(1));
}

// The first start is killed before its first flush, before its second, and so on until it gets through: before each one
// until the database is there, then now and again between the steps of its schema.
TEST_F(Start, GoesOnWhereverTheFirstWasKilled)
{
    // After 16 come 29, 42 and so on. The loop ends with the round in which the child exits by
    // itself.
    for (int survived = 0;; survived += survived < 16 ? 1 : 13) {
        fs::remove_all(folder.path());
        fs::create_directory(folder.path());
        // The kill has to take a whole process: no destructor runs, and nothing is tidied up.
        const pid_t first = ::fork();
        if (first == 0) {
            // Counts the flushes that are still allowed. With 2, the first sees 2 and the second
            // 1, and both go through; the third sees 0 and kills the process before anything is
            // flushed. Atomic, as the thread that brings commits to disk may flush too.
            std::atomic<int> left = survived;
            const Flushes deadly([&](int file) {
                if (left-- == 0)
                    ::kill(::getpid(), SIGKILL);
                return Flushes::reallyFlush(file);
            });
            ::_exit(start() ? 0 : 1);
        }
        int status = 0;
        ::waitpid(first, &status, 0);

        const auto host = start();
        ASSERT_TRUE(host) << "after " << survived << " flushes: " << errorName(host.error());
        // Just the key in use: none that the killed start drew may be left over.
        EXPECT_THAT(keyFiles(), ElementsAre(".korvo-store-key-" + host->keyStatus.keyId.value()));
        // No pending record and no temporary file may outlast a start that succeeded.
        for (const auto& [name, content] : contentsOf(in("")))
            EXPECT_TRUE(name == "host.store" || name.starts_with("host.sqlite")) << name << " after " << survived;
        EXPECT_TRUE(host->connection->checkIntegrity("PRAGMA integrity_check"));
        // 2 is incremental. SQLite can switch to it from none only before the first table is made,
        // or with a VACUUM, so a start that goes on halfway must not have missed that moment.
        EXPECT_EQ(host->connection->queryInteger("SELECT auto_vacuum FROM pragma_auto_vacuum"), 2) << survived;
        // A child that was killed hasn't exited in this sense, and the next round follows.
        if (WIFEXITED(status)) {
            EXPECT_EQ(WEXITSTATUS(status), 0);
            // More than 16 flushes were needed, so the kills in the rounds from 0 to 16 all took
            // place.
            EXPECT_GT(survived, 16);
            break;
        }
    }
}

// What can be wrong with the files of a store that was sound.
TEST_F(Start, RefusesWhatItDoesntKnowAndLeavesItAlone)
{
    std::map<std::string, std::string> killed; // what a host leaves that is killed soon: most is in the log
    {
        const HostStore host = start().value();
        // Copied while the store is open, because SQLite moves the log into the database when the
        // last connection closes.
        killed = contentsOf(in(""));
    }
    const fs::path key = folder.path() / keyFiles().front();
    std::string foreignLog;
    {
        const korvo::testing::TemporaryFolder elsewhere;
        Database other(elsewhere / "host.sqlite", testing::pageKey());
        const auto store = Store::open(other, Store::Access::create).value();
        store->runScript("CREATE TABLE meta(key,value)").value();
        foreignLog = contentOf(other.path() + "-wal");
    }
    // One page: 15 characters and 4081 zeros make 4096 bytes. The first zero completes the magic
    // that `inspectDatabase` compares.
    const std::string plain = "SQLite format 3" + std::string(4081, '\0');
    // A pending record for the key in use. The file's name starts with the 17 characters of
    // ".korvo-store-key-", and the rest is the identifier.
    const std::string elsewhere = R"({"version":2,"provider":"key-file","key_id":")" +
        key.filename().string().substr(17) + R"(","nonce":"00000000000000000000000000000000"})";
    // Only the first character of the identifier changes, which is enough to make the record
    // invalid.
    const std::string strange = std::regex_replace(elsewhere, std::regex("key_id\":\"."), "key_id\":\"z");

    // Each case spoils a sound store in its own way. `journal(1, 9999)` is refused for its one
    // record, whatever the sizes are. `journal(0, 3)` has none, but stands for 12288 bytes, and
    // the database is larger. A key file of 31, 33 or 32 wrong bytes gives the same error.
    const struct {
        const char* name;
        std::function<void()> damage;
        Error error;
    } cases[] = {
        {"damaged header", [&] { write(in("host.store"), "{}"); }, Error::StoreHeaderInvalid},
        {"long header", [&] { write(in("host.store"), std::string(5000, ' ')); }, Error::StoreHeaderInvalid},
        {"no header", [&] { fs::remove(in("host.store")); }, Error::StoreHeaderMissing},
        {"open header", [&] { fs::permissions(in("host.store"), fs::perms(0640)); }, Error::UnsafeStateFile},
        {"linked header", [&] { fs::create_hard_link(in("host.store"), folder / "link"); }, Error::UnsafeStateFile},
        {"no key", [&] { fs::remove(key); }, Error::StoreKeyMissing},
        {"short key", [&] { write(key, std::string(31, 'k')); }, Error::StoreKeyMismatch},
        {"long key", [&] { write(key, std::string(33, 'k')); }, Error::StoreKeyMismatch},
        {"another key", [&] { write(key, std::string(32, 'k')); }, Error::StoreKeyMismatch},
        {"open key", [&] { fs::permissions(key, fs::perms(0604)); }, Error::UnsafeStateFile},
        {"plain database", [&] { write(in("host.sqlite"), plain); }, Error::StorePlaintext},
        {"foreign database", [&] { write(in("host.sqlite"), std::string(8192, 'x')); }, Error::CorruptStorage},
        {"linked database", [&] { fs::create_hard_link(in("host.sqlite"), folder / "link"); }, Error::UnsafeStateFile},
        {"planted log", [&] { fs::create_symlink(in("host.store"), in("host.sqlite-wal")); }, Error::UnsafeStateFile},
        {"foreign log", [&] { write(in("host.sqlite-wal"), foreignLog); }, Error::CorruptStorage},
        {"stray journal", [&] { write(in("host.sqlite-journal"), journal(1, 9999)); }, Error::StrayRollbackJournal},
        {"journal of a smaller database", [&] { write(in("host.sqlite-journal"), journal(0, 3)); },
         Error::StrayRollbackJournal},
        {"journal of an empty database",
         [&] {
             // Brings back the filled log. With it `findJournal` doesn't take the database for
             // new, even at a single page, so a journal for 0 pages counts as one that would cut
             // it off.
             for (const auto& [name, content] : killed)
                 write(in(name.c_str()), content);
             write(in("host.sqlite-journal"), journal(0, 0));
         },
         Error::StrayRollbackJournal},
        {"strange record", [&] { write(in("host.store.pending"), strange); }, Error::InvalidStateRecord},
        {"long record", [&] { write(in("host.store.pending"), std::string(257, ' ')); }, Error::InvalidStateRecord},
    };
    const auto stateFiles = contentsOf(in(""));
    const auto keys = contentsOf(folder.path());
    for (const auto& each : cases) {
        each.damage();
        const auto damagedFiles = contentsOf(in(""));
        const auto damagedKeys = contentsOf(folder.path());
        const auto refused = start();
        ASSERT_FALSE(refused) << each.name;
        EXPECT_EQ(errorName(refused.error()), errorName(each.error)) << each.name;
        const auto filesAfter = contentsOf(in(""));
        // A refused start may add files here, but none that was there may change or go.
        for (const auto& [name, content] : damagedFiles)
            EXPECT_TRUE(filesAfter.contains(name) && filesAfter.at(name) == content) << each.name << ": " << name;
        // Beside the state directory nothing may be added either: a key drawn by a refused start
        // would show.
        EXPECT_EQ(contentsOf(folder.path()), damagedKeys) << each.name;

        // Goes by what is there now, so that a log, journal or link that the case planted
        // disappears too. What is written afterwards are new files, with a single link and the
        // owner's permissions.
        for (const auto& [name, content] : filesAfter)
            fs::remove(in(name.c_str()));
        for (const auto& [name, content] : damagedKeys)
            fs::remove(folder.path() / name);
        for (const auto& [name, content] : stateFiles)
            write(in(name.c_str()), content);
        for (const auto& [name, content] : keys)
            write(folder.path() / name, content);
        // Shows that it was the damage that was refused, and that the next case begins with a
        // sound store.
        ASSERT_TRUE(start()) << "with the right files after: " << each.name;
    }
}

TEST_F(Start, TakesAnEmptyDatabaseForNone)
{
    ::mkdir(in("").c_str(), 0700);
    // Length 0 counts as missing. Taken for an encrypted database, it would end the start with
    // `StoreHeaderMissing`, as there is no header yet.
    write(in("host.sqlite"), "");
    const auto host = start();
    ASSERT_TRUE(host) << errorName(host.error());
    EXPECT_EQ(host->keyStatus.pages, StorePageCipher::ChaCha20);
}

TEST_F(Start, ClearsAwayAJournalThatChangesNothing)
{
    start().value();
    // With as many pages in the journal as the database has, the size before isn't below the size
    // now, so nothing would be cut off.
    const auto pages = static_cast<std::uint16_t>(fs::file_size(in("host.sqlite")) / 4096);
    // In the first round the journal is settled before the schema is looked at. In the second the
    // database is gone: `findJournal` returns false, and the journal goes when a new database is
    // made under the old header.
    for (const bool databaseLost : {false, true}) {
        if (databaseLost)
            fs::remove(in("host.sqlite"));
        write(in("host.sqlite-journal"), journal(0, pages));
        const auto host = start();
        ASSERT_TRUE(host) << errorName(host.error());
        EXPECT_FALSE(fs::exists(in("host.sqlite-journal")));
    }
}

// A record copied from elsewhere names a key that another directory may need.
TEST_F(Start, RemovesNoKeyOfAnotherDirectory)
{
    // Both directories lie in the same folder, so their keys end up side by side.
    start("other").value();
    const std::vector<std::string> otherKey = keyFiles();
    ::mkdir(in("").c_str(), 0700);
    write(in("host.store.pending"),
          fmt::format(R"({{"version":2,"provider":"key-file","key_id":"{}","nonce":"{}"}})", otherKey[0].substr(17),
                      std::string(32, '0')));
    EXPECT_EQ(start().error(), Error::StorePendingUnbound);
    EXPECT_EQ(keyFiles(), otherKey);
    fs::remove(in("host.store.pending"));
    EXPECT_TRUE(start());
}

// The keyring's helper, as a script of answers.
struct Keyring {
    std::map<std::string, StoreKeyHelperRun> answers;
    std::vector<std::string> asked;

    // The function points to this object, which has to outlive it, and uses answers as they are at
    // the time of the call. An action without an answer makes `at` throw.
    RunStoreKeyHelper runner()
    {
        return [this](const std::string& action, const std::string&, int) {
            asked.push_back(action);
            const auto& answer = answers.at(action);
            return StoreKeyHelperRun{answer.exitStatus, answer.output.copy()};
        };
    }
};

TEST_F(Start, DoesntDependOnAKeyringThatFailedOnce)
{
    const StateFolder state = StateFolder::open(folder / "state").value();
    Keyring keyring;
    const HostStoreSettings settings{
        .storeKey = StoreKeyRequest::Os, .runHelper = keyring.runner(), .announce = [](std::string_view) {}};

    // A failed probe leaves nothing behind, so the directory is still as good as new for the next
    // attempt.
    keyring.answers["probe"].exitStatus = 3;
    EXPECT_EQ(openHostStore(state, settings).error(), Error::StoreKeyProviderUnavailable);
    EXPECT_THAT(contentsOf(in("")), IsEmpty());

    keyring.answers["probe"].exitStatus = 0;
    keyring.answers["create"].exitStatus = 5;
    keyring.answers["delete"].exitStatus = 0;
    EXPECT_EQ(openHostStore(state, settings).error(), Error::StoreLocked);
    EXPECT_THAT(contentsOf(in("")), IsEmpty());

    // It may have made the key before it hung: the record stays until the key is surely gone.
    keyring.answers["create"].exitStatus = std::nullopt;
    keyring.answers["delete"].exitStatus = std::nullopt;
    EXPECT_EQ(openHostStore(state, settings).error(), Error::StoreLocked);
    EXPECT_THAT(contentsOf(in("")), SizeIs(1));
    // Now the next start can delete the key that is in doubt, and get past the old record.
    keyring.answers["delete"].exitStatus = 0;

    keyring.answers["create"] = {0, SecretBytes(asBytes(std::string(64, '0') + "\n"))};
    EXPECT_EQ(openHostStore(state, settings).error(), Error::StoreLocked); // no key at all
    keyring.answers["create"] = {0, SecretBytes(asBytes(std::string(64, 'a') + "\n"))};
    const auto host = openHostStore(state, settings);
    ASSERT_TRUE(host);
    EXPECT_EQ(host->keyStatus.provider, StoreKeyProvider::SecretService);
    EXPECT_EQ(host->keyStatus.protection, StoreKeyProtection::LoginPassword);
    EXPECT_FALSE(host->keyStatus.fallback);
    // The key is in the keyring, and none of the failures before led to a key file instead.
    EXPECT_THAT(keyFiles(), IsEmpty());
}

} // namespace
} // namespace korvo::host
