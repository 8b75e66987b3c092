/*
 * Lets a commit whose outcome is unknown be judged later by the end of its chain. A reservation
 * starts from the current end and is witnessed last in its transaction; if the commit fails, the
 * link is held and the store is put on hold. Recovery compares the stored end with both ends of
 * that link and passes the answer to the callback.
 */
#include "host/session/Reservations.h"

#include "database/Store.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr std::int64_t retryAfter = 250'000'000;

} // namespace

Result<Reservation> Reservations::begin(ReservationKind kind, std::string_view command,
                                        const core::SessionTarget& target)
{
    if (held_)
        return Error::StorageBusy;
    return Reservation::make(kind, command, target, TRY(chain_.end(store_)));
}

Outcome Reservations::witness(Reservation& reservation)
{
    TRY(reservation.witness(store_));
    chain_.extend(*reservation.result());
    return {};
}

Outcome Reservations::hold(Reservation reservation, Settle settle)
{
    assert(reservation.result());
    return hold({reservationChain, reservation.expected(), *reservation.result()}, std::move(settle));
}

Outcome Reservations::hold(const DoubtfulLink& link, Settle settle)
{
    assert(!held_);
    held_ = Held{link, std::move(settle)};
    // A failed rollback is reported only after the store is on hold, so the link stays kept either
    // way.
    const Outcome undone = store_.rollback();
    store_.hold(true);
    return undone;
}

Result<bool> Reservations::wasCommitted() const
{
    const auto stored = TRY(readWitness(store_, held_->link.chain));
    if (stored == held_->link.after)
        return true;
    if (stored == held_->link.before)
        return false;
    return Error::CorruptStorage;
}

Outcome Reservations::recover(std::int64_t monotonicNow)
{
    if (!held_ || monotonicNow < held_->retryAt)
        return {};
    // Set before anything can fail, so failed tries wait too: after one at 1, the next is from
    // 250,000,001.
    held_->retryAt = monotonicNow + retryAfter;
    TRY(store_.rollback());
    const bool committed = TRY(wasCommitted());
    if (committed)
        TRY(store_.commitBarrier());

    store_.hold(false); // settling writes
    if (const Outcome settled = held_->settle(committed); !settled) {
        store_.hold(true);
        return settled;
    }
    held_.reset();
    return {};
}

} // namespace korvo::host
