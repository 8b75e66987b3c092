/*
 * Stores the end of a chain as text in the store's meta table, a count and a digest in hex, and
 * reads it back strictly. `WitnessChain::end` also compares it with what it saw before.
 */
#include "host/session/ReservationWitness.h"

#include "base/Text.h"
#include "host/store/Meta.h"

#include <charconv>

namespace korvo::host {

std::string ReservationWitness::text() const
{
    return fmt::format("{}:{}", count, hexText(digest));
}

Result<ReservationWitness> ReservationWitness::from(std::string_view text)
{
    ReservationWitness witness;
    const char* const end = text.data() + text.size();
    const auto [colon, failure] = std::from_chars(text.data(), end, witness.count);
    // In "12:" and a digest, parsing stops at the colon with a count of 12. The end is checked
    // before the colon is read, and 0 is refused because counts begin at 1.
    if (failure != std::errc() || witness.count == 0 || colon == end || *colon != ':' ||
        !readHex({colon + 1, end}, witness.digest))
        return Error::CorruptStorage;
    return witness;
}

Result<std::optional<ReservationWitness>> readWitness(Store& store, std::string_view chain)
{
    const auto stored = TRY(readMetaText(store, chain));
    if (!stored)
        return std::optional<ReservationWitness>();
    return std::optional(TRY(ReservationWitness::from(*stored)));
}

Outcome writeWitness(Store& store, std::string_view chain, const ReservationWitness& witness)
{
    return writeMetaText(store, chain, witness.text());
}

Result<std::optional<ReservationWitness>> WitnessChain::end(Store& store)
{
    const auto stored = TRY(readWitness(store, key_));
    // The first read accepts whatever is stored. Later the end must be the one last read or, if
    // set, `next_`.
    const bool asLeft = !hasRead_ || stored == read_ || (next_ && stored == next_);
    if (!asLeft)
        return Error::CorruptStorage;
    hasRead_ = true;
    read_ = stored;
    return stored;
}

} // namespace korvo::host
