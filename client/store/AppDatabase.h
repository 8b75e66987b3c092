#pragma once

#include "client/observe/Task.h"
#include "database/Database.h"
#include "database/Store.h"

#include <deque>

// The app's database: one file, one connection, on the thread of the store's loop. An operation is a plain function over
// the connection. It runs there in a transaction of its own, and whoever waits for it may be on any thread with a loop:
//
//     const Draft draft = co_await database.read([=](Store& store) { return readDraft(store, session); });
//     co_await database.write([=](Store& store) { return saveDraft(store, session, text); });
//
// An operation that needs another one calls its function. What is handed in and given back owns its bytes: the caller
// may be gone when the function runs.
//
// The file is not encrypted, and for its owner alone. Other processes may have it open too.
namespace korvo {

class AppDatabase {
public:
    // On the store's thread, where it also ends. The folder is made if it is missing. `IncompatibleStorage` for a file
    // that isn't the app's or comes from a newer version, `UnsafeStateFile` for one that others could have put there;
    // both stay as they are.
    static Result<std::unique_ptr<AppDatabase>> open(const std::string& path);
    ~AppDatabase();
    AppDatabase(const AppDatabase&) = delete;

    // Answers with nothing that a power failure could still undo, notes aside. The function can't write.
    template <class Function>
    auto read(Function function)
    {
        return run(Kind::read, std::move(function));
    }

    // Answers when everything is on disk. An error undoes all that the function wrote; after `StorageFlushFailed` it
    // may be there all the same.
    template <class Function>
    auto write(Function function)
    {
        return run(Kind::write, std::move(function));
    }

    // The same, but answers at once: for what may be lost when the power fails, as it comes again by itself or can be
    // derived. The end of the process loses nothing.
    template <class Function>
    auto note(Function function)
    {
        return run(Kind::note, std::move(function));
    }

    // For long work in the background, after each of its notes: answers when all but the newest is on disk, and the
    // database has caught up. Otherwise what others write would have to wait for all of it.
    Task<> rest();

    Database& file() { return file_; }

private:
    using Generation = Durability::Generation;
    enum class Kind { read, write, note };

    struct Waiting {
        Generation generation;
        std::move_only_function<void(Outcome onDisk)> answer;
    };

    AppDatabase(const std::string& path, Loop& loop) : file_(path), loop_(loop) {}
    Outcome begin();

    template <class Function, class T = std::invoke_result_t<Function&, Store&>::value_type>
    Task<T> run(Kind kind, Function function)
    {
        return answered<T>(
            [self = self_, &loop = loop_, kind, function = std::move(function)](Answer<T> answer) mutable {
                loop.post([self, kind, function = std::move(function), answer = std::move(answer)]() mutable {
                    if (AppDatabase* const database = *self)
                        database->runHere(kind, function, std::move(answer));
                });
            });
    }

    template <class Function, class T>
    void runHere(Kind kind, Function& function, Answer<T> answer)
    {
        std::optional<Result<T>> result;
        const Result<Generation> seen = transact(kind, [&]() -> Outcome {
            result.emplace(function(*connection_));
            return result->has_value() ? Outcome() : result->error();
        });
        if (!seen)
            return answer(seen.error());
        whenOnDisk(*seen, [answer = std::move(answer), result = std::move(*result)](Outcome onDisk) mutable {
            answer(onDisk ? std::move(result) : Result<T>(onDisk.error()));
        });
    }

    // Gives back what must be on disk before the answer may leave.
    Result<Generation> transact(Kind kind, const std::function<Outcome()>& function);
    Outcome noticeOthers();
    Result<Generation> readIn(const std::function<Outcome()>& function);
    Result<Generation> writeIn(Kind kind, const std::function<Outcome()>& function);
    void whenOnDisk(Generation generation, std::move_only_function<void(Outcome)> answer);
    bool answerIfSettled(Waiting& one);
    void answerWaiting();

    Database file_;
    Loop& loop_;
    std::unique_ptr<Store> connection_;
    std::int64_t fileVersion_ = 0; // changes with the commits of other processes
    Generation newestWrite_ = 0;   // also of other processes, as far as they were seen
    std::deque<Waiting> waiting_;
    std::shared_ptr<AppDatabase*> self_ = std::make_shared<AppDatabase*>(this); // none for work that comes too late
};

} // namespace korvo
