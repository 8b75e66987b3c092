#pragma once

#include "base/EventLoop.h"
#include "client/observe/Loop.h"

#include <list>
#include <thread>

namespace korvo {

// A loop that also waits for sockets, for the threads that speak with the world: `loop.events().watch(socket, …)`.
class SocketLoop final : public Loop {
public:
    SocketLoop(); // on the thread that will run it
    ~SocketLoop() override;

    EventLoop& events() { return *events_; }

    void post(Work work) override;
    void postAfter(std::chrono::nanoseconds pause, Work work) override;

    void run();  // until `stop`
    void stop(); // from any thread

private:
    void set(std::int64_t time, Work work);

    const std::unique_ptr<EventLoop> events_;
    std::list<EventLoop::Timer> later_;
    Loop* const outer_;
};

// A thread with such a loop, which ends with its owner.
class LoopThread {
public:
    LoopThread();
    ~LoopThread();
    LoopThread(const LoopThread&) = delete;
    LoopThread& operator=(const LoopThread&) = delete;

    operator SocketLoop&() { return *loop_; }
    SocketLoop* operator->() { return loop_; }

private:
    SocketLoop* loop_ = nullptr;
    std::thread thread_;
};

} // namespace korvo
