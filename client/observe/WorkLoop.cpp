/*
 * Runs posted work in order on one thread, while other threads may add to it under the mutex.
 * Timed work waits in a map sorted by due time and joins the ready queue once the clock has
 * reached it. That clock is the steady one plus `passed_`, which lets a test move time forward
 * without waiting.
 */
#include "client/observe/WorkLoop.h"

#include <utility>

namespace korvo {

WorkLoop::WorkLoop() : outer_(std::exchange(current_, this)) {}

WorkLoop::~WorkLoop()
{
    endGuests();
    current_ = outer_;
}

void WorkLoop::post(Work work)
{
    const std::scoped_lock lock(mutex_);
    ready_.push_back(std::move(work));
    came_.notify_one();
}

void WorkLoop::postAfter(std::chrono::nanoseconds pause, Work work)
{
    const std::scoped_lock lock(mutex_);
    later_.emplace(now() + pause, std::move(work));
    came_.notify_one();
}

bool WorkLoop::runNext()
{
    Work work;
    {
        const std::scoped_lock lock(mutex_);
        while (!later_.empty() && later_.begin()->first <= now())
            ready_.push_back(std::move(later_.extract(later_.begin()).mapped()));
        if (ready_.empty())
            return false;
        work = std::move(ready_.front());
        ready_.pop_front();
    }
    // Called without the lock, so that the work can itself post to this loop.
    work();
    return true;
}

void WorkLoop::runReady()
{
    while (runNext()) {
    }
}

void WorkLoop::passTime(std::chrono::nanoseconds time)
{
    runReady();
    const Time end = now() + time;
    while (true) {
        {
            const std::scoped_lock lock(mutex_);
            const Time next = later_.empty() ? end : std::min(later_.begin()->first, end);
            // With work due in 3 ms and a second to pass, the clock jumps 3 ms, that work runs,
            // then the rest is passed. Real time may already be beyond `next`; the zero keeps the
            // clock from going back.
            passed_ += std::max(next - now(), std::chrono::nanoseconds());
            if (next == end)
                break;
        }
        runReady();
    }
    runReady();
}

void WorkLoop::run()
{
    while (true) {
        runReady();
        std::unique_lock lock(mutex_);
        // Taking the flag back lets the loop run again later; a stop that came before `run` still
        // counts.
        if (std::exchange(isStopped_, false))
            return;
        const auto hasWork = [this] { return isStopped_ || !ready_.empty(); };
        // Due times include the time passed artificially, so it is taken off again before waiting
        // on the real clock.
        if (later_.empty())
            came_.wait(lock, hasWork);
        else
            came_.wait_until(lock, later_.begin()->first - passed_, hasWork);
    }
}

void WorkLoop::stop()
{
    const std::scoped_lock lock(mutex_); // also while telling: the loop may be gone right after
    isStopped_ = true;
    came_.notify_one();
}

} // namespace korvo
