#pragma once

#include "base/Bytes.h"

#include <array>
#include <optional>
#include <string>

namespace korvo::host {

class Store;

// The end of the chain that all reservations form, in the order in which they were committed: how many there are, and a
// digest over the last one and the end before it. What was committed can so be told later, and a store that was changed
// behind the host's back is noticed.
struct ReservationWitness {
    std::uint64_t count = 0; // at least 1 in the store
    std::array<Byte, 32> digest{};

    std::string text() const; // "12:" and 64 hexadecimal digits
    static Result<ReservationWitness> from(std::string_view text); // `CorruptStorage`

    friend bool operator==(const ReservationWitness&, const ReservationWitness&) = default;
};

// None before the first reservation.
Result<std::optional<ReservationWitness>> readReservationWitness(Store& store);
Outcome writeReservationWitness(Store& store, const ReservationWitness& witness);

} // namespace korvo::host
