#pragma once

#include "client/observe/Loop.h"

#include <string>

namespace korvo {

// A host waits for its owner's word on something that this app asked of it. They read the same phrase there.
class OwnerQuestion {
public:
    OwnerQuestion(Loop& loop, std::string phrase, std::chrono::seconds expiresIn, std::function<void()> withdraw)
        : phrase(std::move(phrase)), expiresIn(expiresIn), loop_(loop), withdraw_(std::move(withdraw))
    {
    }

    const std::string phrase;
    const std::chrono::seconds expiresIn; // from when it was asked

    // The person gives up. From any thread; after the owner's word it does nothing.
    void withdraw()
    {
        loop_.post([withdraw = withdraw_] { withdraw(); });
    }

private:
    Loop& loop_;
    const std::function<void()> withdraw_;
};

} // namespace korvo
