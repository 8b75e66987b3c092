#include "host/store/Schema.h"

#include "database/Database.h"
#include "database/SchemaStep.h"

#include <filesystem>

namespace korvo::host {
namespace {

constexpr Sql countTables = "SELECT COUNT(*) FROM sqlite_schema";
constexpr Sql countMetaTables = "SELECT COUNT(*) FROM sqlite_schema WHERE type='table' AND name='meta'";
constexpr Sql selectVersion = "SELECT user_version FROM pragma_user_version";
constexpr Sql selectFormat = "SELECT user_version,COALESCE((SELECT value FROM meta WHERE key='schema_digest'),'') "
                             "FROM pragma_user_version";

constexpr Sql countOldTurns = "SELECT COUNT(*) FROM grant_old_turns";

constexpr const char* dropOldTurns = "DROP TABLE grant_old_turns; DROP TABLE grant_old_acp_cost;";

// While the host was down nobody timed usage, and of a command that was under way nobody knows how far it came. Queued
// tasks keep their commands and wait for a person to let them go; those from other people's agents are given up. A task
// of the person that was just being sent waits with them: settling its command would delete its text, which may never have
// arrived. What this start has put on hold is noted for the agents that go on.
constexpr const char* settlePreviousRun =
    "UPDATE grant_usage SET started=NULL WHERE started IS NOT NULL;"
    "UPDATE commands SET state='failed' WHERE state='pending' AND id IN (SELECT command FROM queued_tasks "
    "WHERE request GLOB 'a2a-in-c-*' AND state IN ('queued','held'));"
    "DELETE FROM meta WHERE key GLOB 'held-by-restart/v1/*';"
    "INSERT INTO meta(key,value) SELECT 'held-by-restart/v1/'||command,'' FROM queued_tasks WHERE state='queued';"
    "UPDATE queued_tasks SET state='held' WHERE state='queued' OR (state='sending' AND request NOT GLOB 'a2a-in-*' AND "
    "request NOT GLOB 'note-*');"
    "UPDATE commands SET state='uncertain' WHERE state='pending' AND id NOT IN (SELECT command FROM queued_tasks "
    "WHERE state='held');";

constexpr Sql createSearch =
    "CREATE VIRTUAL TABLE IF NOT EXISTS search_messages USING fts5(text,session UNINDEXED,incarnation UNINDEXED,"
    "item UNINDEXED,turn UNINDEXED,role UNINDEXED,sequence UNINDEXED,tokenize='unicode61 remove_diacritics 2');";

Outcome change(Store& store, const char* script)
{
    auto transaction = TRY(Transaction::begin(store));
    TRY(store.runScript(script));
    return transaction.commit();
}

// Step 12 gathers turns whose costs must be rebuilt from the agents' records.
Outcome settleOldTurns(Store& store)
{
    if (TRY(store.queryInteger(countOldTurns)) != 0)
        return Error::IncompatibleStorage;
    return store.runScript(dropOldTurns);
}

Outcome applyMigration(Store& store, std::int64_t version, const char* script)
{
    TRY(applySchemaStep(store, script, version));
    if (version == 12)
        TRY(settleOldTurns(store));
    if (TRY(readVersionAndDigest(store)) != SchemaFormat{version, std::string(schemaStep(version).tag)})
        return Error::StorageFailed;
    return {};
}

Outcome migrateTo(Store& store, std::int64_t version)
{
    auto transaction = TRY(Transaction::begin(store));
    TRY(applyMigration(store, version, schemaStep(version).script));
    return transaction.commit();
}

// All at once: half way, the database would pass for an ordinary one that lacks the column.
Outcome migrateOddSeventh(Store& store)
{
    auto transaction = TRY(Transaction::begin(store));
    for (std::int64_t version = 7; version <= 13; ++version)
        TRY(applyMigration(store, version, schemaStep(version).script));
    TRY(applyMigration(store, 14, fourteenthStepAfterOddSeventh));
    return transaction.commit();
}

// Opening for writing already changes a file, and closing it copies its log back. So look first.
Result<SchemaFormat> inspect(Database& database, SchemaCheck check)
{
    std::error_code missing;
    if (const auto size = std::filesystem::file_size(database.path(), missing); missing || size == 0)
        return SchemaFormat();

    const auto store = TRY(Store::open(database, Store::Access::readOnly));
    SchemaFormat format = TRY(readVersionAndDigest(*store));
    if (!format.isKnown() || (format.version == 0 && TRY(store->queryInteger(countTables)) != 0))
        return Error::IncompatibleStorage;
    if (check == SchemaCheck::full || format.version != currentSchemaVersion)
        TRY(store->checkIntegrity("PRAGMA quick_check"));
    return format;
}

Outcome bringUpToDate(Store& store, const SchemaFormat& found)
{
    if (found.version == 0)
        TRY(migrateTo(store, 1));
    TRY(change(store, ensuredTables));
    if (found.tag == oddSeventhTag)
        TRY(migrateOddSeventh(store));

    for (auto version = TRY(readVersionAndDigest(store)).version; version < currentSchemaVersion; ++version)
        TRY(migrateTo(store, version + 1));
    return {};
}

} // namespace

bool SchemaFormat::isKnown() const
{
    if (version == 0)
        return tag.empty();
    if (version < 0 || version > currentSchemaVersion)
        return false;
    return tag == schemaStep(version).tag || (version == 7 && tag == oddSeventhTag);
}

Result<SchemaFormat> readVersionAndDigest(Store& store)
{
    // A database from elsewhere needn't have the table, and asking for one that is missing is an error.
    if (TRY(store.queryInteger(countMetaTables)) == 0)
        return SchemaFormat{TRY(store.queryInteger(selectVersion)), ""};

    auto row = TRY(store.prepare(selectFormat));
    if (!TRY(row.step()))
        return Error::IncompatibleStorage;
    return SchemaFormat{row.columnInteger(0), std::string(row.columnText(1))};
}

Result<std::unique_ptr<Store>> migrateSchema(Database& database, SchemaCheck check)
{
    const SchemaFormat found = TRY(inspect(database, check));
    auto store = TRY(Store::open(database, found.version == 0 ? Store::Access::create : Store::Access::readWrite));
    if (check == SchemaCheck::full || found.version != currentSchemaVersion)
        TRY(bringUpToDate(*store, found));
    TRY(change(*store, settlePreviousRun));
    return store;
}

Outcome createTrustDeviceTables(Store& store)
{
    return change(store, ensuredTrustDevices);
}

bool createSearchTable(Store& store)
{
    return store.execute(createSearch).has_value();
}

} // namespace korvo::host
