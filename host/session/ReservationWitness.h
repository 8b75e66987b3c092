#pragma once

#include "base/Bytes.h"
#include "base/Result.h"

#include <array>
#include <optional>
#include <string>

namespace korvo {
class Store;
}

namespace korvo::host {

// The end of a chain that commands with an effect outside the store form, in the order in which they were committed: how
// many links there are, and a digest over the last one and the end before it. What was committed can so be told later,
// and a store that was changed behind the host's back is noticed.
struct ReservationWitness {
    std::uint64_t count = 0; // at least 1 in the store
    std::array<Byte, 32> digest{};

    std::string text() const; // "12:" and 64 hexadecimal digits
    static Result<ReservationWitness> from(std::string_view text); // `CorruptStorage`

    friend bool operator==(const ReservationWitness&, const ReservationWitness&) = default;
};

// The chains, by their keys in `meta`.
inline constexpr std::string_view reservationChain = "reservation-witness/v1"; // one command a link
inline constexpr std::string_view commandChain = "command-phase-witness/v1";   // a batch of up to four

// None before the first link.
Result<std::optional<ReservationWitness>> readWitness(Store& store, std::string_view chain);
Outcome writeWitness(Store& store, std::string_view chain, const ReservationWitness& witness);

// Notices when somebody else has changed a chain since this host last looked.
class WitnessChain {
public:
    explicit WitnessChain(std::string_view key) : key_(key) {}

    // `CorruptStorage` when it isn't what this host has left: then nothing may be written or sent.
    Result<std::optional<ReservationWitness>> end(Store& store);

    // The end becomes this one if the open transaction is committed.
    void extend(const ReservationWitness& next) { next_ = next; }

private:
    std::string_view key_;
    bool hasRead_ = false;
    std::optional<ReservationWitness> read_;
    std::optional<ReservationWitness> next_;
};

// A link that was written in a transaction of which nobody knows yet whether it was committed.
struct DoubtfulLink {
    std::string_view chain;
    std::optional<ReservationWitness> before; // the chain's end if it wasn't
    ReservationWitness after;                 // and if it was
};

} // namespace korvo::host
