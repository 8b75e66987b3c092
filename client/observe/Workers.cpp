/*
 * Runs posted work on a fixed set of threads that share one queue. On the way out, work that has
 * not begun is dropped, while what runs is waited for.
 */
#include "client/observe/Workers.h"

#include <algorithm>

namespace korvo {

std::size_t Workers::usualCount()
{
    // 16 processors give 9 - 1 = 8 threads, 4 give 3, and an unknown count, reported as 0, gives
    // 1.
    return std::clamp<std::size_t>(std::thread::hardware_concurrency(), 2, 9) - 1;
}

Workers::Workers(std::size_t count)
{
    while (threads_.size() < count)
        threads_.emplace_back([this] { work(); });
}

Workers::~Workers()
{
    std::deque<Work> left;
    {
        const std::scoped_lock lock(mutex_);
        isEnding_ = true;
        left.swap(waiting_);
    }
    // Dropped outside the lock, as destructors of foreign closures run here, and before the joins,
    // as running work may wait for something these still hold.
    left.clear();
    came_.notify_all();
    for (std::thread& thread : threads_)
        thread.join();
}

void Workers::post(Work work)
{
    {
        const std::scoped_lock lock(mutex_);
        waiting_.push_back(std::move(work));
    }
    came_.notify_one();
}

void Workers::work()
{
    while (true) {
        Work next;
        {
            std::unique_lock lock(mutex_);
            came_.wait(lock, [this] { return isEnding_ || !waiting_.empty(); });
            if (waiting_.empty())
                return;
            next = std::move(waiting_.front());
            waiting_.pop_front();
        }
        next();
    }
}

} // namespace korvo
