#pragma once

#include "client/observe/Task.h"
#include "client/observe/WorkLoop.h"

namespace korvo::testing {

// What a task gives, for a test whose thread has no loop of its own. The task may work on other threads.
template <class T>
Result<T> awaited(const std::function<Task<T>()>& make)
{
    WorkLoop loop;
    std::optional<Result<T>> result;
    const auto run = [&]() -> Task<> {
        result = co_await outcome(make());
        loop.stop();
    };
    Tasks tasks;
    tasks.start(run());
    loop.run();
    return *std::move(result);
}

} // namespace korvo::testing
