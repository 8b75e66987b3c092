#pragma once

#include "base/EventLoop.h"

#include <functional>
#include <optional>

namespace korvo::host {

// When the computer must stay awake, and how long it may wait before it sleeps all the same.
class SleepGuard {
public:
    // What it can do about the computer; see Power.
    struct Controls {
        std::function<void(bool on)> hold;
        std::function<void()> allowSleep;
    };

    SleepGuard(EventLoop& loop, Controls controls);

    // Whether any agent has something to do. After the last one the computer stays awake for half an hour, since a person
    // may be about to answer.
    void agentsAreWorking(bool working);

    void sleeping();
    void woken();
    void refused(); // the computer can't be kept awake

private:
    void decide();

    EventLoop& loop_;
    const Controls controls_;
    bool working_ = false;
    std::optional<std::int64_t> idleSince_; // none: no agent has worked yet
    bool sleepPending_ = false;
    EventLoop::Timer settle_;
    EventLoop::Timer again_;
    bool told_ = false; // a refusal is logged once
};

} // namespace korvo::host
