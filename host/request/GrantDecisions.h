#pragma once

#include "base/Result.h"

#include <string_view>

namespace korvo {
class Store;
}

namespace korvo::host {

// A verdict on what one agent asked of another, as its owner can read it later.
struct GrantDecision {
    std::string_view session; // whose grants were asked
    std::string_view request; // the command or request that it was about
    std::string_view grant;
    std::string_view rule;
    std::string_view outcome; // "held", "approved", "refused" or "delivered"
};

// Adds it unless the latest decision on the same request says the same.
Outcome addGrantDecision(Store& store, const GrantDecision& decision);

} // namespace korvo::host
