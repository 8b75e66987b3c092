/*
 * Runs callbacks on one thread for ready descriptors, due timers and calls posted from other
 * threads, all through one epoll wait. A watch occupies a slot in `watched_`, and its event
 * carries the slot's place and serial. Set timers stand in `timers_` by time, so the first one
 * limits the wait. `post` fills a list under a mutex and wakes the loop through an eventfd. Each
 * pass calls watches first, then posted calls, then timers, and callbacks may end or set handles
 * while it runs.
 */
#include "base/EventLoop.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cerrno>
#include <limits>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <utility>

namespace korvo {
namespace {

constexpr std::uint64_t wakeKey = std::numeric_limits<std::uint64_t>::max();
// The highest number, so that an unset time or an endless wait loses every `std::min` against a
// real one.
constexpr std::int64_t notSet = std::numeric_limits<std::int64_t>::max();

std::uint32_t askedEvents(Readiness wanted)
{
    std::uint32_t events = 0;
    // The end of the other's output is for readers only: it stays, and would wake a writer who waits for room at once.
    if (has(wanted, Readiness::readable))
        events |= EPOLLIN | EPOLLRDHUP;
    if (has(wanted, Readiness::writable))
        events |= EPOLLOUT;
    if (has(wanted, Readiness::edges))
        events |= EPOLLET;
    // Without anything wanted a closed connection would be told again in every pass.
    if (!has(wanted, Readiness::readable | Readiness::writable))
        events = EPOLLONESHOT;
    return events;
}

Readiness toldReadiness(std::uint32_t events)
{
    auto ready = Readiness::none;
    if (events & (EPOLLIN | EPOLLRDHUP))
        ready = ready | Readiness::readable;
    if (events & EPOLLOUT)
        ready = ready | Readiness::writable;
    if (events & (EPOLLHUP | EPOLLERR))
        ready = ready | Readiness::closed;
    return ready;
}

// Place 3 with serial 2 gives 0x2'0000'0003. `callWatch` takes the place from the lower half and
// the serial from the upper.
std::uint64_t watchKey(std::uint32_t place, std::uint32_t serial)
{
    return std::uint64_t{serial} << 32 | place;
}

} // namespace

// Lives on the heap at a fixed address, because `timers_` points to it while the `Timer` that owns
// it may be moved.
struct EventLoop::Waiting {
    EventLoop& loop;
    std::function<void()> call;
    std::int64_t time = notSet;

