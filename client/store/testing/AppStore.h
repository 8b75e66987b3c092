/*
 * Opens an AppDatabase on one thread and runs the tasks that question it on another, while the
 * test's own thread can block on a future for the answer. Posted work uses this object's members,
 * so the destructor first stops the tasks and then closes the database, each on its own thread.
 */
#pragma once

#include "client/observe/SocketLoop.h"
#include "client/store/AppDatabase.h"

#include <future>

namespace korvo::testing {

// The app's database on a thread of its own, as in the app, and a thread that asks it. A test waits for the answers.
class AppStore {
public:
    explicit AppStore(std::string path) : path_(std::move(path))
    {
        on(storage_, [&] { opened_ = open(); });
    }
    ~AppStore()
    {
        on(client_, [&] { tasks_.stop(); });
        on(storage_, [&] { database_.reset(); });
    }

    Outcome opened() const { return opened_; }
    // Needs a successful opened(), since the pointer is empty after a failed open.
    AppDatabase& operator*() { return *database_; }

    template <class T>
    std::future<Result<T>> ask(Task<T> task)
    {
        std::promise<Result<T>> answer;
        std::future<Result<T>> answered = answer.get_future();
        client_->post([this, task = std::move(task), answer = std::move(answer)]() mutable {
            tasks_.start(tell(std::move(task), std::move(answer)));
        });
        return answered;
    }

    template <class T>
    Result<T> wait(Task<T> task)
    {
        return ask(std::move(task)).get();
    }

private:
    template <class T>
    static Task<> tell(Task<T> task, std::promise<Result<T>> answer)
    {
        answer.set_value(co_await outcome(std::move(task)));
    }

    // Blocks until the work has run, so the lambdas may refer to the caller's locals. Called from
    // the very thread it is given, it would wait for itself.
    static void on(LoopThread& thread, const std::function<void()>& work)
    {
        std::promise<void> done;
        thread->post([&] {
            work();
            done.set_value();
        });
        done.get_future().get();
    }

    Outcome open()
    {
        database_ = TRY(AppDatabase::open(path_));
        return {};
    }

    const std::string path_;
    std::unique_ptr<AppDatabase> database_;
    Outcome opened_;
    Tasks tasks_;
    LoopThread storage_;
    LoopThread client_;
};

} // namespace korvo::testing
