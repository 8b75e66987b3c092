#pragma once

#include "core/SessionTarget.h"
#include "host/session/Reservation.h"

#include <functional>

namespace korvo::host {

class Reservations;

// Input for an agent that is about to begin a turn.
struct Prompt {
    std::string command; // 1 to 64 bytes
    std::string line;    // as the agent takes it, at most 65,536 bytes
    ReservationKind kind = ReservationKind::Message;

    // What else is written in the same transaction: the command, the agent's new state, the task that is being sent.
    std::function<Outcome(Store&)> record;

    // Takes the bytes for whoever writes them to the agent and settles the command by what became of them. Called once
    // at most, and only when all that was written is certain to last.
    std::function<void(std::string line)> send;
};

// The one way by which a prompt leaves. When the commit fails, the agent gets it later or not at all, whichever the
// store turns out to say; until that is known `reservations` begins nothing else.
Outcome commitPrompt(Store& store, Reservations& reservations, const core::SessionTarget& target, Prompt prompt);

} // namespace korvo::host
