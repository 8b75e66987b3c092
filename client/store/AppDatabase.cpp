/*
 * Runs transactions on the app's store and tells callers when the data behind them is on disk. A
 * transaction returns a generation, and `whenOnDisk` takes it and answers once it is durable or
 * flushing has failed. A second store on the same file does the flushing; its progress is posted
 * back to the database's loop, which goes through the waiting answers again.
 */
#include "client/store/AppDatabase.h"

#include "client/log/Log.h"
#include "client/store/AppSchema.h"

namespace korvo {

Result<std::unique_ptr<AppDatabase>> AppDatabase::open(const std::string& path)
{
    std::unique_ptr<AppDatabase> database(new AppDatabase(path, Loop::current()));
    if (const Outcome begun = database->begin(); !begun) {
        logs::storage.failure("Open saved data", begun.error());
        return begun.error();
    }
    return database;
}

Outcome AppDatabase::begin()
{
    file_.log = [](std::string_view line) { logs::storage.info("{}", line); };
    connection_ = TRY(openAppStore(file_));
    auto flusher = TRY(Store::open(file_, Store::Access::readWrite));
    // The callback may outlive the database, so it holds only a weak pointer to a cell with the
    // database's address. `rest` can keep that cell alive longer, hence the second check for the
    // null that the destructor puts there.
    TRY(file_.durability().start(std::move(flusher), [self = std::weak_ptr(self_), &loop = loop_] {
        loop.post([self] {
            if (const auto database = self.lock(); database && *database)
                (*database)->answerWaiting();
        });
    }));
    connection_->setCommits(Store::Commits::returnAtOnce);
    return {};
}

AppDatabase::~AppDatabase()
{
    *self_ = nullptr;
    file_.durability().stop();
    // Those that still can't be settled go with the list; an Answer among them then says Canceled.
    answerWaiting();
}

// Waits for all but the newest generation, then pauses at most ten times for 5 ms while flushing
// is behind, about 50 ms.
Task<> AppDatabase::rest()
{
    co_await answered<void>([self = self_, &loop = loop_](Answer<void> answer) {
        loop.post([self, answer = std::move(answer)]() mutable {
            // When it is null, the answer is dropped unused and says Canceled, which ends the task
            // before it touches the database again.
            AppDatabase* const database = *self;
            if (!database)
                return;
            // The next piece is worked on while the last one is flushed.
            const Generation newest = database->file_.durability().current();
            // With 7 as the newest it waits for 6; with 0 it stays at 0 instead of going below.
            database->whenOnDisk(newest - std::min<Generation>(newest, 1), std::move(answer));
        });
    });
    // Under steady writing by others it never quite does.
    for (int time = 0; time < 10 && file_.durability().isBehind(); ++time)
        co_await pause(std::chrono::milliseconds(5));
}

Result<AppDatabase::Generation> AppDatabase::transact(Kind kind, const std::function<Outcome()>& function)
{
    return kind == Kind::read ? readIn(function) : writeIn(kind, function);
}

// What another process has committed, or an earlier run of the app, may not be on disk yet.
Outcome AppDatabase::noticeOthers()
{
    // SQLite changes this number when another connection commits, not for commits of this one. It
    // is asked inside the transaction, so it fits what the function then reads.
    if (const std::int64_t version = TRY(connection_->queryInteger("PRAGMA data_version")); version != fileVersion_) {
        fileVersion_ = version;
        newestWrite_ = file_.durability().foundCommit();
    }
    return {};
}

Result<AppDatabase::Generation> AppDatabase::readIn(const std::function<Outcome()>& function)
{
    const auto reading = TRY(ReadTransaction::begin(*connection_));
    TRY(noticeOthers());
    TRY(function());
    // The newest write the reader may have seen, so that it too can wait until that is on disk.
    return newestWrite_;
}

Result<AppDatabase::Generation> AppDatabase::writeIn(Kind kind, const std::function<Outcome()>& function)
{
    Durability& durability = file_.durability();
    if (durability.lost())
        return Error::StorageFlushFailed;
    auto transaction = TRY(Transaction::begin(*connection_));
    TRY(noticeOthers());
    TRY(function());
    const Generation before = durability.current();
    const Outcome committed = transaction.commit();
    // A note leaves `newestWrite_` alone, so a later read is not made to wait for it.
    if (kind == Kind::note)
        return committed ? Result<Generation>(0) : committed.error();
    // Noted before the error is returned, so a commit that moved the generation and still failed
    // is not forgotten. From 4 to 5 it becomes 5; a commit that moves nothing keeps the earlier
    // value.
    if (durability.current() != before)
        newestWrite_ = durability.current();
    TRY(committed);
    return newestWrite_;
}

void AppDatabase::whenOnDisk(Generation generation, std::move_only_function<void(Outcome)> answer)
{
    Waiting one{generation, std::move(answer)};
    if (!answerIfSettled(one))
        waiting_.push_back(std::move(one));
}

bool AppDatabase::answerIfSettled(Waiting& one)
{
    Durability& durability = file_.durability();
    // Asked first, so what reached the disk before a flush failed is still answered as a success.
    if (durability.isDurableOrWake(one.generation))
        one.answer({});
    else if (durability.lost())
        one.answer(Error::StorageFlushFailed);
    else
        return false;
    return true;
}

void AppDatabase::answerWaiting()
{
    // Answers are called while the list is being thinned out, so none may call `whenOnDisk`
    // directly; an Answer only posts.
    std::erase_if(waiting_, [this](Waiting& one) { return answerIfSettled(one); });
}

} // namespace korvo
