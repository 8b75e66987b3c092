#pragma once

#include "client/observe/Loop.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

namespace korvo {

// A loop without a window: for a thread of its own, or for a test, which steps through time as it likes.
class WorkLoop final : public Loop {
public:
    WorkLoop();
    ~WorkLoop() override;

    void post(Work work) override;
    void postAfter(std::chrono::nanoseconds pause, Work work) override;

    void run();  // until `stop`, on the thread that made the loop
    void stop(); // from any thread

    void runReady();                              // all that can run now
    void passTime(std::chrono::nanoseconds time); // as if it had gone by, running what falls due on the way

private:
    using Time = std::chrono::steady_clock::time_point;

    Time now() const { return std::chrono::steady_clock::now() + passed_; }
    bool runNext(); // false when nothing is ready

    std::mutex mutex_;
    std::condition_variable came_;
    std::deque<Work> ready_;
    std::multimap<Time, Work> later_;
    std::chrono::nanoseconds passed_{};
    bool isStopped_ = false;
    Loop* const outer_;
};

} // namespace korvo
