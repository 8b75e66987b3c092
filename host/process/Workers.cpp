/*
 * Runs jobs on one thread per lane and brings their results back to the event loop's thread.
 * `submitJob` counts a job and queues it, `work` runs it and posts its result, and `handOn` offers
 * that to the receiver, keeping it for another try if it is refused. The mutex guards the queues,
 * the count and the stop flag, while refused results and their timer belong to the loop's thread.
 * The pool must therefore also be destroyed on that thread.
 */
#include "host/process/Workers.h"

#include "base/EventLoop.h"
#include "host/platform/QuietThread.h"

#include <array>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace korvo::host {
namespace {

constexpr std::size_t laneCount = static_cast<std::size_t>(WorkerLane::count);

// Goes by the order of the enumerators, so moving a lane in `WorkerLane` changes whether its queue
// is finished at the end.
bool finishesItsQueue(std::size_t lane)
{
    return lane <= static_cast<std::size_t>(WorkerLane::Projects);
}

} // namespace

// Outlives the pool while a result is still on its way to the loop.
struct Workers::Shared {
    explicit Shared(EventLoop& events) : loop(events), again(events.timer([this] { handOnAgain(); })) {}

    EventLoop& loop;
    std::mutex mutex;
    std::condition_variable changed;
    std::array<std::deque<Job>, laneCount> lanes;
    std::size_t outstanding = 0;
    bool stopping = false;
    std::array<std::thread, laneCount> threads;

    // Only the loop's thread touches these.
    struct Refused {
        std::shared_ptr<Finish> finish;
        std::int64_t until;
    };
    std::deque<Refused> refused; // the first is due first
    EventLoop::Timer again;

    // Nothing when the lane is closed.
    std::optional<Job> next(std::size_t lane)
    {
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return stopping || !lanes[lane].empty(); });
        // Once stopping, a lane that finishes its queue still gets its jobs one by one until it is
        // empty. The others end at once, with jobs left in the queue.
        if (lanes[lane].empty() || (stopping && !finishesItsQueue(lane)))
            return std::nullopt;
        Job job = std::move(lanes[lane].front());
        lanes[lane].pop_front();
        return job;
    }

    // While it is being taken, a result has given up its place, which the work that follows from it may need.
    void handOn(std::shared_ptr<Finish> finish)
    {
        {
            const std::lock_guard lock(mutex);
            --outstanding;
            if (stopping)
                return;
        }
        // Called without the lock, since the receiver may submit more work and `submitJob` takes
        // the same mutex.
        if ((*finish)() == Taken::yes)
            return;
        // Each result waits equally long, so adding at the end keeps the queue sorted by due time.
        refused.push_back({std::move(finish), loop.now() + pause});
        if (!again.isSet())
            again.at(refused.front().until);
        const std::lock_guard lock(mutex);
        // This doesn't look at the limit: with 64 jobs, the receiver can submit one in the freed
        // place and still refuse, which makes 65. `submitJob` compares with `>=`, so it refuses
        // new work then too.
        ++outstanding;
    }

    void handOnAgain()
    {
        // A result refused again goes to the back with a later due time, so the loop doesn't keep
        // offering it.
        while (!refused.empty() && refused.front().until <= loop.now()) {
            auto finish = std::move(refused.front().finish);
            refused.pop_front();
            handOn(std::move(finish));
        }
        if (!refused.empty())
            again.at(refused.front().until);
    }

    static void work(const std::shared_ptr<Shared>& shared, std::size_t lane)
    {
        while (auto job = shared->next(lane)) {
            // A `Finish` can only be moved. Behind a shared pointer it can be captured by a
            // copyable function and kept for further tries.
            auto finish = std::make_shared<Finish>((*job)());
            shared->loop.post([shared, finish = std::move(finish)] { shared->handOn(finish); });
        }
    }
};

Workers::Workers(EventLoop& loop) : shared_(std::make_shared<Shared>(loop))
{
    for (std::size_t lane = 0; lane < laneCount; ++lane)
        shared_->threads[lane] = startQuietThread([shared = shared_, lane] { Shared::work(shared, lane); });
}

Workers::~Workers()
{
    {
        // The flag is set under the lock so that no thread can miss it between checking its
        // condition and going to sleep.
        const std::lock_guard lock(shared_->mutex);
        shared_->stopping = true;
    }
    shared_->changed.notify_all();
    // The lock must be free by now, as the threads need it to see the flag and empty their queues.
    // Results they still post find `stopping` set and are dropped in `handOn`.
    for (std::thread& thread : shared_->threads)
        thread.join();
    shared_->refused.clear();
    shared_->again = {}; // the rest of what is shared may outlive the loop
}

Outcome Workers::submitJob(WorkerLane lane, WorkerTurn turn, Job job)
{
    {
        const std::lock_guard lock(shared_->mutex);
        if (shared_->outstanding >= mostJobs)
            return Error::AssetBusy;
        ++shared_->outstanding;
        auto& waiting = shared_->lanes[static_cast<std::size_t>(lane)];
        // Of two jobs submitted with `next`, the later one runs first.
        waiting.insert(turn == WorkerTurn::next ? waiting.begin() : waiting.end(), std::move(job));
    }
    // All lanes wait on one condition variable, so waking a single thread could wake one of
    // another lane and leave this job lying.
    shared_->changed.notify_all();
    return {};
}

} // namespace korvo::host
