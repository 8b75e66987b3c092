#pragma once

#include "core/SessionTarget.h"
#include "database/Durability.h"
#include "host/session/Reservation.h"

#include <functional>

namespace korvo::host {

class Reservations;

// Input for an agent, with the command that it belongs to.
struct Prompt {
    std::string command; // 1 to 64 bytes
    std::string line;    // as the agent takes it, at most 65,536 bytes
    ReservationKind kind = ReservationKind::Message;

    // What else is written in the same transaction: the command, the agent's new state, the task that is being sent.
    // The reservation can be made to vouch for more of it.
    std::function<Outcome(Store&, Reservation&)> record;

    // Takes the bytes for whoever writes them to the agent and settles the command by what became of them. None may
    // leave before the generation `after` is on disk.
    std::function<void(std::string line, Durability::Generation after)> send;

    // Called instead when the commit failed and then turns out not to have happened.
    std::function<void()> drop = [] {};
};

// The one way by which a single input leaves. It waits for no disk. When the commit fails, the agent gets the input
// later or not at all, whichever the store turns out to say; until that is known `reservations` holds it and begins
// nothing else. After any other error nothing was written, and neither `send` nor `drop` is called.
Outcome commitPrompt(Store& store, Reservations& reservations, const core::SessionTarget& target, Prompt prompt);

} // namespace korvo::host
