#pragma once

#include "host/view/follow/Push.h"

#include <optional>
#include <string>

namespace korvo::host {

// Tells a client in even steps that the host is alive, and how often it will hear so.
class KeepAlive {
public:
    KeepAlive() = default; // none
    KeepAlive(std::int64_t interval, std::int64_t now) : interval_(interval), last_(now) {}

    std::int64_t due() const { return interval_ == 0 ? never : last_ + interval_; }

    // What to send, when it's time.
    std::optional<std::string> sign(std::int64_t now);

private:
    std::int64_t interval_ = 0;
    std::int64_t last_ = 0;
};

} // namespace korvo::host
