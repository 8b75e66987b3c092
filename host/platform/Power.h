#pragma once

#include "base/EventLoop.h"

#include <functional>
#include <memory>

// Keeps the computer awake while agents work, and lets the host settle before it goes to sleep all the same. Both are
// locks of the system's login service. All of this happens in the loop and waits for nobody.
namespace korvo::host {

class Power {
public:
    // None may destroy the object that calls it.
    struct Events {
        std::function<void()> sleeping; // the computer waits for `allowSleep`, though only for some seconds
        std::function<void()> woken;
        std::function<void()> refused;  // it can't be kept awake; try `hold` again later, but not in every pass
    };

    // `PollFailed` when there is no system bus: then nothing tells of sleep, and nothing can prevent it.
    static Result<std::unique_ptr<Power>> open(EventLoop& loop, Events events);
    ~Power(); // also allows a sleep that waits, and lets the computer idle
    Power(const Power&) = delete;
    Power& operator=(const Power&) = delete;

    // Whether the computer must not fall asleep for want of a person. Cheap when nothing changes.
    void hold(bool on);
    bool isHeld() const;

    void allowSleep();

private:
    struct Service;
    explicit Power(std::unique_ptr<Service> service);

    std::unique_ptr<Service> service_;
};

} // namespace korvo::host
