#pragma once

#include "base/Hash.h"
#include "base/Text.h"

#include <string>

namespace korvo::protocol {

// A message that has to wait goes to the agent under a command of its own, made from the id under which it was sent.
// `QueuedInput` names it.
inline std::string queuedCommand(std::string_view request)
{
    return "queued-" + hexText(Bytes(digest<Sha256>(request)).first(16));
}

} // namespace korvo::protocol
