#pragma once

#include "base/Clock.h"
#include "base/FileDescriptor.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

namespace korvo {

// One thread's loop: the host has one, so has the app's client. It waits for descriptors and for points in time, and calls whoever asked for them:
//
//     Watch watch_ = loop.watch(socket, Readiness::readable, [this](Readiness ready) { step(ready); });
//     Timer deadline_ = loop.timer([this] { giveUp(); });
//     deadline_.at(loop.now() + seconds(5));
//
// Nothing that it calls may block. A pass costs what is ready in it, however much else is being waited for. Everything
// runs on the thread that runs the loop; from others only `post` may be called. Handles must not outlive the loop.
class EventLoop {
public:
    enum class Readiness : std::uint8_t {
        none = 0,
        readable = 1,
        writable = 2,
        closed = 4, // the other end is gone or the descriptor has failed; told without being asked for
        edges = 8,  // asked for: tell only of what is new, for input that stays where it is until it's dealt with
    };

    class Watch;
    class Timer;

    static Result<std::unique_ptr<EventLoop>> open(Clock& clock); // `PollFailed`
    ~EventLoop();
    EventLoop(const EventLoop&) = delete;
    EventLoop& operator=(const EventLoop&) = delete;

    // The descriptor stays its owner's, who ends the watch before closing it. A file that is always ready, such as one on
    // disk, can't be watched: `PollFailed`.
    Result<Watch> watch(int descriptor, Readiness wanted, std::function<void(Readiness)> call);

    // Not set yet.
    Timer timer(std::function<void()> call);

    // From any thread: runs `call` on the loop's own, soon and in order.
    void post(std::move_only_function<void()> call);

    // Monotonic nanoseconds at which the present pass began to call.
    std::int64_t now() const { return now_; }

    std::uint64_t passes() const { return passes_; } // so far

    // Until `stop`, which the loop's own thread may call at any time.
    Outcome run(); // `PollFailed`
    void stop() { stopping_ = true; }

    // One wait and the calls that follow from it. It waits at most so many nanoseconds.
    Outcome pass(std::int64_t longestWait);

private:
    struct Watched {
        int descriptor = -1;
        std::uint32_t serial = 0; // tells a slot's present watch from the last one, whose event may still be under way
        std::function<void(Readiness)> call;
    };
    struct Waiting; // what a timer waits for

    struct Earlier {
        bool operator()(const Waiting* one, const Waiting* other) const;
    };

    explicit EventLoop(Clock& clock) : clock_(clock) {}
    int waitMilliseconds(std::int64_t longestWait) const;
    void callWatch(std::uint64_t key, std::uint32_t events);
    void callTimers();
    void callPosted();

    Clock& clock_;
    FileDescriptor epoll_;
    FileDescriptor wake_;
    std::vector<std::unique_ptr<Watched>> watched_;
    std::vector<std::uint32_t> free_; // places in `watched_`
    std::set<Waiting*, Earlier> timers_;
    std::int64_t now_ = 0;
    std::uint64_t passes_ = 0;
    bool stopping_ = false;

    std::mutex postedMutex_;
    std::vector<std::move_only_function<void()>> posted_;
};

using Readiness = EventLoop::Readiness;

constexpr Readiness operator|(Readiness one, Readiness other)
{
    return static_cast<Readiness>(static_cast<unsigned>(one) | static_cast<unsigned>(other));
}
constexpr bool has(Readiness all, Readiness one)
{
    return (static_cast<unsigned>(all) & static_cast<unsigned>(one)) != 0;
}

// Ends with its destructor, also in the midst of its own call.
class [[nodiscard]] EventLoop::Watch {
public:
    Watch() = default;
    Watch(Watch&& other) noexcept { *this = std::move(other); }
    Watch& operator=(Watch&& other) noexcept;
    ~Watch() { end(); }

    // Cheap when nothing changes.
    void want(Readiness wanted);
    void end();

private:
    friend class EventLoop;

    EventLoop* loop_ = nullptr;
    std::uint32_t place_ = 0;
    Readiness wanted_ = Readiness::none;
};

// Calls once for each time it is set. Setting it again moves it.
class [[nodiscard]] EventLoop::Timer {
public:
    Timer();
    Timer(Timer&& other) noexcept;
    Timer& operator=(Timer&& other) noexcept;
    ~Timer();

    void at(std::int64_t monotonicNanoseconds);
    void soon(); // in the next pass, after what is ready there
    void cancel();
    bool isSet() const;

private:
    friend class EventLoop;

    std::unique_ptr<Waiting> waiting_;
};

constexpr std::int64_t milliseconds(std::int64_t count) { return count * 1'000'000; }
constexpr std::int64_t seconds(std::int64_t count) { return count * 1'000'000'000; }

} // namespace korvo
