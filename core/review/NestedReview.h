#pragma once

#include "core/review/Words.h"

namespace korvo::core {

// Lines and commands inside commands go at most this deep.
constexpr unsigned maximumReviewDepth = 4;

// A line whose commands another program runs (`nested`), or a shell.
Finding reviewNestedLine(std::string_view line, const ReviewContext& context, unsigned depth, bool nested);

// The first finding counts. A hook wants to see the commands after it all the same.
class FirstFinding {
public:
    explicit FirstFinding(const ReviewContext& context) : goesOn_(context.hook != nullptr) {}

    // True when the review is over.
    bool add(const Finding& finding)
    {
        if (!first_)
            first_ = finding;
        else if (finding)
            first_->unreadable |= finding->unreadable;
        return first_ && !goesOn_;
    }

    const Finding& get() const { return first_; }

private:
    bool goesOn_;
    Finding first_;
};

} // namespace korvo::core
