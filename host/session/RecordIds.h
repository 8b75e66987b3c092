#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

// What the beginning of a stored id tells.
namespace korvo::host {

// Where a message or a request for one came from.
enum class MessageOrigin : std::uint8_t {
    Person,
    Note,   // the host tells an agent of those that it started
    Agent,  // another agent on this host
    Contact // an agent of somebody else
};
MessageOrigin messageOrigin(std::string_view id);

// How the turn, or the part of an agent in it, ended whose last record has this id.
enum class TurnEnding : std::uint8_t { Final, Failed, Interrupted, ParticipantEnded };
std::optional<TurnEnding> turnEnding(std::string_view id);

} // namespace korvo::host
