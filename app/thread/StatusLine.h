#pragma once

#include "client/conversation/ConversationItem.h"

#include <string>
#include <string_view>

namespace korvo {

// What a conversation says of the agent itself: it failed, it was stopped, its provider turns it away, it wants to be heard.
struct StatusLine {
    std::string text;
    std::string_view icon;
    bool needsPerson = false; // the work has stopped, and nobody else gets it going

    bool operator==(const StatusLine&) const = default;
};

StatusLine statusOf(const ConversationItem& item);

} // namespace korvo
