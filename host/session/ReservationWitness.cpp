#include "host/session/ReservationWitness.h"

#include "base/Text.h"
#include "host/store/Meta.h"

#include <charconv>

namespace korvo::host {
namespace {

constexpr std::string_view witnessKey = "reservation-witness/v1";

} // namespace

std::string ReservationWitness::text() const
{
    return fmt::format("{}:{}", count, hexText(digest));
}

Result<ReservationWitness> ReservationWitness::from(std::string_view text)
{
    ReservationWitness witness;
    const char* const end = text.data() + text.size();
    const auto [colon, failure] = std::from_chars(text.data(), end, witness.count);
    if (failure != std::errc() || witness.count == 0 || colon == end || *colon != ':' ||
        !readHex({colon + 1, end}, witness.digest))
        return Error::CorruptStorage;
    return witness;
}

Result<std::optional<ReservationWitness>> readReservationWitness(Store& store)
{
    const auto stored = TRY(readMetaText(store, witnessKey));
    if (!stored)
        return std::optional<ReservationWitness>();
    return std::optional(TRY(ReservationWitness::from(*stored)));
}

Outcome writeReservationWitness(Store& store, const ReservationWitness& witness)
{
    return writeMetaText(store, witnessKey, witness.text());
}

} // namespace korvo::host
