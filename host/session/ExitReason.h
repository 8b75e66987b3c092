#pragma once

#include "core/protocol/SessionParts.h"

#include <string>

namespace korvo::host {

using namespace protocol;

struct SessionSlot;

// How a process ended: its status, with 128 and the signal's number for one that a signal ended. None when nobody saw
// it.
using ExitStatus = std::optional<std::int32_t>;

struct ExitInfo {
    ExitReason reason;
    std::int64_t observed = 0; // bytes, where a limit was passed
    std::int64_t limit = 0;
    std::string detail = {}; // the error's name
};

// The first reason that applies: what kept the program from starting, what the host ended it for, what was asked for,
// and last how it ended by itself.
ExitInfo exitReason(const SessionSlot& slot, ExitStatus status);

} // namespace korvo::host
