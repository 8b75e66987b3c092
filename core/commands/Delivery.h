#pragma once

#include "base/Result.h"

#include <cstdint>

namespace korvo::core {

// How far a command got on its way to a host. It is written down before it is sent, and moved on as its bytes leave and as
// the host's receipt comes. What is settled never changes again, and what can't be known is never sent again by itself.
struct Delivery {
    enum class State : std::uint32_t {
        Draft,      // not yet on its way
        Pending,    // being written
        Dispatched, // all of it arrived
        Failed,     // nothing of it left
        Partial,    // some of it left, not all
        Uncertain   // nobody knows
    };

    State state = State::Draft;
    std::uint64_t written = 0; // bytes
    std::uint64_t total = 0;

    // Each gives the delivery as it stands afterwards, or `InvalidTransition`.
    Result<Delivery> reserved() const;
    Result<Delivery> wrote(std::uint64_t bytes) const;
    Result<Delivery> completed() const;
    Result<Delivery> failed() const;
    Delivery restarted() const; // the program ended, and nobody saw how it went on
    Result<Delivery> confirmed(State told) const;
    Result<Delivery> reconciled(State told, std::uint64_t written) const; // by a host's receipt

    bool isSettled() const { return state == State::Dispatched || state == State::Failed || state == State::Partial; }
    bool isUnderWay() const { return state == State::Pending || state == State::Uncertain; }

    friend bool operator==(const Delivery&, const Delivery&) = default;

private:
    Result<Delivery> as(State next) const { return Delivery{next, written, total}; }
};

} // namespace korvo::core
