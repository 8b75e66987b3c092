/*
 * Moves a delivery from state to state without changing the object: a step checks whether it is
 * allowed and returns a new value. The usual path is `reserved`, then `wrote` until the total is
 * reached; a restart or a host's receipt covers the rest. The steps keep `written` at or below
 * `total`, which the subtraction in `wrote` relies on.
 */
#include "core/commands/Delivery.h"

namespace korvo::core {
namespace {

using State = Delivery::State;

bool fits(State state, std::uint64_t written, std::uint64_t total)
{
    switch (state) {
    case State::Draft: return false;
    case State::Dispatched: return written == total;
    case State::Failed: return written == 0;
    case State::Partial: return written > 0 && written < total;
    case State::Pending:
    case State::Uncertain: return true;
    }
    return false;
}

// `wrote` goes on from `Pending` only, so a host's "pending" becomes `Uncertain` and no more bytes
// can be added.
State known(State told)
{
    return told == State::Pending ? State::Uncertain : told;
}

} // namespace

Result<Delivery> Delivery::reserved() const
{
    return state == State::Draft ? as(State::Pending) : Error::InvalidTransition;
}

Result<Delivery> Delivery::wrote(std::uint64_t bytes) const
{
    // Comparing with what is left can't overflow, as adding first could. With 4 of 10 written, 7
    // is refused because 6 are left.
    if (state != State::Pending || bytes > total - written)
        return Error::InvalidTransition;
    const std::uint64_t sum = written + bytes;
    return Delivery{sum == total ? State::Dispatched : State::Pending, sum, total};
}

Result<Delivery> Delivery::completed() const
{
    // After `reserved` this serves the command of 0 bytes, since `wrote` settles the others with
    // their last byte.
    return state == State::Pending && written == total ? as(State::Dispatched) : Error::InvalidTransition;
}

Result<Delivery> Delivery::failed() const
{
    if (state != State::Pending)
        return Error::InvalidTransition;
    return as(written > 0 ? State::Partial : State::Failed);
}

Delivery Delivery::restarted() const
{
    return {state == State::Pending ? State::Uncertain : state, written, total};
}

Result<Delivery> Delivery::confirmed(State told) const
{
    return isUnderWay() && told != State::Draft ? as(known(told)) : Error::InvalidTransition;
}

Result<Delivery> Delivery::reconciled(State told, std::uint64_t count) const
{
    // A receipt can't take bytes back: with 5 written, a count of 0 is refused although it would
    // fit `Failed`.
    if (count < written || count > total || !fits(told, count, total) || state == State::Draft)
        return Error::InvalidTransition;
    if (isUnderWay())
        return Delivery{known(told), count, total};
    // A settled delivery accepts just the repetition of what it already says.
    return told == state && count == written ? Result<Delivery>(*this) : Error::InvalidTransition;
}

} // namespace korvo::core
