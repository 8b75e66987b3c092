#pragma once

#include <cstdint>
#include <limits>
#include <optional>

namespace korvo::host {

// What a client sees of a terminal at first glance.
struct TerminalOutline {
    std::uint16_t columns = 0;
    std::uint16_t rows = 0;
    std::uint16_t cursorColumn = 0;
    std::uint16_t cursorRow = 0;

    friend bool operator==(const TerminalOutline&, const TerminalOutline&) = default;
};

// Decides when a client that watches a terminal gets its next frame. One that has come to rest, or whose outline is
// another one, is shown without delay; while it goes on changing, frames follow in even steps. Times are monotonic
// nanoseconds.
class FramePace {
public:
    struct Conditions {
        bool isSlowClient = false;
        bool answersKeystrokes = false; // the person types, and waits for each letter
    };
    static constexpr std::int64_t never = std::numeric_limits<std::int64_t>::max();

    void changed(std::int64_t now);

    // When to build a frame; one that is past means now. Never while there's nothing new, or the last one is under way.
    std::int64_t due(const TerminalOutline& outline, Conditions conditions) const;

    void sent(const TerminalOutline& outline, std::int64_t now);
    void arrived() { isUnderWay_ = false; }

private:
    struct Frame {
        TerminalOutline outline;
        std::int64_t time;
    };

    std::optional<Frame> last_;
    std::int64_t changed_ = 0;
    bool isDirty_ = true; // nothing has been shown yet
    bool isUnderWay_ = false;
};

} // namespace korvo::host