    void set(std::int64_t to)
    {
        // Must leave the set before `time` changes: the set is ordered by it and wouldn't find the
        // entry again.
        if (time != notSet)
            loop.timers_.erase(this);
        time = to;
        if (time != notSet)
            loop.timers_.insert(this);
    }
};

// The address breaks ties, or the set would drop the second of two timers with the same time.
bool EventLoop::Earlier::operator()(const Waiting* one, const Waiting* other) const
{
    return std::pair(one->time, one) < std::pair(other->time, other);
}

Result<std::unique_ptr<EventLoop>> EventLoop::open(Clock& clock)
{
    std::unique_ptr<EventLoop> loop(new EventLoop(clock));
    loop->epoll_ = FileDescriptor(::epoll_create1(EPOLL_CLOEXEC));
    loop->wake_ = FileDescriptor(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    epoll_event event{.events = EPOLLIN, .data = {.u64 = wakeKey}};
    if (!loop->epoll_ || !loop->wake_ || ::epoll_ctl(loop->epoll_.get(), EPOLL_CTL_ADD, loop->wake_.get(), &event) != 0)
        return Error::PollFailed;
    loop->now_ = clock.monotonicNanoseconds();
    return loop;
}

EventLoop::~EventLoop()
{
    // Repeated, because destroying a call may post another.
    while (!std::exchange(posted_, {}).empty()) { // what came too late, with the handles that it holds
    }
    assert(timers_.empty() && free_.size() == watched_.size() && "a handle outlives its loop");
}

Result<EventLoop::Watch> EventLoop::watch(int descriptor, Readiness wanted, std::function<void(Readiness)> call)
{
    // The slot stays in `free_` until epoll has accepted the descriptor, so a failure leaves
    // nothing to undo. Slots are allocated one by one, so that a callback that adds watches
    // doesn't move the slot being called.
    if (free_.empty()) {
        free_.push_back(static_cast<std::uint32_t>(watched_.size()));
        watched_.push_back(std::make_unique<Watched>());
    }
    const std::uint32_t place = free_.back();
    Watched& watched = *watched_[place];
    epoll_event event{.events = askedEvents(wanted), .data = {.u64 = watchKey(place, watched.serial)}};
    if (::epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, descriptor, &event) != 0)
        return Error::PollFailed;

    free_.pop_back();
    watched.descriptor = descriptor;
    watched.call = std::move(call);
    Watch watch;
    watch.loop_ = this;
    watch.place_ = place;
    watch.wanted_ = wanted;
    return watch;
}

EventLoop::Timer EventLoop::timer(std::function<void()> call)
{
    Timer timer;
    timer.waiting_ = std::make_unique<Waiting>(*this, std::move(call));
    return timer;
}

void EventLoop::post(std::move_only_function<void()> call)
{
    {
        const std::scoped_lock lock(postedMutex_);
        posted_.push_back(std::move(call));
    }
    const std::uint64_t one = 1;
    // It fails only when the counter is full, and then the loop wakes all the same.
    [[maybe_unused]] const auto written = ::write(wake_.get(), &one, sizeof one);
}

Outcome EventLoop::run()
{
    // A `stop` from before `run` is forgotten; one from a callback lets the present pass finish.
    stopping_ = false;
    while (!stopping_)
        TRY(pass(notSet));
    return {};
}

Outcome EventLoop::pass(std::int64_t longestWait)
{
    std::array<epoll_event, 256> events;
    const int count = ::epoll_wait(epoll_.get(), events.data(), events.size(), waitMilliseconds(longestWait));
    // A signal that interrupts the wait leaves `count` at -1: no event is handled, but due timers
    // are.
    if (count < 0 && errno != EINTR)
        return Error::PollFailed;

    ++passes_;
    now_ = clock_.monotonicNanoseconds();
    bool woken = false;
    for (int index = 0; index < count; ++index) {
        const auto& event = events[static_cast<std::size_t>(index)];
        if (event.data.u64 == wakeKey)
            woken = true;
        else
            callWatch(event.data.u64, event.events);
    }
    if (woken)
        callPosted();
    callTimers();
    return {};
}

int EventLoop::waitMilliseconds(std::int64_t longestWait) const
{
    // Asks the clock again instead of using `now_`, since the last pass's calls took time. An
    // overdue timer gives 0, not a negative wait.
    std::int64_t wait = longestWait;
    if (!timers_.empty())
        wait = std::min(wait, std::max<std::int64_t>(0, (*timers_.begin())->time - clock_.monotonicNanoseconds()));
    if (wait == notSet)
        return -1;
    // Rounded up: waking too early would only mean to wait again.
    const std::int64_t rounded = wait / 1'000'000 + (wait % 1'000'000 != 0);
    // A wait too long for an `int` is cut to about 24 days; the pass then ends early and `run`
    // waits again.
    return static_cast<int>(std::min<std::int64_t>(rounded, std::numeric_limits<int>::max()));
}

void EventLoop::callWatch(std::uint64_t key, std::uint32_t events)
{
    Watched& watched = *watched_[static_cast<std::uint32_t>(key)];
    if (watched.serial != key >> 32)
        return; // ended earlier in this pass
    // The call may end its own watch, and must not destroy itself by that.
    auto call = std::move(watched.call);
    call(toldReadiness(events));
    // Put back only if the watch still stands. If the call ended it, the slot may already belong
    // to a new watch, whose callback must stay.
    if (watched.serial == key >> 32)
        watched.call = std::move(call);
}

void EventLoop::callTimers()
{
    // What these calls set anew for now comes in the next pass, so that no timer can keep the loop from the rest.
    const auto isDue = [this](const Waiting* waiting) { return waiting->time <= now_; };
    // Counted beforehand, so a timer that sets itself with `soon` can't prolong the loop. The
    // conditions below stop it sooner when a call cancels or postpones others.
    auto due = std::distance(timers_.begin(), std::ranges::find_if_not(timers_, isDue));
    for (; due > 0 && !timers_.empty() && isDue(*timers_.begin()); --due) {
        Waiting& waiting = **timers_.begin();
        waiting.set(notSet);
        const auto call = waiting.call; // it may destroy its own timer
        call();
    }
}

void EventLoop::callPosted()
{
    std::uint64_t count = 0;
    // Reading resets the counter, and must come before the swap. A post in between then leaves a
    // spare wake; the other way round its wake would be lost and its call left lying.
    [[maybe_unused]] const auto taken = ::read(wake_.get(), &count, sizeof count);
    std::vector<std::move_only_function<void()>> posted;
    {
        const std::scoped_lock lock(postedMutex_);
        posted.swap(posted_);
    }
    // Called without the lock, so that they may post; what they post waits for the next pass.
    for (auto& call : posted)
        call();
}

EventLoop::Watch& EventLoop::Watch::operator=(Watch&& other) noexcept
{
    if (this != &other) {
        end();
        loop_ = std::exchange(other.loop_, nullptr);
        place_ = other.place_;
        wanted_ = other.wanted_;
    }
    return *this;
}

void EventLoop::Watch::want(Readiness wanted)
{
    if (!loop_ || wanted == wanted_)
        return;
    wanted_ = wanted;
    const Watched& watched = *loop_->watched_[place_];
    // Changing the entry also arms it again after a one-time event has switched it off.
    epoll_event event{.events = askedEvents(wanted), .data = {.u64 = watchKey(place_, watched.serial)}};
    ::epoll_ctl(loop_->epoll_.get(), EPOLL_CTL_MOD, watched.descriptor, &event);
}

void EventLoop::Watch::end()
{
    if (!loop_)
        return;
    Watched& watched = *loop_->watched_[place_];
    ::epoll_ctl(loop_->epoll_.get(), EPOLL_CTL_DEL, watched.descriptor, nullptr);
    // Makes events of this watch that the pass has already fetched stale, even if the slot is used
    // again at once.
    ++watched.serial;
    watched.descriptor = -1;
    watched.call = nullptr;
    loop_->free_.push_back(place_);
    loop_ = nullptr;
}

EventLoop::Timer::Timer() = default;
EventLoop::Timer::Timer(Timer&& other) noexcept = default;

EventLoop::Timer& EventLoop::Timer::operator=(Timer&& other) noexcept
{
    if (this != &other) {
        // The set must let go of the old entry before the assignment destroys it.
        cancel();
        waiting_ = std::move(other.waiting_);
    }
    return *this;
}

EventLoop::Timer::~Timer()
{
    cancel();
}

// Needs a timer that came from `EventLoop::timer`: one made by default or moved from has no
// `waiting_`. `cancel` and `isSet` accept those.
void EventLoop::Timer::at(std::int64_t monotonicNanoseconds)
{
    waiting_->set(monotonicNanoseconds);
}

void EventLoop::Timer::soon()
{
    // Never moves a timer back: with `now_` at 250, one set for 100 stays there, and an unset one
    // gets 250.
    waiting_->set(std::min(waiting_->time, waiting_->loop.now_));
}

void EventLoop::Timer::cancel()
{
    if (waiting_)
        waiting_->set(notSet);
}

bool EventLoop::Timer::isSet() const
{
    return waiting_ && waiting_->time != notSet;
}

} // namespace korvo
