#pragma once

#include "base/Clock.h"
#include "base/Record.h"

#include <string>

namespace korvo::host {

class StateFolder;

// A store that this host doesn't understand, mostly one of a newer version.
struct IncompatibleState {
    std::string stateDirectory;
    std::int64_t storedFormat;
    std::int64_t supportedFormat;
    std::string_view hostVersion;
};

constexpr auto members(Record<IncompatibleState>)
{
    return record(required("state_dir", &IncompatibleState::stateDirectory),
                  required("stored_format", &IncompatibleState::storedFormat),
                  required("supported_format", &IncompatibleState::supportedFormat),
                  required("host_version", &IncompatibleState::hostVersion));
}

// Nothing of the state may be touched, yet clients must learn why the host doesn't serve. So it listens on "host.sock"
// and refuses every request with `IncompatibleHostState` and the formats, until it is stopped. `ListenerFailed`.
Outcome answerIncompatibleState(const StateFolder& folder, const IncompatibleState& state, Clock& clock = systemClock());

} // namespace korvo::host
