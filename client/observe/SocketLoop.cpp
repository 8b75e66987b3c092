#include "client/observe/SocketLoop.h"

#include "base/Clock.h"

#include <future>
#include <utility>

namespace korvo {

SocketLoop::SocketLoop()
    : events_(EventLoop::open(systemClock()).value()), outer_(std::exchange(current_, this))
{}

SocketLoop::~SocketLoop()
{
    // What they hold goes on this thread too, and may let go of more.
    constexpr int longestChain = 8;
    for (int turn = 0; turn < longestChain; ++turn) {
        endGuests();
        [[maybe_unused]] const Outcome outcome = events_->pass(0);
    }
    endGuests();
    current_ = outer_;
}

void SocketLoop::post(Work work)
{
    events_->post(std::move(work));
}

void SocketLoop::postAfter(std::chrono::nanoseconds pause, Work work)
{
    const std::int64_t time = systemClock().monotonicNanoseconds() + pause.count();
    post([this, time, work = std::move(work)]() mutable { set(time, std::move(work)); });
}

void SocketLoop::set(std::int64_t time, Work work)
{
    const auto place = later_.emplace(later_.end());
    auto kept = std::make_shared<Work>(std::move(work)); // a timer's call must be one that can be copied
    *place = events_->timer([this, place, kept] {
        const auto mine = kept; // the timer takes its call along
        later_.erase(place);
        (*mine)();
    });
    place->at(time);
}

void SocketLoop::run()
{
    [[maybe_unused]] const Outcome outcome = events_->run();
}

void SocketLoop::stop()
{
    events_->post([this] { events_->stop(); });
}

LoopThread::LoopThread()
{
    std::promise<SocketLoop*> made;
    std::future<SocketLoop*> loop = made.get_future();
    thread_ = std::thread([&made] {
        SocketLoop mine;
        made.set_value(&mine);
        mine.run();
    });
    loop_ = loop.get();
}

LoopThread::~LoopThread()
{
    loop_->stop();
    thread_.join();
}

} // namespace korvo
