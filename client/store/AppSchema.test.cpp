/*
 * Runs `openAppStore` on real files in a temporary folder: a missing or empty one, files of
 * versions 1 and 2, files of other programs, and one that several processes open at once. Older
 * versions are made by opening a current file and running a script that takes it back. Connections
 * are closed before the next step looks at the file, mostly by letting a temporary store end with
 * its statement.
 */
#include "client/store/AppSchema.h"

#include "base/testing/TemporaryFolder.h"
#include "database/Database.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo {
namespace {

using ::testing::ElementsAre;

class AppSchema : public ::testing::Test {
protected:
    // The order of these three matters: the path is built from the folder, and the database from
    // the path.
    const testing::TemporaryFolder folder;
    const std::string path = folder / "client/sessions.sqlite";
    Database database{path};

    // A file that another program made.
    void make(const char* script)
    {
        // Needed as `Store::open` is called directly here, without `openAppStore`, which makes the
        // folder. One that is there already is no error.
        std::filesystem::create_directory(folder / "client");
        ASSERT_TRUE(Store::open(database, Store::Access::create).value()->runScript(script));
    }

    // The bytes of the main file, without its log, to show that a refused file was not touched.
    std::string content() const
    {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    static std::vector<std::string> read(Store& store, Sql sql)
    {
        std::vector<std::string> values;
        auto rows = store.prepare(sql).value();
        while (rows.step().value())
            values.emplace_back(rows.columnText(0));
        return values;
    }

    static constexpr Sql selectVersion = "PRAGMA user_version";
    // Leaves out the names that SQLite keeps for itself and the tables behind the text index,
    // whose names go on after `voice_call_turns_fts_`. The index `voice_call_turns_fts` itself
    // counts.
    static constexpr Sql countObjects = "SELECT COUNT(*) FROM sqlite_schema WHERE name NOT LIKE 'sqlite_%' "
                                        "AND name NOT GLOB 'voice_call_turns_fts_*'";
};

// The tables that version 1 had otherwise, and those that it lacked.
constexpr const char* backToVersion1 =
    "DROP TABLE logical_drafts;DROP TABLE draft_submission_claims;DROP TABLE draft_review_holds;"
    "DROP TABLE voice_call_turns_fts;DROP TABLE voice_call_turns;"
    "CREATE TABLE logical_drafts(target BLOB PRIMARY KEY CHECK(length(target)=32),text BLOB NOT NULL,revision BLOB NOT "
    "NULL);"
    "CREATE TABLE draft_submission_claims(target BLOB NOT NULL CHECK(length(target)=32),revision BLOB NOT NULL,command "
    "BLOB NOT NULL UNIQUE,PRIMARY KEY(target,revision));"
    "CREATE TABLE draft_review_holds(command BLOB PRIMARY KEY,target BLOB NOT NULL CHECK(length(target)=32));"
    "PRAGMA user_version=1;";

TEST_F(AppSchema, IsMadeForItsOwnerAlone)
{
    const auto store = openAppStore(database).value();
    EXPECT_EQ(store->queryInteger(selectVersion), 3);
    EXPECT_EQ(store->queryInteger("PRAGMA application_id"), 0x4b525643);
    EXPECT_EQ(store->queryInteger(countObjects), 77);
    // The mode includes the kind of file: 0100600 is a regular file, 040700 a folder. The log is
    // there to be looked at because `store` is still open; SQLite removes it with the last
    // connection.
    const std::pair<std::string, mode_t> modes[] = {
        {path, 0100600}, {path + "-wal", 0100600}, {folder / "client", 040700}};
    for (const auto& [name, mode] : modes) {
        struct stat status;
        ASSERT_EQ(::stat(name.c_str(), &status), 0);
        EXPECT_EQ(status.st_mode, mode) << name;
    }
}

TEST_F(AppSchema, GrowsFromEachVersion)
{
    openAppStore(database).value()->runScript(backToVersion1).value();
    {
        // A connection of its own in a block, so that it is closed before the file is opened for
        // the upgrade.
        Database file(path);
        const auto old = Store::open(file, Store::Access::readWrite).value();
        // Three runs of one session, each with its own draft, and two commands for the same text.
        const std::string session = std::string(31, '0') + "1";
        // Makes a target of 32 bytes, as the CHECK asks: 32 digits for the run and 32 for the
        // session, 64 hex digits in all. Runs 1, 2 and 3 differ just in the first half.
        const auto run = [&](int number) { return fmt::format("X'{:032}{}'", number, session); };
        const std::string rows = fmt::format(
            "INSERT INTO logical_drafts VALUES({0},'older','r1'),({1},'newer','r2'),({2},'','r3');"
            "INSERT INTO draft_submission_claims VALUES({0},'r1','first'),({1},'r1','second');",
            run(1), run(2), run(3));
        ASSERT_TRUE(old->runScript(rows.c_str()));
    }
    {
        const auto store = openAppStore(database).value();
        EXPECT_EQ(store->queryInteger(selectVersion), 3);
        EXPECT_EQ(store->queryInteger(countObjects), 77);
        // The three drafts of the session become one: the newest that has text stays, the older
        // one is kept as a version, and the empty one leaves nothing. Of the two commands for
        // 'r1', the first keeps the claim and the second is held for review.
        EXPECT_THAT(read(*store, "SELECT text FROM logical_drafts"), ElementsAre("newer"));
        EXPECT_THAT(read(*store, "SELECT text FROM draft_versions"), ElementsAre("older"));
        EXPECT_THAT(read(*store, "SELECT command FROM draft_submission_claims"), ElementsAre("first"));
        EXPECT_THAT(read(*store, "SELECT command FROM draft_review_holds"), ElementsAre("second"));
        // Takes the file back to version 2, so that the next opening has just the last step to do.
        ASSERT_TRUE(store->runScript("DROP TABLE voice_call_turns_fts;DROP TABLE voice_call_turns;"
                                     "PRAGMA user_version=2"));
    }
    EXPECT_EQ(openAppStore(database).value()->queryInteger(countObjects), 77);
}

TEST_F(AppSchema, LeavesForeignFilesAlone)
{
    // Refused in turn for: a table in a file with version 0; a version that fits but no
    // application id; the app's own id, 1263687235 being 0x4b525643, with version 4, which is
    // above 3; a foreign id; and a table again, in a file without a write-ahead log.
    for (const char* script : {"CREATE TABLE cats(name)", "CREATE TABLE cats(name);PRAGMA user_version=3",
                               "CREATE TABLE cats(name);PRAGMA application_id=1263687235;PRAGMA user_version=4",
                               "CREATE TABLE cats(name);PRAGMA application_id=7;PRAGMA user_version=3",
                               "PRAGMA journal_mode=DELETE;CREATE TABLE cats(name)"}) {
        std::filesystem::remove(path);
        make(script);
        // `make` has closed its connection, so what it wrote is in the main file by now.
        const std::string before = content();
        EXPECT_EQ(openAppStore(database).error(), Error::IncompatibleStorage) << script;
        EXPECT_EQ(content(), before) << script;
    }
    // Not empty, so it is opened for reading first, and that is where it fails.
    std::ofstream(path, std::ios::trunc) << "Dear diary, this is no database at all, and long enough to look like one. "
                                         << std::string(1000, '.');
    EXPECT_EQ(openAppStore(database).error(), Error::CorruptStorage);
    std::filesystem::remove(path);
    // The link itself is looked at, not what it points to, so it is refused before anything is
    // opened.
    std::filesystem::create_symlink("/dev/null", path);
    EXPECT_EQ(openAppStore(database).error(), Error::UnsafeStateFile);
    std::filesystem::remove(path);
    std::ofstream(path).close();
    EXPECT_TRUE(openAppStore(database)) << "an empty file is a new one";
}

// Processes open a new file at the same moment, and some of them are killed.
TEST_F(AppSchema, IsMadeOnceByMany)
{
    constexpr int children = 6;
    // Rounds 0 and 2 start without a folder, rounds 1 and 3 with a file of version 1, so both
    // creation and upgrade are raced.
    for (int round = 0; round < 4; ++round) {
        std::filesystem::remove_all(folder / "client");
        if (round % 2 == 1)
            openAppStore(database).value()->runScript(backToVersion1).value();
        std::vector<pid_t> processes;
        for (int i = 0; i < children; ++i) {
            const pid_t process = ::fork();
            // The child ends with `_exit`: it must neither go on with the test nor destroy its
            // copy of the fixture, whose folder the parent still uses.
            if (process == 0) {
                Database file(path);
                const auto store = openAppStore(file);
                ::_exit(store && (*store)->queryInteger(countObjects) == 77 ? 0 : 1);
            }
            processes.push_back(process);
        }
        for (int i = 0; i < children; ++i) {
            // Children 0 and 3 are killed, wherever they are by then. One that has already ended
            // is still waited for below, so its number can't belong to another process yet.
            const bool isKilled = i % 3 == 0;
            if (isKilled)
                ::kill(processes[i], SIGKILL);
            int status = 0;
            ASSERT_EQ(::waitpid(processes[i], &status, 0), processes[i]);
            // Those that were killed may have ended by themselves first, so their status says
            // nothing.
            if (!isKilled)
                EXPECT_EQ(status, 0);
        }
        // Whatever the killed ones left half done, the next opening must find or make the whole
        // schema.
        EXPECT_EQ(openAppStore(database).value()->queryInteger(countObjects), 77);
    }
}

} // namespace
} // namespace korvo
