/*
 * Gives tests a fresh database and a loop whose time moves only when told. `wait` runs a task to
 * its end by passing that time in small steps, and returns its result or error. The disk works in
 * real time, so each step also yields to other threads.
 */
#pragma once

#include "base/testing/TemporaryFolder.h"
#include "client/observe/WorkLoop.h"
#include "client/store/SavedConversations.h"
#include "client/store/testing/SavedEvents.h"

#include <gmock/gmock.h>

namespace korvo::testing {

// A database, and one loop for client, store and window, whose time the test passes.
class ConversationTest : public ::testing::Test {
protected:
    template <class T>
    Result<T> wait(Task<T> task)
    {
        std::optional<Result<T>> result;
        tasks.start(tell(std::move(task), result));
        passTimeUntil([&] { return result.has_value(); });
        return *std::move(result);
    }

    // The disk takes its own time, and gets it.
    void passTimeUntil(const std::function<bool()>& isDone)
    {
        // This limit is in real time, unlike the loop's, so a condition that never comes true
        // fails the test instead of hanging it.
        const auto until = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (!isDone() && std::chrono::steady_clock::now() < until) {
            loop.passTime(std::chrono::microseconds(100));
            std::this_thread::yield();
        }
        ASSERT_TRUE(isDone());
    }

    const core::SessionTarget target = core::targetOf(1, 1);
    WorkLoop loop;
    TemporaryFolder folder;
    std::unique_ptr<AppDatabase> database = AppDatabase::open(folder / "client/sessions.sqlite").value();
    SavedConversations saved{*database};
    // Declared last, so that tasks still running go before the store, database and loop they use.
    Tasks tasks;

private:
    template <class T>
    static Task<> tell(Task<T> task, std::optional<Result<T>>& result)
    {
        result = co_await outcome(std::move(task));
    }
};

} // namespace korvo::testing
