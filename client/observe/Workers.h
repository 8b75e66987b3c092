#pragma once

#include "client/observe/Task.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace korvo {

// Threads for long work that only computes: `const Diff diff = co_await on(workers, [text] { return readDiff(text); });`
// It owns all that it uses. What has begun goes on to its end, also when nobody waits any more.
class Workers {
public:
    explicit Workers(std::size_t count = usualCount());
    Workers(const Workers&) = delete;
    Workers& operator=(const Workers&) = delete;
    ~Workers(); // once what runs has ended; the rest says Canceled

    static std::size_t usualCount(); // leaves the window's thread a processor

    void post(Work work); // from any thread

private:
    void work();

    std::mutex mutex_;
    std::condition_variable came_;
    std::deque<Work> waiting_;
    bool isEnding_ = false;
    std::vector<std::thread> threads_;
};

namespace detail {

template <class T>
struct Computed {
    using Value = T;
};
template <class T>
struct Computed<Result<T>> {
    using Value = T;
};

} // namespace detail

// The function gives a value or a Result.
template <class Compute, class T = typename detail::Computed<std::invoke_result_t<Compute&>>::Value>
Task<T> on(Workers& workers, Compute compute)
{
    return answered<T>([&workers, compute = std::move(compute)](Answer<T> answer) mutable {
        workers.post([compute = std::move(compute), answer = std::move(answer)]() mutable {
            if constexpr (std::is_void_v<std::invoke_result_t<Compute&>>)
                compute(), answer({});
            else
                answer(compute());
        });
    });
}

} // namespace korvo
