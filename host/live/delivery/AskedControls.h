#pragma once

#include "database/Durability.h"
#include "host/live/SessionControl.h"
#include "host/request/Command.h"

#include <string>

namespace korvo {
class Store;
}

namespace korvo::host {

struct LiveServices;
struct LiveSession;

// A stop that a command has asked for. Like all else it's carried out only once the command is on disk.
struct AskedControl {
    std::string command;
    ProcessControl control = ProcessControl::Stop;
    Durability::Generation after = 0;
    CommandState state = CommandState::Pending; // until it was carried out, or couldn't be
};

// Carries out what is on disk and settles its commands.
Outcome carryOutControls(LiveServices& services, LiveSession& session);

// Once a flush has failed, nothing comes to disk any more. Stops are carried out all the same; what became of their
// commands nobody can store.
void carryOutLostControls(LiveSession& session);

// For an agent that was taken over: a stop that was accepted before still holds. Where nobody knows whether it got to the
// agent, it's carried out now.
Outcome takeUpControls(Store& store, LiveSession& session);

} // namespace korvo::host
