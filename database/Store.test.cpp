/*
 * Checks on real files, in a folder of each test's own, what a store keeps to. The first group
 * looks at the files themselves and at what the process holds open, the second passes values
 * through a statement and back, and the third breaks off transactions and then looks at what
 * remains in the table and the log. The fixture's `open` gives most of the connections; tests that
 * need another key or path call `Store::open` themselves.
 */
#include "database/testing/StoreTest.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <sqlite3.h>

namespace korvo {
namespace {

using namespace std::string_view_literals;
using testing::pageKey;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

std::string contentOf(const std::filesystem::path& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// The files that the process holds open though nobody else could find them.
std::vector<std::string> removedFilesInUse()
{
    std::vector<std::string> removed;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code gone;
        const std::string target = std::filesystem::read_symlink(entry.path(), gone);
        // Linux adds this to the target of a file that has lost its name. On Unix SQLite removes
        // the name of a temporary file as soon as the file is open, so a listing of the folder
        // would miss it.
        if (target.ends_with(" (deleted)"))
            removed.push_back(target);
    }
    return removed;
}

class Connection : public testing::StoreTest {};

TEST_F(Connection, LeavesNothingReadableWithoutTheKey)
{
    const std::string secret = "the cat sleeps on the warm machine";
    {
        const auto store = open();
        ASSERT_TRUE(store->execute(insertNote, secret));
        // While the store is open, its log and the log's index lie here beside the database, and
        // the note may be in the log alone.
        for (const auto& file : std::filesystem::directory_iterator(folder.path())) {
            const std::string content = contentOf(file);
            EXPECT_THAT(content, Not(HasSubstr(secret))) << file;
            EXPECT_THAT(content, Not(HasSubstr("CREATE TABLE"))) << file;
            EXPECT_EQ(file.status().permissions() & std::filesystem::perms(0777), std::filesystem::perms(0600)) << file;
        }
    }
    // Closing the last connection has moved the log into the database, so this looks at the note
    // in its final place.
    EXPECT_THAT(contentOf(database.path()), Not(HasSubstr(secret)));
    EXPECT_THAT(contentOf(database.path()), Not(HasSubstr("SQLite format")));

    // This key is filled with 8 instead of 7. Setting it succeeds; the first page read with it
    // makes no sense, which is reported as corruption.
    Database other(database.path(), pageKey(8));
    EXPECT_EQ(Store::open(other, Store::Access::readWrite).error(), Error::CorruptStorage);
    Database none(database.path(), PageKey());
    EXPECT_EQ(Store::open(none, Store::Access::readWrite).error(), Error::StorePageKeyInvalid);

    const auto store = open(Store::Access::readOnly);
    EXPECT_EQ(store->queryInteger(countNotes), 1);
    EXPECT_FALSE(store->execute(insertNote, secret));
}

TEST_F(Connection, KeepsAFileWithoutAKeyPlain)
{
    Database plain(folder / "plain.sqlite");
    // The store lives only until the end of this statement, so it is closed and its log is in the
    // file before the file is read.
    ASSERT_TRUE(Store::open(plain, Store::Access::create).value()->runScript("CREATE TABLE cats(name TEXT)"));
    EXPECT_THAT(contentOf(plain.path()), HasSubstr("SQLite format"));

    Database keyed(plain.path(), pageKey());
    EXPECT_EQ(Store::open(keyed, Store::Access::readWrite).error(), Error::CorruptStorage);
}

TEST_F(Connection, FailsWhereNoFileCanBeMade)
{
    Database nowhere(folder / "missing/host.sqlite", pageKey());
    EXPECT_EQ(Store::open(nowhere, Store::Access::create).error(), Error::StorageFailed);
}

TEST_F(Connection, KeepsTemporaryDataInMemory)
{
    const auto store = open();
    // 20000 rows of 400 hex digits each make 8 million characters, far more than a cache of ten
    // pages holds, so sorting and VACUUM would go to temporary files on disk if the memory setting
    // weren't in force.
    ASSERT_TRUE(store->runScript("PRAGMA cache_size=10;"
                                 "INSERT INTO notes(text) WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n "
                                 "WHERE i<20000) SELECT hex(randomblob(200)) FROM n"));
    {
        auto sorted = store->prepare("SELECT text FROM notes ORDER BY text").value();
        ASSERT_TRUE(sorted.step().value());
        EXPECT_THAT(removedFilesInUse(), ElementsAre());
    }

    std::vector<std::string> found;
    // VACUUM closes its files before it returns, so the descriptors are looked at while it runs,
    // about once in 10000 steps of SQLite's virtual machine. Returning 0 lets it go on.
    sqlite3_progress_handler(
        store->handle(), 10000,
        [](void* all) {
            std::ranges::move(removedFilesInUse(), std::back_inserter(*static_cast<std::vector<std::string>*>(all)));
            return 0;
        },
        &found);
    ASSERT_TRUE(store->runScript("VACUUM"));
    EXPECT_THAT(found, ElementsAre());
}

TEST_F(Connection, SetsUpANewFileToShrink)
{
    // 2 is SQLite's number for INCREMENTAL.
    EXPECT_EQ(open()->queryInteger("SELECT auto_vacuum FROM pragma_auto_vacuum"), 2);
}

class StatementValues : public testing::StoreTest {};

TEST_F(StatementValues, AreOfEveryKind)
{
    const auto store = open();
    const ByteVector bytes = {0, 1, 255};
    const std::optional<std::string> absent;
    // `?2` takes the second value again, so six columns need only five arguments. The bytes and
    // the absent text have names because the statement reads them after this line.
    auto row = store->prepare("SELECT ?,?,?,?,?,typeof(?2)", "a\0b"sv, bytes, INT64_MIN, absent, ""sv).value();
    ASSERT_TRUE(row.step().value());
    EXPECT_EQ(row.columnText(0), "a\0b"sv);
    EXPECT_TRUE(std::ranges::equal(row.columnBlob(1), bytes));
    EXPECT_EQ(row.columnInteger(2), INT64_MIN);
    EXPECT_TRUE(row.columnIsNull(3));
    EXPECT_EQ(row.columnText(3), "");
    EXPECT_FALSE(row.columnIsNull(4)); // an empty text is a text
    EXPECT_EQ(row.columnText(5), "blob");
    EXPECT_FALSE(row.step().value());
}

class Transactions : public testing::StoreTest {};

TEST_F(Transactions, AreUndoneUnlessCommitted)
{
    const auto store = open();
    std::vector<std::string> logged;
    database.log = [&](std::string_view line) { logged.emplace_back(line); };
    {
        auto left = Transaction::begin(*store).value();
        ASSERT_TRUE(store->execute(insertNote, "left"));
        store->logOnCommit("left");
    }
    EXPECT_EQ(store->queryInteger(countNotes), 0);

    auto kept = Transaction::begin(*store).value();
    {
        auto inner = Transaction::begin(*store).value();
        ASSERT_TRUE(store->execute(insertNote, "kept"));
        ASSERT_TRUE(inner.commit());
    }
    EXPECT_TRUE(store->inTransaction());
    store->logOnCommit("kept");
    EXPECT_THAT(logged, ElementsAre());
    ASSERT_TRUE(kept.commit());
    EXPECT_THAT(logged, ElementsAre("kept"));
    EXPECT_EQ(open(Store::Access::readOnly)->queryInteger(countNotes), 1);
}

TEST_F(Transactions, UndoAPartAlone)
{
    const auto store = open();
    std::vector<std::string> logged;
    database.log = [&](std::string_view line) { logged.emplace_back(line); };
    auto change = Transaction::begin(*store).value();
    // The middle part isn't kept, so its destructor undoes it at the end of its round, together
    // with its line: three are begun and two are left.
    for (const bool isKept : {true, false, true}) {
        auto part = Savepoint::begin(*store).value();
        ASSERT_TRUE(store->execute(insertNote, "part"));
        store->logOnCommit("part");
        if (isKept) {
            ASSERT_TRUE(part.keep());
        }
    }
    ASSERT_TRUE(change.commit());
    EXPECT_EQ(store->queryInteger(countNotes), 2);
    EXPECT_THAT(logged, ElementsAre("part", "part"));
}

TEST_F(Transactions, LetOthersWriteAfterEveryFailure)
{
    const auto store = open();
    const auto other = open(Store::Access::readWrite);

    EXPECT_EQ(store->execute("INSERT INTO notes(text) VALUES('x') RETURNING id").error(), Error::StorageFailed);
    EXPECT_EQ(other->queryInteger(countNotes), 0);
    EXPECT_FALSE(store->execute("INSERT INTO notes(id,text) VALUES(1,'a'),(1,'b')"));

    store->hold(true);
    EXPECT_EQ(store->begin().error(), Error::StorageBusy);
    store->hold(false);

    // Somebody outside this process writes, for longer than anyone waits.
    sqlite3_busy_timeout(store->handle(), 0);
    // A script takes only SQLite's lock and not the process's writer lock, just as another process
    // would. After `other->begin()` the next line would wait for that mutex for ever instead of
    // failing.
    ASSERT_TRUE(other->runScript("BEGIN IMMEDIATE"));
    EXPECT_EQ(store->begin().error(), Error::StorageBusy);
    ASSERT_TRUE(other->rollback());

    EXPECT_EQ(other->execute(insertNote, "mine"), 1);
    EXPECT_EQ(store->execute(insertNote, "yours"), 1);
}

TEST_F(Transactions, TellWhenTheOverviewChanged)
{
    const auto store = open();
    constexpr Sql rename = "/* overview */UPDATE notes SET text=?";
    const auto before = store->overviewRevision();
    ASSERT_EQ(store->execute(rename, "nobody"), 0);
    EXPECT_EQ(store->overviewRevision(), before);
    ASSERT_TRUE(store->execute(insertNote, "a"));
    ASSERT_TRUE(store->execute(insertNote, "b"));
    // The revision rises by one for a statement, however many rows it changed: here two.
    ASSERT_EQ(store->execute(rename, "both"), 2);
    EXPECT_EQ(store->overviewRevision(), before + 1);
}

} // namespace
} // namespace korvo
