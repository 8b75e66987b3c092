#pragma once

#include "base/Record.h"
#include "core/SessionTarget.h"
#include "core/protocol/Method.h"
#include "core/protocol/Receipt.h"
#include "host/request/Call.h"

#include <string>

namespace korvo {
class Store;
}

// Every request that changes something leaves a command behind before its effect is carried out, under the id that the
// client chose. So a client that lost the reply can ask what became of it, and a restart can tell which commands may
// have reached an agent.
namespace korvo::host {

// SHA-256 of the request's canonical text (HostRequest.h).
using CommandDigest = std::array<Byte, 32>;

// The grant, and the rule in it, by which one agent may reach another.
struct GrantCover {
    std::string_view session; // whose grant it is
    std::string_view grant;
    std::string_view rule;
};

// A command that this host runs for a session on another one, as its receipt keeps it.
struct FleetReceipt {
    SessionReference source;
    std::string_view destinationHost; // this host
    std::string_view destinationHome;
    std::string_view remoteCommand;   // the command itself
    std::string_view verb = "run";
};

constexpr auto members(Record<FleetReceipt>)
{
    return record(required("source", &FleetReceipt::source),
                  required("destination_host", &FleetReceipt::destinationHost),
                  required("destination_home", &FleetReceipt::destinationHome),
                  required("remote_command", &FleetReceipt::remoteCommand), required("verb", &FleetReceipt::verb));
}

struct NewCommand {
    std::string_view id; // 1 to 64 bytes
    Method op;
    CommandDigest digest;
    Correlation correlation;
    std::optional<core::SessionTarget> session = {}; // none for what concerns the whole host
    std::optional<GrantCover> grant = {};
    std::optional<FleetReceipt> fleet = {};
};

// All of these join the open transaction.
Outcome insertCommand(Store& store, const NewCommand& command);
Outcome setCommandState(Store& store, std::string_view command, CommandState state); // an unknown one is no error

// Remembers which grant let a request through. Saying the same again adds nothing.
Outcome recordDeliveredGrant(Store& store, std::string_view request, const GrantCover& cover);

std::string fleetReceiptKey(std::string_view command); // in `meta`

} // namespace korvo::host
