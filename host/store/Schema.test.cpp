/*
 * Builds databases of earlier versions by running the step scripts directly, puts rows or damage
 * into them, and then lets `migrateSchema` open them as a start of the host would. The outcome is
 * judged through plain SQL: the text of the schema, the rows of single tables and the version at
 * which a failed start stopped. For refused databases the bytes of the file and its log are
 * compared as well. A store that prepared an old database is closed before the migration, which
 * therefore finds a file at rest.
 */
#include "host/store/Schema.h"

#include "host/store/testing/StoreTest.h"

#include <fstream>
#include <sqlite3.h>

namespace korvo::host {
namespace {

// The folder is declared first because the path of the database is made from it. Members are
// destroyed in reverse order, so it also goes last.
struct TestDatabase {
    korvo::testing::TemporaryFolder folder;
    Database database{folder / "host.sqlite", testing::pageKey()};

    // Opens the file without migrating or settling anything, so that a test can prepare an old
    // version or look at what a failed migration left behind.
    std::unique_ptr<Store> open(Store::Access access = Store::Access::create)
    {
        return Store::open(database, access).value();
    }
};

void run(Store& store, const std::string& script)
{
    // ASSERT_TRUE returns from this function only: after a script that fails, the test counts as
    // failed, but its caller goes on with the next line.
    const Outcome outcome = store.runScript(script.c_str());
    ASSERT_TRUE(outcome) << sqlite3_errmsg(store.handle());
}

// The rows that a query gives: "a|b|-\nc|d|-", where "-" is NULL.
std::string rows(Store& store, const char* query)
{
    std::string text;
    // SQLite takes a plain function pointer, so the lambda captures nothing and gets the text
    // through `to`. A line break goes in front of a row once there is text; a query without rows
    // leaves the string empty, which one of the moves below expects.
    const auto append = [](void* to, int count, char** values, char**) {
        std::string& text = *static_cast<std::string*>(to);
        text += text.empty() ? "" : "\n";
        for (int column = 0; column < count; ++column)
            text.append(column == 0 ? "" : "|").append(values[column] ? values[column] : "-");
        // Zero lets SQLite go on to the next row; another value would end the query with
        // SQLITE_ABORT.
        return 0;
    };
    // EXPECT rather than ASSERT, whose bare return doesn't compile in a function that returns a
    // string.
    EXPECT_EQ(sqlite3_exec(store.handle(), query, append, &text, nullptr), SQLITE_OK) << sqlite3_errmsg(store.handle());
    return text;
}

// The `sql` column keeps the statements as they were written, so even other spacing inside a
// statement counts as another schema. Sorting makes the result independent of the order in which
// things were created.
constexpr const char* selectSchema = "SELECT type,name,tbl_name,sql FROM sqlite_schema ORDER BY type,name";

// A database as the host of that time left it.
void makeVersion(Store& store, std::int64_t version)
{
    // Runs the scripts of all steps up to `version` in one transaction. For version 0 only
    // "BEGIN;COMMIT;" remains, which leaves a database without tables.
    std::string script = "BEGIN;";
    for (std::int64_t step = 1; step <= version; ++step) {
        script += schemaStep(step).script;
        // Migration drops these two tables after step 12 as well, once it has seen that no old
        // turns are waiting. Here there are no rows yet, so they can go without a look.
        if (step == 12)
            script += "DROP TABLE grant_old_turns; DROP TABLE grant_old_acp_cost;";
    }
    run(store, script + "COMMIT;");
}

// Version 7 as it should not have been: without grants, but with the action names of version 14.
void makeOddSeventh(Store& store)
{
    // Starting from 6 leaves out the tables of step 7. The tag has to be the same as
    // `oddSeventhTag`, since `isKnown` accepts it only together with version 7 and `bringUpToDate`
    // chooses the special path by it.
    makeVersion(store, 6);
    run(store, "ALTER TABLE provider_requests ADD COLUMN action_name TEXT;"
               "UPDATE meta SET value='117a5b96acb95dda' WHERE key='schema_digest'; PRAGMA user_version=7;");
}

// A fresh database sets the standard, and a second full start must not change it, although it runs
// the scripts for missing tables again. Then each older database has to end with the very same
// statements, whichever steps it came through.
TEST(Schema, EveryEarlierVersionBecomesTheCurrentOne)
{
    TestDatabase fresh;
    const auto expected = rows(*migrateSchema(fresh.database, SchemaCheck::full).value(), selectSchema);
    const auto next = migrateSchema(fresh.database, SchemaCheck::full).value();
    EXPECT_EQ(rows(*next, selectSchema), expected) << "the next start";

    // Version 0 is a first start that was killed before it made a table.
    for (std::int64_t version = 0; version <= currentSchemaVersion; ++version) {
        // The loop builds versions 0 to 25. Its last round, where `version` is 26, has no older
        // database to build and serves for the odd version 7 instead.
        const bool odd = version == currentSchemaVersion;
        SCOPED_TRACE(odd ? "the odd version 7" : fmt::format("version {}", version));
        TestDatabase old;
        // The store is a temporary that is closed at the end of this statement, before
        // `migrateSchema` opens the same file.
        odd ? makeOddSeventh(*old.open()) : makeVersion(*old.open(), version);

        const auto store = migrateSchema(old.database, SchemaCheck::full);
        ASSERT_TRUE(store) << errorName(store.error());
        EXPECT_EQ(rows(**store, selectSchema), expected);
        EXPECT_TRUE(readVersionAndDigest(**store).value().isKnown()) << "the next start would refuse it";
        // 2 means incremental. SQLite can switch this on only before the first table is made, or
        // with a VACUUM afterwards, so it has to be right from the first opening.
        EXPECT_EQ(rows(**store, "PRAGMA auto_vacuum"), "2") << "the file could never shrink";
    }
}

struct Move {
    const char* what;
    // The version whose tables `before` fills. The next step is the first to meet the rows: with
    // 1, that is step 2.
    std::int64_t version;
    const char* before;
    // Asked once the database is at the current version, so the rows have also been through all
    // the steps after the next one.
    std::vector<std::pair<const char*, const char*>> after; // a query and its rows
};

// Some of the figures can be followed by hand. For Codex, session s has a highest figure of 250
// and a record of 40 from before its turn, so 250-40=210 is charged; u has no record, its 90 is
// taken as used before, and 0 is charged. 'é' has two bytes in UTF-8, so the terminal total of 133
// would be 132 if characters were counted. In the last case `begun` has no queued task and becomes
// uncertain, while `queued` stays pending because its task is now held.
const Move moves[] = {
    {"runs that only events remember come before the latest", 1,
     "INSERT INTO meta VALUES('host','h');"
     "INSERT INTO sessions(id,incarnation,provider,project,executable,state) VALUES('s','new','claude','','','ended'),"
     "('t','only','claude','','','live');"
     "INSERT INTO events(session,incarnation,sequence,kind,data) VALUES('s','old',1,'x',''),('s','old',2,'x',''),"
     "('s','newer',1,'x',''),('s','new',1,'x','');",
     {{"SELECT session,ordinal,incarnation,host,kind,qualification FROM session_runs ORDER BY session,ordinal",
       "s|1|old|h|direct|\ns|2|newer|h|direct|\ns|3|new|h|direct|\nt|1|only|h|direct|"}}},

    {"who has a parent was begun by an agent", 2,
     "INSERT INTO sessions(id,incarnation,provider,project,executable,state) VALUES('top','1','claude','','','live'),"
     "('child','2','claude','','','live'),('leaf','3','claude','','','live');"
     "INSERT INTO session_parents VALUES('child','top','1','c',0),('leaf','child','2','l',0);",
     {{"SELECT * FROM session_origins ORDER BY session", "child|agent|top|-\nleaf|agent|top|-\ntop|human|top|-"}}},

    {"terminal output counts in bytes", 4,
     "INSERT INTO sessions(id,incarnation,provider,project,executable,state) VALUES('s','i','claude','','','live');"
     "INSERT INTO events(session,incarnation,sequence,kind,data) VALUES('s','i',1,'terminal','abc'),"
     "('s','i',2,'message','long'),('s','i',3,'terminal','é');",
     {{"SELECT * FROM terminal_retention", "s|i|133|3|0"}, {"SELECT * FROM terminal_retention_total", "1|133"}}},

    {"each session gets its usage, and none is being timed", 6,
     "INSERT INTO sessions(id,incarnation,provider,project,executable,state) VALUES('e','1','claude','','','ended'),"
     "('s','2','claude','','','live');",
     {{"SELECT session,turns,elapsed,started FROM grant_usage ORDER BY session", "e|0|0|-\ns|0|0|-"}}},

    {"usage is spread over turns, reports, models and the provider's sessions", 7,
     "INSERT INTO sessions(id,incarnation,provider,project,executable,state) VALUES('s','i','claude','','','live');"
     "INSERT INTO session_runs(session,ordinal,incarnation,host) VALUES('s',1,'i','h');"
     "UPDATE grant_usage SET turns=3,token_turn=1,cost_turn=3,cost_report='r9';"
     "INSERT INTO grant_samples VALUES('s','message','n','m1',100,NULL),('s','session_snapshot','n','opus',250,NULL),"
     "('s','cost','n','session-total',0,1500);"
     "INSERT INTO provider_records VALUES('s','i',X'01',zeroblob(32),2,2,"
     "'[{\"session_id\":\"n\",\"event_id\":\"e1\",\"cost_microusd\":5}]');",
     {{"SELECT * FROM grant_turns", "s|||0|1"},
      {"SELECT * FROM grant_report_ids ORDER BY kind,report", "s|n|message|m1||\ns|n|result|e1||\ns|n|result|r9||"},
      {"SELECT * FROM grant_totals", "s|n|250|250|0|1500|100"},
      {"SELECT * FROM grant_model_windows", "s|n|opus||150|0"},
      {"SELECT * FROM grant_legacy_max ORDER BY basis", "s|cost|n|session-total|1500\ns|session_snapshot|n|opus|250"}}},

    {"what a session had used before its first turn isn't charged", 7,
     "INSERT INTO sessions(id,incarnation,provider,project,executable,state) VALUES('s','i','codex','','','live');"
     "INSERT INTO provider_sessions(session,provider_id) VALUES('s','n');"
     "INSERT INTO grant_samples VALUES('s','session_snapshot','n','total',250,NULL);",
     {{"SELECT * FROM grant_totals", "s|n|0|250|250|-|0"}, {"SELECT * FROM grant_restore", "s|n|0|-"}}},

    {"and no longer changes once a turn has begun", 9,
     "INSERT INTO sessions(id,incarnation,provider,project,executable,state) VALUES('s','i','codex','','','live');"
     "INSERT INTO grant_samples VALUES('s','session_snapshot','n','total',250,NULL);"
     "UPDATE grant_totals SET baseline=250,tokens=0;"
     "INSERT INTO grant_restore VALUES('s','n');"
     "INSERT INTO grant_turns VALUES('s','t1','i',0,0);",
     {{"SELECT * FROM grant_restore", "s|n|1|250"}}},

    {"records tell what Codex had used before, or the highest figure stands for it", 12,
     "INSERT INTO sessions(id,incarnation,provider,project,executable,state) VALUES('s','i','codex','','','live'),"
     "('u','j','codex','','','live');"
     "INSERT INTO session_runs(session,ordinal,incarnation,host) VALUES('s',1,'i','h'),('u',1,'j','h');"
     "INSERT INTO provider_sessions(session,provider_id) VALUES('s','n'),('u','m');"
     "UPDATE grant_usage SET turns=1;"
     "INSERT INTO grant_samples VALUES('s','session_snapshot','n','total',250,NULL),"
     "('u','session_snapshot','m','total',90,NULL);"
     "INSERT INTO provider_records VALUES('s','i',X'01',zeroblob(32),1,1,'[{\"scope\":\"session\",\"token_usage\":"
     "{\"native_session\":\"n\",\"basis\":\"session_snapshot\",\"counts\":{\"total\":40}}}]'),"
     "('s','i',X'02',zeroblob(32),2,2,'[{\"name\":\"korvo-turn-state\",\"phase\":\"working\",\"turn_id\":\"t1\"}]');",
     {{"SELECT * FROM grant_totals ORDER BY session", "s|n|210|250|40|-|0\nu|m|0|90|90|-|0"},
      {"SELECT * FROM grant_restore", "u|m|1|90"}}},

    {"the owner's proof stays required", 16, "INSERT INTO meta VALUES('owner_proof_floor','required');",
     {{"SELECT * FROM owner_proof_policy", "1|1"}, {"SELECT * FROM meta WHERE key='owner_proof_floor'", ""}}},

    {"tasks between agents count in bytes", 22,
     "INSERT INTO sessions(id,incarnation,provider,project,executable,state) VALUES('s','i','codex','','','live'),"
     "('u','j','codex','','','live');"
     "INSERT INTO commands(id,digest,session,incarnation,op,state) VALUES('c',X'','s','i','x','dispatched');"
     "INSERT INTO a2a_tasks VALUES('t','x','s','u','ask','WORKING',1,1);"
     "INSERT INTO a2a_messages VALUES('u','m','t','s','ask','','héllo','ab',0,1,'c');",
     {{"SELECT * FROM a2a_retention ORDER BY session", "s|256|0\nu|136|0"},
      {"SELECT * FROM a2a_retention_total", "1|392"}}},

    {"reviews of old have no reason", 25, "INSERT INTO grant_reviews VALUES('s','i','r','Bash');",
     {{"SELECT * FROM grant_reviews", "s|i|r|Bash|The original host review reason is unavailable."}}},

    {"nothing that was under way is taken up again", currentSchemaVersion,
     "INSERT INTO commands(id,digest,session,incarnation,op,state) VALUES('begun',X'','s','i','x','pending'),"
     "('done',X'','s','i','x','dispatched'),('peer',X'','s','i','x','pending'),('queued',X'','s','i','x','pending'),"
     "('a2a-in-c-1',X'','s','i','x','dispatched'),('request',X'','s','i','x','dispatched');"
     "INSERT INTO queued_tasks VALUES('queued','request','s','i','','queued',1),"
     "('peer','a2a-in-c-1','s','i','','held',1);",
     {{"SELECT id,state FROM commands WHERE id IN ('begun','done','peer','queued') ORDER BY id",
       "begun|uncertain\ndone|dispatched\npeer|failed\nqueued|pending"},
      {"SELECT command,state FROM queued_tasks", "queued|held"}}},
};

// With `quick`, an older database is still checked and migrated, but one of the current version
// skips `bringUpToDate`. The last move therefore shows what settling the previous run does by
// itself.
TEST(Schema, MigrationMovesRows)
{
    for (const Move& move : moves) {
        SCOPED_TRACE(move.what);
        TestDatabase old;
        {
            // Closed at the end of the block, so that the migration doesn't meet a second
            // connection to the file.
            const auto store = old.open();
            makeVersion(*store, move.version);
            run(*store, move.before);
        }
        const auto store = migrateSchema(old.database, SchemaCheck::quick);
        ASSERT_TRUE(store) << errorName(store.error());
        for (const auto& [query, expected] : move.after)
            EXPECT_EQ(rows(**store, query), expected) << query;
    }
}

// This database takes steps 7 to 13 and then a variant of step 14, because adding a column that is
// already there would be an error.
TEST(Schema, OddSeventhVersionKeepsItsActionNames)
{
    TestDatabase old;
    {
        const auto store = old.open();
        makeOddSeventh(*store);
        run(*store, "INSERT INTO provider_requests(session,incarnation,id,kind,input,action_name) "
                    "VALUES('s','i','r','tool','','merge');"
                    "INSERT INTO sessions(id,incarnation,provider,project,executable,state) "
                    "VALUES('s','i','claude','','','live');");
    }
    const auto store = migrateSchema(old.database, SchemaCheck::full).value();
    EXPECT_EQ(rows(*store, "SELECT id,action_name FROM provider_requests"), "r|merge");
    // The session was there before the migration, so its row in `grant_usage` shows that step 7
    // was made up for.
    EXPECT_EQ(rows(*store, "SELECT session FROM grant_usage"), "s");
}

// Each step commits by itself, so a failure undoes only its own step. From version 7, steps 8 to
// 11 are kept and step 12 is refused because a turn is left in `grant_old_turns`: the version
// stays 11. From 15, step 16 is kept and step 17 fails.
TEST(Schema, StepThatFailsLeavesTheVersionBefore)
{
    const struct {
        const char* why;
        std::int64_t from;
        const char* rows;
        Error error;
        // The version of the last step that was committed, as text because `rows` gives text.
        const char* stopsAt;
    } cases[] = {
        {"turns whose costs can't be rebuilt yet", 7,
         "INSERT INTO sessions(id,incarnation,provider,project,executable,state) "
         "VALUES('s','i','opencode','','','live');"
         "UPDATE grant_usage SET turns=1;"
         "INSERT INTO provider_records VALUES('s','i',X'01',zeroblob(32),1,1,"
         "'[{\"name\":\"korvo-turn-state\",\"turn_id\":\"t1\"}]');",
         Error::IncompatibleStorage, "11"},
        {"an unknown demand for the owner's proof", 15, "INSERT INTO meta VALUES('owner_proof_floor','twice');",
         Error::StorageFailed, "16"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.why);
        TestDatabase old;
        {
            const auto store = old.open();
            makeVersion(*store, each.from);
            run(*store, each.rows);
        }
        // The second start begins at the version where the first one stopped, and must fail in the
        // same way without getting any further.
        for (int start = 0; start < 2; ++start) {
            const auto store = migrateSchema(old.database, SchemaCheck::full);
            ASSERT_FALSE(store);
            EXPECT_EQ(store.error(), each.error);
        }
        // Opened directly, since `migrateSchema` would only fail again.
        EXPECT_EQ(rows(*old.open(), "PRAGMA user_version"), each.stopsAt);
    }
}

// A file that doesn't exist gives an empty string. So the log can be compared even where the
// journal mode leaves none.
std::string contentOf(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator(file), {}};
}

TEST(Schema, UnknownDatabaseStaysAsItIs)
{
    // Each change is made to a proper version 14 and breaks the pair of version and tag in another
    // way. Without `meta` the tag reads as empty, which suits only version 0; version 0 in turn
    // doesn't go with the tag that is still there. 27 is one more than the current version and has
    // to grow with it, or that case would be refused for its tag alone.
    const std::pair<const char*, const char*> unknown[] = {
        {"of a newer host", "PRAGMA user_version=27;"},
        {"with another schema of that version", "UPDATE meta SET value='0000000000000000' WHERE key='schema_digest';"},
        {"without a tag", "DROP TABLE meta;"},
        {"of something else", "PRAGMA user_version=0;"},
        {"with the odd tag elsewhere", "UPDATE meta SET value='117a5b96acb95dda' WHERE key='schema_digest';"},
    };
    for (const auto& [which, change] : unknown) {
        for (const char* journal : {"WAL", "DELETE"}) {
            SCOPED_TRACE(fmt::format("{}, journal {}", which, journal));
            TestDatabase other;
            {
                const auto store = other.open();
                makeVersion(*store, 14);
                run(*store, std::string("PRAGMA journal_mode=") + journal);
                // What is only in the log must be seen, and stay there.
                sqlite3_db_config(store->handle(), SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
                // In WAL mode this change is only in the log when the store closes. Without the
                // option above, closing the last connection would copy it into the file and delete
                // the log.
                run(*store, change);
            }
            const std::string path = other.database.path();
            const auto file = contentOf(path), log = contentOf(path + "-wal");
            const auto store = migrateSchema(other.database, SchemaCheck::full);
            ASSERT_FALSE(store);
            EXPECT_EQ(store.error(), Error::IncompatibleStorage);
            // Comparing inside EXPECT_TRUE keeps a failure from printing two whole binary files,
            // as EXPECT_EQ would.
            EXPECT_TRUE(contentOf(path) == file);
            EXPECT_TRUE(contentOf(path + "-wal") == log);
        }
    }
}

// `inspect` checks the pages through a read-only store before anything is opened for writing, so
// the damage is reported while the file still has the same bytes.
TEST(Schema, DamagedDatabaseStaysAsItIs)
{
    TestDatabase damaged;
    makeVersion(*damaged.open(), 14);
    const std::string path = damaged.database.path();
    std::string content = contentOf(path);
    // Flips a single bit in the middle of the file; the size stays the same.
    content[content.size() / 2] ^= 1;
    // The stream is a temporary, so the content is flushed and the file closed by the end of this
    // line.
    std::ofstream(path, std::ios::binary) << content;

    const auto store = migrateSchema(damaged.database, SchemaCheck::full);
    ASSERT_FALSE(store);
    EXPECT_EQ(store.error(), Error::CorruptStorage);
    EXPECT_TRUE(contentOf(path) == content);
}

// The index isn't part of the steps: whoever wants it calls `createSearchTable` after the
// migration. The tokenizer folds case and removes accents from the text and the query alike, so
// 'cafe' finds 'Café'.
TEST(Schema, SearchFindsWordsWithoutTheirAccents)
{
    TestDatabase fresh;
    {
        const auto store = migrateSchema(fresh.database, SchemaCheck::full).value();
        ASSERT_TRUE(createSearchTable(*store));
        run(*store, "INSERT INTO search_messages(text,session) VALUES('Das Café','s');");
    }
    const auto store = migrateSchema(fresh.database, SchemaCheck::quick).value();
    // The table is already there from the first start; IF NOT EXISTS makes the second call succeed
    // and keeps the row.
    ASSERT_TRUE(createSearchTable(*store));
    EXPECT_EQ(rows(*store, "SELECT session FROM search_messages WHERE search_messages MATCH 'cafe'"), "s");
}

} // namespace
} // namespace korvo::host
