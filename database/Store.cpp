/*
 * Opens SQLite connections, with a page key if the database has one, and runs statements and
 * transactions on them. In WAL mode SQLite calls `afterCommit` at each commit; this notes the
 * commit's generation in `lastCommit_`, and `settle` then waits for that generation as far as
 * `commits_` demands. `begin` takes the process's writer lock and `endTransaction` gives it back.
 * The guards at the end call these in pairs, so that a path that leaves early undoes its work.
 */
#include "database/Store.h"

#include "base/Clock.h"
#include "base/FileDescriptor.h"
#include "base/Text.h"
#include "database/Database.h"
#include "database/SqliteError.h"

#include <cassert>
#include <fcntl.h>
#include <sqlite3.h>

namespace korvo {
namespace {

// Sorting and VACUUM would write rows in clear to temporary files.
constexpr const char* settings = "PRAGMA temp_store=MEMORY; PRAGMA foreign_keys=ON; PRAGMA cache_size=-16384;";

// Only the writer's settings; setting a mode that a database has already changes nothing.
constexpr const char* writeSettings = "PRAGMA journal_mode=WAL; PRAGMA synchronous=FULL; PRAGMA fullfsync=ON; "
                                      "PRAGMA checkpoint_fullfsync=ON; PRAGMA max_page_count=1073741823; "
                                      "PRAGMA journal_size_limit=8388608;";

constexpr Sql writeSettingsInForce =
    "SELECT journal_mode='wal' AND synchronous=2 AND fullfsync=1 AND checkpoint_fullfsync=1 "
    "FROM pragma_journal_mode,pragma_synchronous,pragma_fullfsync,pragma_checkpoint_fullfsync";

constexpr int busyMilliseconds = 1000;
constexpr std::string_view overviewMark = "/* overview */";

// SQLite would make a file that others can read; its log and index take over the permissions that it finds.
Outcome makePrivateFile(const std::string& path)
{
    if (!openEntry(AT_FDCWD, path, O_WRONLY | O_CREAT | O_EXCL) && errno != EEXIST)
        return storageError(errno, Error::StorageFailed);
    return {};
}

// The cipher library takes this text for a passphrase and derives the key from it. Existing stores rely on that.
Outcome applyKey(sqlite3* connection, const PageKey& key)
{
    if (key.isZero())
        return Error::StorePageKeyInvalid;
    constexpr std::string_view prefix = "raw:hex:";
    // 8 characters of prefix and 64 hex digits make 72 bytes. No zero ends them, because their
    // length is passed along with them.
    Secret<prefix.size() + 64> text;
    char* const characters = reinterpret_cast<char*>(text.mutableBytes().data());
    std::ranges::copy(prefix, characters);
    writeHex(key, characters + prefix.size());
    if (sqlite3_key_v2(connection, "main", characters, static_cast<int>(text.bytes().size())) != SQLITE_OK)
        return Error::StorePageKeyInvalid;
    return {};
}

} // namespace

Store::Store(Database& database, Commits commits) : database_(database), commits_(commits) {}

Store::~Store()
{
    if (!handle_)
        return; // it couldn't even be opened
    (void)rollback();
    // The statements kept for reuse have to go first: `sqlite3_close` gives SQLITE_BUSY and leaves
    // the connection open while one of its statements still exists.
    database_.statements().forget(handle_);
    [[maybe_unused]] const int closed = sqlite3_close(handle_);
    assert(closed == SQLITE_OK && "a statement outlived its connection");
}

Result<std::unique_ptr<Store>> Store::open(Database& database, Access access, Commits commits)
{
    std::unique_ptr<Store> store(new Store(database, commits));
    TRY(store->connect(access));
    return store;
}

Outcome Store::openDatabase(int access)
{
    const int result = sqlite3_open_v2(database_.path().c_str(), &handle_, access | SQLITE_OPEN_FULLMUTEX, nullptr);
    if (result != SQLITE_OK)
        return sqliteError(handle_, result);
    if (database_.key())
        TRY(applyKey(handle_, *database_.key()));
    TRY(runScript("PRAGMA secure_delete=OFF"));
    sqlite3_db_config(handle_, SQLITE_DBCONFIG_ENABLE_QPSG, 1, nullptr);
    return {};
}

Outcome Store::settleJournal(Database& database)
{
    Store store(database, Commits::waitForDisk);
    TRY(store.openDatabase(SQLITE_OPEN_READWRITE));
    // Opening alone doesn't read the file. This first read makes SQLite find the journal and roll
    // it back.
    TRY(store.queryInteger("SELECT COUNT(*) FROM sqlite_schema"));
    return {};
}

Outcome Store::connect(Access access)
{
    if (access == Access::create)
        TRY(makePrivateFile(database_.path()));
    TRY(openDatabase(access == Access::readOnly ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE));
    sqlite3_busy_timeout(handle_, busyMilliseconds);
    TRY(runScript(settings));
    if (access == Access::readOnly)
        return runScript("PRAGMA query_only=ON");

    sqlite3_wal_hook(handle_, &Store::afterCommit, this);
    if (access == Access::create)
        TRY(chooseAutoVacuum());
    TRY(runScript(writeSettings));
    if (TRY(queryInteger(writeSettingsInForce)) != 1)
        return Error::StorageFailed;
    return {};
}

// So that the file can shrink. It counts only before the first page is written, and compiling it is enough to choose
// it. Running it would write that page by itself, and the change to WAL would need a journal with records: after a
// kill, the next start couldn't tell it from another database's.
Outcome Store::chooseAutoVacuum()
{
    TRY(prepare("PRAGMA auto_vacuum=INCREMENTAL"));
    return {};
}

int Store::afterCommit(void* store, sqlite3*, const char*, int logPages)
{
    Store& self = *static_cast<Store*>(store);
    // SQLite calls this before the COMMIT or the script returns, so `commit` and `runScript`
    // already find the new generation. Any result but SQLITE_OK would be reported as an error of a
    // commit that has already happened.
    self.lastCommit_ = self.database_.durability().committed(self, logPages);
    return SQLITE_OK;
}

Result<StoreStatement> Store::prepareAndBind(Sql sql, std::span<const Argument> arguments)
{
    sqlite3_stmt* statement = database_.statements().take(handle_, sql);
    if (!statement) {
        CallTimer timer(statistics_.prepare);
        const int result =
            sqlite3_prepare_v3(handle_, sql.text(), -1, SQLITE_PREPARE_PERSISTENT, &statement, nullptr);
        if (timer.end(handle_, result) != SQLITE_OK)
            return sqliteError(handle_, result);
        if (!statement)
            return Error::StorageFailed;
    }
    statistics_.lend();
    StoreStatement lent(*this, sql, statement);
    TRY(lent.bind(arguments));
    return lent;
}

Result<std::int64_t> Store::queryIntegerBound(Sql sql, std::span<const Argument> arguments)
{
    auto row = TRY(prepareAndBind(sql, arguments));
    if (!TRY(row.step()))
        return Error::IncompatibleStorage;
    return row.columnInteger(0);
}

Result<std::int64_t> Store::executeBound(Sql sql, std::span<const Argument> arguments)
{
    Transaction transaction = TRY(Transaction::begin(*this));
    const std::int64_t changed = TRY(change(sql, arguments));
    TRY(transaction.commit());
    if (changed > 0 && sql.view().starts_with(overviewMark) && overviewRevision_ != UINT64_MAX)
        ++overviewRevision_;
    return changed;
}

Result<std::int64_t> Store::change(Sql sql, std::span<const Argument> arguments)
{
    auto statement = TRY(prepareAndBind(sql, arguments));
    if (TRY(statement.step()))
        return Error::StorageFailed;
    return sqlite3_changes64(handle_);
}

Outcome Store::runScript(const char* script)
{
    // The script may commit by itself, as a lone CREATE TABLE does, and the hook then changes
    // `lastCommit_`. Inside an open transaction, or with nothing written, it stays the same and
    // there is nothing to wait for.
    const Durability::Generation before = lastCommit_;
    if (const int result = sqlite3_exec(handle_, script, nullptr, nullptr, nullptr); result != SQLITE_OK)
        return sqliteError(handle_, result);
    if (lastCommit_ != before)
        return settle();
    return {};
}

Outcome Store::execTimed(StoreStatistics::Timed& calls, const char* sql)
{
    CallTimer timer(calls);
    const int result = sqlite3_exec(handle_, sql, nullptr, nullptr, nullptr);
    if (timer.end(handle_, result) != SQLITE_OK)
        return sqliteError(handle_, result);
    return {};
}

Outcome Store::checkIntegrity(Sql pragma)
{
    auto check = TRY(prepare(pragma));
    if (!TRY(check.step()) || check.columnText(0) != "ok")
        return Error::CorruptStorage;
    return {};
}

Outcome Store::begin()
{
    assert(!inTransaction_);
    if (held_)
        return Error::StorageBusy;
    if (!sqlite3_get_autocommit(handle_)) // in a transaction that only reads
        return Error::StorageFailed;
    const std::int64_t arrived = systemClock().monotonicNanoseconds();
    // Writers that wait for the disk queue here first, so only one of them at a time competes for
    // the writer lock. If three of them want to write when the event loop's connection arrives, it
    // competes with one and not with three.
    std::unique_lock patience(database_.patientWriter(), std::defer_lock);
    if (commits_ == Commits::waitForDisk)
        patience.lock();
    std::unique_lock writer(database_.writer());
    statistics_.writerWait.add(arrived, systemClock().monotonicNanoseconds());
    // SQLite refuses to change this setting inside a transaction, so it has to come before BEGIN.
    TRY(matchSynchronous());
    TRY(execTimed(statistics_.begin, "BEGIN IMMEDIATE"));
    // Nothing can fail any more, so the mutex stays locked without an owner until
    // `endTransaction`; the returns above unlock it by themselves. A `std::mutex` must be unlocked
    // by the thread that locked it, so a transaction has to end on the thread that began it.
    writer.release();
    patience_ = std::move(patience);
    inTransaction_ = true;
    return {};
}

// While the durability thread runs, it flushes for a burst of commits at once; without it each commit flushes the log.
Outcome Store::matchSynchronous()
{
    const bool normal = database_.durability().running();
    if (normal == synchronousNormal_)
        return {};
    TRY(runScript(normal ? "PRAGMA synchronous=NORMAL" : "PRAGMA synchronous=FULL"));
    synchronousNormal_ = normal;
    return {};
}

Outcome Store::commit()
{
    assert(inTransaction_);
    if (const Outcome committed = execTimed(statistics_.commit, "COMMIT"); !committed) {
        if (sqlite3_extended_errcode(handle_) != SQLITE_IOERR_FSYNC)
            return committed;
        // The log may hold the transaction all the same, and the next start would find it.
        database_.durability().lose();
        (void)rollback();
        return Error::StorageFlushFailed;
    }
    // The writer lock is still held, so the lines come in the order of the commits.
    for (const std::string& line : std::exchange(pendingLog_, {}))
        database_.log(line);
    // The lock is given back before the wait for the disk, so that others can commit meanwhile and
    // share a flush.
    endTransaction();
    return settle();
}

// Makes the latest commit last, as far as this connection waits for that.
Outcome Store::settle()
{
    Durability& durability = database_.durability();
    if (!synchronousNormal_)
        return durability.flushFolder(lastCommit_);
    if (commits_ == Commits::returnAtOnce && durability.running())
        return durability.lost() ? Outcome(Error::StorageFlushFailed) : Outcome();
    const std::int64_t begun = systemClock().monotonicNanoseconds();
    const Outcome onDisk = durability.waitFor(lastCommit_);
    LatencyHistogram& waited = onDisk ? statistics_.certify.success : statistics_.certify.failed;
    waited.add(begun, systemClock().monotonicNanoseconds());
    return onDisk;
}

Outcome Store::rollback()
{
    pendingLog_.clear();
    if (sqlite3_get_autocommit(handle_)) {
        // A failure such as a full disk makes SQLite roll back by itself.
        if (inTransaction_)
            endTransaction();
        return {};
    }
    const Outcome undone = runScript("ROLLBACK");
    // Even a failed ROLLBACK gives the lock back; otherwise no connection in the process could
    // write again.
    if (inTransaction_)
        endTransaction();
    return undone;
}

void Store::endTransaction()
{
    inTransaction_ = false;
    // The writer lock goes first, so a connection that waits for just that one gets its chance
    // before the next patient writer can come for it.
    database_.writer().unlock();
    patience_ = {};
}

Outcome Store::commitBarrier()
{
    Durability& durability = database_.durability();
    return inTransaction_ ? durability.flushHere() : durability.flushNow();
}

void Store::logOnCommit(std::string_view line)
{
    pendingLog_.emplace_back(line);
}

Result<Transaction> Transaction::begin(Store& store)
{
    if (store.inTransaction())
        return Transaction(nullptr);
    TRY(store.begin());
    return Transaction(&store);
}

Transaction::~Transaction()
{
    if (store_)
        (void)store_->rollback();
}

Outcome Transaction::commit()
{
    if (!store_)
        return {};
    // On failure `store_` stays set, so the destructor rolls back. If only the wait for the disk
    // failed, the transaction has already ended and that rollback finds nothing to do.
    TRY(store_->commit());
    store_ = nullptr;
    return {};
}

Result<ReadTransaction> ReadTransaction::begin(Store& store)
{
    assert(!store.inTransaction());
    // A plain BEGIN takes no lock yet. The first read fixes the state, so a commit made between
    // the two is still seen.
    TRY(store.runScript("BEGIN"));
    return ReadTransaction(store);
}

ReadTransaction::~ReadTransaction()
{
    if (!store_)
        return;
    assert(sqlite3_txn_state(store_->handle(), "main") != SQLITE_TXN_WRITE);
    (void)store_->runScript("ROLLBACK");
}

Result<Savepoint> Savepoint::begin(Store& store)
{
    assert(store.inTransaction());
    TRY(store.runScript("SAVEPOINT part"));
    return Savepoint(store);
}

Outcome Savepoint::keep()
{
    return std::exchange(store_, nullptr)->runScript("RELEASE part");
}

Outcome Savepoint::undo()
{
    if (!store_)
        return {};
    Store& store = *std::exchange(store_, nullptr);
    if (!store.inTransaction()) // nothing is left of it
        return Error::StorageFailed;
    // With two lines at the start of the part and five now, the last three go. The minimum keeps
    // `resize` from adding empty lines when fewer are left.
    store.pendingLog_.resize(std::min(lines_, store.pendingLog_.size()));
    // ROLLBACK TO leaves the savepoint itself open, so a RELEASE has to follow.
    return store.runScript("ROLLBACK TO part;RELEASE part");
}

} // namespace korvo
