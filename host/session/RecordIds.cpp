/*
 * Tells from the beginning of a stored id where a message came from or how a turn ended. Both
 * questions go through `meaningOf`, which takes the first prefix in its table that fits.
 */
#include "host/session/RecordIds.h"

#include <array>
#include <utility>

namespace korvo::host {
namespace {

template <class Meaning>
using Prefix = std::pair<std::string_view, Meaning>;

// The longer one first, where one begins with another.
constexpr std::array<Prefix<MessageOrigin>, 3> origins = {{
    {"a2a-in-c-", MessageOrigin::Contact},
    {"a2a-in-", MessageOrigin::Agent},
    {"note-", MessageOrigin::Note},
}};

constexpr std::array<Prefix<TurnEnding>, 4> endings = {{
    {"turn-final-", TurnEnding::Final},
    {"turn-failed-", TurnEnding::Failed},
    {"turn-interrupted-", TurnEnding::Interrupted},
    {"participant-ended-", TurnEnding::ParticipantEnded},
}};

template <class Prefixes>
auto meaningOf(std::string_view id, const Prefixes& prefixes) -> std::optional<decltype(prefixes[0].second)>
{
    // "a2a-in-c-7" fits two prefixes, and the order of the table makes it a contact's.
    for (const auto& [prefix, meaning] : prefixes)
        if (id.starts_with(prefix))
            return meaning;
    return std::nullopt;
}

} // namespace

MessageOrigin messageOrigin(std::string_view id)
{
    // An id without a known prefix is a person's, so a new prefix missing from the table would
    // pass for one.
    return meaningOf(id, origins).value_or(MessageOrigin::Person);
}

std::optional<TurnEnding> turnEnding(std::string_view id)
{
    return meaningOf(id, endings);
}

} // namespace korvo::host
