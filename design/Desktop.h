#pragma once

#include "client/observe/SocketLoop.h"
#include "design/Surroundings.h"

#include <memory>

namespace korvo {

// Keeps the surroundings as the desktop's settings portal and its power profiles have them. It belongs to the thread that
// made it; it listens on another one's loop, which outlives it.
class Desktop {
public:
    // Waits for the portal's first answer, but no longer than that, so that the first frame already looks right.
    Desktop(Surroundings& surroundings, SocketLoop& listener,
            std::chrono::milliseconds patience = std::chrono::milliseconds(50));
    Desktop(const Desktop&) = delete;
    Desktop& operator=(const Desktop&) = delete;
    ~Desktop();

private:
    struct Home;
    class Listener;

    SocketLoop& loop_;
    const std::shared_ptr<Home> home_;
    std::unique_ptr<Listener> listener_; // belongs to its loop
};

} // namespace korvo
