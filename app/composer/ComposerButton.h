#pragma once

#include "base/RecordNames.h"

#include <string>

namespace korvo {

// What stands between a person and the agent when they write.
struct ComposerState {
    std::string agent;
    bool hasText = false;
    bool isTooLong = false;
    bool isTyping = false;  // an input method holds letters
    bool isLive = false;    // the computer is connected
    bool isWorking = false; // the agent is
    bool hasEnded = false;
    bool isSending = false;
    bool isUnconfirmed = false; // nobody knows whether the last message arrived
};

// The one button of the composer. Its place and its key, Return, are the same for all that it does.
struct ComposerButton {
    enum class Does : std::uint8_t { Send, Queue, Stop };

    Does does{};
    bool isOn = false;
    std::string why; // it is off, or when the message will go

    static ComposerButton of(const ComposerState& state);
    bool operator==(const ComposerButton&) const = default;
};

constexpr auto names(Enumeration<ComposerButton::Does>)
{
    using enum ComposerButton::Does;
    return enumeration<ComposerButton::Does>({{"send", Send}, {"queue", Queue}, {"stop", Stop}});
}

} // namespace korvo
