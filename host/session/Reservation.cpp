/*
 * Builds a reservation for one command and links it into a chain kept in the store. Each link
 * hashes its number, the digest before it, the command, its target and the transcript, so changing
 * the order or form of these fields changes every later digest.
 */
#include "host/session/Reservation.h"

#include "base/Hash.h"
#include "database/Store.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestCommand = 64;

} // namespace

Result<Reservation> Reservation::make(ReservationKind kind, std::string_view command, const core::SessionTarget& target,
                                      std::optional<ReservationWitness> expected)
{
    if (command.empty() || command.size() > longestCommand)
        return Error::InputLimit;
    Reservation reservation;
    reservation.kind_ = kind;
    reservation.command_ = command;
    reservation.target_ = target;
    reservation.expected_ = expected;
    TRY(reservation.add(ReservationStatement::CommandReceipt, {std::string(command)}));
    TRY(reservation.add(ReservationStatement::Session, {target.session.text()}));
    return reservation;
}

Outcome Reservation::witness(Store& store)
{
    const auto stored = TRY(readWitness(store, reservationChain));
    // Refuses a second witnessing, a chain whose end has moved since `make`, and a count that
    // would wrap round to 0.
    if (result_ || stored != expected_ || (stored && stored->count == UINT64_MAX))
        return Error::CorruptStorage;

    // The first link has count 1 and takes a default digest for its predecessor's.
    ReservationWitness next{.count = stored ? stored->count + 1 : 1};
    Sha256 hash;
    hash.add("korvo.reservation.transaction.v1");
    addNumber(hash, next.count);
    hash.add(stored.value_or(ReservationWitness()).digest);
    addNumber(hash, static_cast<std::uint64_t>(kind_));
    addSized(hash, asBytes(command_));
    hash.add(target_.host.text());
    hash.add(target_.session.text());
    hash.add(target_.incarnation.text());
    TRY(transcript_.addTo(hash, store));
    next.digest = hash.finish();
    TRY(writeWitness(store, reservationChain, next));
    result_ = next;
    return {};
}

} // namespace korvo::host
