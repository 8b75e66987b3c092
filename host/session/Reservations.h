#pragma once

#include "host/session/Reservation.h"

#include <functional>

namespace korvo::host {

// Begins reservations, and keeps the one whose commit failed until it is known what became of it. Until then nothing
// else is written on this connection and nothing is sent.
//
//     auto reservation = TRY(reservations.begin(ReservationKind::Message, command, target));
//     …
//     TRY(reservations.witness(reservation)); // last before the commit
//     if (const Outcome committed = change.commit(); !committed) {
//         TRY(reservations.hold(std::move(reservation), settle));
//         return committed;
//     }
//     // the bytes may go once that is on disk: see PromptCommit.h
class Reservations {
public:
    // Told whether the commit happened. If so the effect has to follow, otherwise nothing was done and the command
    // waits again. When this fails it is asked again later.
    using Settle = std::function<Outcome(bool committed)>;

    explicit Reservations(Store& store) : store_(store) {}

    // `StorageBusy` while one is kept. `CorruptStorage` when somebody else has changed the chain: then nothing may be
    // written or sent.
    Result<Reservation> begin(ReservationKind kind, std::string_view command, const core::SessionTarget& target);
    Outcome witness(Reservation& reservation);

    // Undoes what is left of the transaction. The reservation is witnessed, and none other is kept.
    Outcome hold(Reservation reservation, Settle settle);
    Outcome hold(const DoubtfulLink& link, Settle settle); // the same for whoever writes a chain of its own
    bool isHolding() const { return held_.has_value(); }

    // The chain of those who store commands in batches.
    WitnessChain& commands() { return commands_; }

    // Finds out and settles, at most once in 250 ms; `monotonicNow` is in nanoseconds. `CorruptStorage` when the chain
    // ends neither with the reservation nor before it: then it is kept for good.
    Outcome recover(std::int64_t monotonicNow);

private:
    struct Held {
        DoubtfulLink link;
        Settle settle;
        std::int64_t retryAt = 0;
    };

    Result<bool> wasCommitted() const;

    Store& store_;
    WitnessChain chain_{reservationChain};
    WitnessChain commands_{commandChain};
    std::optional<Held> held_;
};

} // namespace korvo::host
