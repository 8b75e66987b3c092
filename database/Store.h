#pragma once

#include "database/Statement.h"
#include "database/StoreStatistics.h"

#include <array>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

struct sqlite3;

namespace korvo {

class Database;

// One connection to a database. A thread uses its own connection, or one that nobody else uses at
// the time; opening one costs some 20 ms, so keep it.
//
//     auto change = TRY(Transaction::begin(store));
//     TRY(store.execute(insertDevice, id, name));
//     TRY(store.execute(forgetInvite, invite));
//     return change.commit();
class Store {
public:
    enum class Access { readOnly, readWrite, create };

    // What `commit` waits for. The event loop's connection never waits: whatever tells others of its changes waits
    // until `Durability` reports their generation.
    enum class Commits { waitForDisk, returnAtOnce };

    static Result<std::unique_ptr<Store>> open(Database& database, Access access,
                                               Commits commits = Commits::waitForDisk);

    // Lets SQLite deal with the rollback journal that a start that was cut short can leave beside a new database. No
    // connection for reading can do that.
    static Outcome settleJournal(Database& database);

    ~Store();
    Store(const Store&) = delete;
    Store& operator=(const Store&) = delete;

    // A statement with its arguments, ready to step. Text and bytes among them must outlive it.
    template <class... Values>
    Result<StoreStatement> prepare(Sql sql, Values&&... values)
    {
        static_assert((outlivesItsExpression<Values&&> && ...), "the statement reads this later: give it a name first");
        return prepareAndBind(sql, std::array<Argument, sizeof...(Values)>{Argument(values)...});
    }

    // One statement that gives no rows, in the open transaction or in one of its own: the number of rows changed.
    // One that does give a row is undone and fails with `StorageFailed`.
    template <class... Values>
    Result<std::int64_t> execute(Sql sql, const Values&... values)
    {
        return executeBound(sql, std::array<Argument, sizeof...(Values)>{Argument(values)...});
    }

    // The first column of the only row; no row is `IncompatibleStorage`.
    template <class... Values>
    Result<std::int64_t> queryInteger(Sql sql, const Values&... values)
    {
        return queryIntegerBound(sql, std::array<Argument, sizeof...(Values)>{Argument(values)...});
    }

    // Several statements of the program's own, such as a migration step; the text ends with a zero. A script that
    // begins and commits a transaction itself runs outside of one.
    Outcome runScript(const char* script);

    // `pragma` is "PRAGMA integrity_check" or "PRAGMA quick_check"; anything but "ok" is `CorruptStorage`.
    Outcome checkIntegrity(Sql pragma);

    // Write transactions, one at a time in the process. After a failed `commit` the transaction is still open: roll it
    // back. But `StorageFlushFailed` means that the rows may have been saved: they are neither undone nor to be written
    // again. `Transaction` does all this by itself.
    Outcome begin();
    Outcome commit();
    Outcome rollback(); // nothing without a transaction
    bool inTransaction() const { return inTransaction_; }

    // For the connection that becomes the event loop's when the program has started.
    void setCommits(Commits commits) { commits_ = commits; }

    // Waits until all that anyone has committed so far is on disk. An effect that can't be taken back comes after it.
    Outcome commitBarrier();

    // A line for the program's log, written if and when the open transaction is committed.
    void logOnCommit(std::string_view line);

    // While set, no write transaction begins on this connection: `StorageBusy`.
    void hold(bool held) { held_ = held; }

    // Raised by each statement marked "/* overview */" that changed a row.
    std::uint64_t overviewRevision() const { return overviewRevision_; }

    const StoreStatistics& statistics() const { return statistics_; }
    Database& database() { return database_; }
    sqlite3* handle() { return handle_; } // for the few calls that have no form here, such as a backup

private:
    friend class StoreStatement;
    friend class Savepoint;

    Store(Database& database, Commits commits);
    Outcome openDatabase(int access);
    Outcome connect(Access access);
    Outcome chooseAutoVacuum();
    static int afterCommit(void* store, sqlite3*, const char*, int logPages);
    Result<StoreStatement> prepareAndBind(Sql sql, std::span<const Argument> arguments);
    Result<std::int64_t> executeBound(Sql sql, std::span<const Argument> arguments);
    Result<std::int64_t> queryIntegerBound(Sql sql, std::span<const Argument> arguments);
    Result<std::int64_t> change(Sql sql, std::span<const Argument> arguments);
    Outcome execTimed(StoreStatistics::Timed& calls, const char* sql);
    Outcome matchSynchronous();
    Outcome settle();
    void endTransaction();

    Database& database_;
    sqlite3* handle_ = nullptr;
    Commits commits_;
    std::unique_lock<std::mutex> patience_; // `Database::patientWriter`, in a transaction that waits for the disk
    bool inTransaction_ = false;
    bool held_ = false;
    bool synchronousNormal_ = false;
    std::uint64_t lastCommit_ = 0; // the generation of this connection's latest commit
    std::uint64_t overviewRevision_ = 1;
    std::vector<std::string> pendingLog_;
    StoreStatistics statistics_;
};

// A write transaction that is undone unless it is committed. Begun inside an open one it joins that: then `commit` does
// nothing, and whoever opened the outer one must undo it when the inner part fails.
class [[nodiscard]] Transaction {
public:
    static Result<Transaction> begin(Store& store);
    Transaction(Transaction&& other) noexcept : store_(std::exchange(other.store_, nullptr)) {}
    Transaction& operator=(Transaction&&) = delete;
    ~Transaction();

    Outcome commit();

private:
    explicit Transaction(Store* store) : store_(store) {}

    Store* store_; // none when it joined or has ended
};

// While it lives, all that is read comes from one state of the database, whoever writes meanwhile. It can't write.
class [[nodiscard]] ReadTransaction {
public:
    static Result<ReadTransaction> begin(Store& store);
    ReadTransaction(ReadTransaction&& other) noexcept : store_(std::exchange(other.store_, nullptr)) {}
    ReadTransaction& operator=(ReadTransaction&&) = delete;
    ~ReadTransaction();

private:
    explicit ReadTransaction(Store& store) : store_(&store) {}

    Store* store_;
};

// A part of the open transaction that can be undone alone, together with its lines for the log. It is, unless it's kept.
class [[nodiscard]] Savepoint {
public:
    static Result<Savepoint> begin(Store& store);
    Savepoint(Savepoint&& other) noexcept : store_(std::exchange(other.store_, nullptr)), lines_(other.lines_) {}
    Savepoint& operator=(Savepoint&&) = delete;
    ~Savepoint() { (void)undo(); }

    Outcome keep();

    // After an error of this the whole transaction has to go.
    Outcome undo();

private:
    explicit Savepoint(Store& store) : store_(&store), lines_(store.pendingLog_.size()) {}

    Store* store_; // none once it has ended
    std::size_t lines_;
};

} // namespace korvo
