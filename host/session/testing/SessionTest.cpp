/*
 * Gives each test a database of its own, with helpers to add sessions, dump the tables as text and
 * try out kills. The schema is made once per process and its file copied for each test. For a kill
 * test a forked child runs the change and dies at a chosen statement, after which the parent
 * reopens the store and compares the dumps.
 */
#include "host/session/testing/SessionTest.h"

#include "host/store/Schema.h"
#include "host/store/testing/StoreTest.h"

#include <csignal>
#include <filesystem>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host::testing {
namespace {

constexpr Sql insertSession = "INSERT INTO sessions(id,incarnation,provider,project,executable,state) "
                              "VALUES(?,?,?,'/home/me/project','/usr/bin/agent','running')";
constexpr Sql insertParent =
    "INSERT INTO session_parents(child,parent,parent_incarnation,name,outlive) VALUES(?,?,?,?,0)";

// Making the schema takes far longer than copying it, so each test program does it once.
const std::string& preparedDatabase()
{
    static const korvo::testing::TemporaryFolder folder;
    // The database is closed when the lambda returns, so the file is complete before the first
    // copy. The static folder keeps it there until the process ends.
    static const std::string path = [] {
        Database database(folder / "host.sqlite", pageKey());
        migrateSchema(database, SchemaCheck::full).value();
        return database.path();
    }();
    return path;
}

// Returns the path so that the constructor can copy the file while it initializes `database`,
// before anything opens it.
std::string copyTo(const std::string& path)
{
    std::filesystem::copy_file(preparedDatabase(), path);
    return path;
}

} // namespace

SessionTest::SessionTest()
    : database(copyTo(folder / "host.sqlite"), pageKey()),
      store(Store::open(database, Store::Access::readWrite, Store::Commits::returnAtOnce).value())
{
    // Set after the store is open, so `log` holds only what comes later.
    database.log = [this](std::string_view line) { log.emplace_back(line); };
}

// Targets are predictable: session 1 with run 2 has an incarnation of 31 bytes of 1 and a last
// byte of 2. Runs of one session differ in that byte alone.
core::SessionTarget SessionTest::target(Byte session, Byte run)
{
    core::SessionTarget target;
    target.host.value.fill(0x10);
    target.session.value.fill(session);
    target.incarnation.value.fill(session);
    target.incarnation.value.back() = run;
    return target;
}

core::SessionTarget SessionTest::addSession(Byte number, std::string_view provider)
{
    const core::SessionTarget added = target(number);
    store->execute(insertSession, added.session.text(), added.incarnation.text(), provider).value();
    return added;
}

core::SessionTarget SessionTest::addChild(Byte number, const core::SessionTarget& parent, std::string_view name)
{
    const core::SessionTarget child = addSession(number);
    store->execute(insertParent, child.session.text(), parent.session.text(), parent.incarnation.text(), name).value();
    return child;
}

NewCommand SessionTest::command(std::string_view id, const core::SessionTarget& session)
{
    return {.id = id, .op = Method::SessionMessage, .digest = {}, .correlation = {}, .session = session};
}

// Each query has a fixed order, so equal contents give equal texts. What isn't selected here goes
// unnoticed by `killBetweenStatements`.
std::string SessionTest::everything()
{
    return rows("SELECT key,value FROM meta ORDER BY key") + "\n--\n" +
           rows("SELECT id,incarnation,state,cursor,exit_status FROM sessions ORDER BY id") + "\n--\n" +
           rows("SELECT session,sequence,kind,data FROM events ORDER BY session,sequence") + "\n--\n" +
           rows("SELECT key,session,kind,sequence,handled FROM attention ORDER BY id") + "\n--\n" +
           rows("SELECT id,state FROM commands ORDER BY id") + "\n--\n" +
           rows("SELECT command,state,text FROM queued_tasks ORDER BY command") + "\n--\n" +
           rows("SELECT child,kind,note_id FROM agent_pending_notes ORDER BY child,kind");
}

// Kills the change at its first statement, then at its second, and so on, each time from the
// contents left by the last try. It returns the first contents that differ from those at the
// start, or those after a child that ran to its end. A test can thus check that a change shows up
// whole or not at all.
std::string SessionTest::killBetweenStatements(const std::function<void(Store&)>& change)
{
    const std::string before = everything();
    for (int statement = 1;; ++statement) {
        store.reset(); // a connection must not be open in two processes
        const pid_t child = fork();
        if (child == 0)
            changeAndDie(change, statement);
        int status = 0;
        EXPECT_EQ(waitpid(child, &status, 0), child);
        store = Store::open(database, Store::Access::readWrite, Store::Commits::returnAtOnce).value();
        const std::string after = everything();
        if (WIFEXITED(status) || after != before) {
            EXPECT_GT(statement, 5) << "something else than the kill ended it";
            return after;
        }
    }
}

void SessionTest::changeAndDie(const std::function<void(Store&)>& change, int statement)
{
    database.log = [](std::string_view) {};
    const auto own = Store::open(database, Store::Access::readWrite).value();
    // SQLite calls this as a statement starts, so with 3 left, two statements have run and the
    // third does nothing. Statements within a trigger are reported as a comment that begins with
    // "--" and aren't counted.
    const auto count = [](unsigned, void* left, void*, void* text) {
        const bool inTrigger = std::string_view(static_cast<const char*>(text)).starts_with("--");
        if (!inTrigger && --*static_cast<int*>(left) == 0)
            raise(SIGKILL);
        return 0;
    };
    sqlite3_trace_v2(own->handle(), SQLITE_TRACE_STMT, count, &statement);
    change(*own);
    // Skips destructors and exit handlers, which the child has inherited from the test program and
    // which would act on the parent's files.
    _exit(0);
}

// One line per row, with "|" between columns, "-" for null and hexadecimal for blobs: the text a,
// a null and the byte 0x10 give "a|-|10". No rows give an empty text.
std::string SessionTest::textOf(StoreStatement rows)
{
    std::string text;
    while (rows.step().value()) {
        text += text.empty() ? "" : "\n";
        for (int column = 0; column < rows.columnCount(); ++column) {
            text += column == 0 ? "" : "|";
            const ColumnType type = rows.columnType(column);
            text += type == ColumnType::null   ? "-"
                    : type == ColumnType::blob ? hexText(rows.columnBlob(column))
                                               : std::string(rows.columnText(column));
        }
    }
    return text;
}

} // namespace korvo::host::testing
