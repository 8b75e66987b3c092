#pragma once

#include "host/platform/Processes.h"

namespace korvo::host {

// Who started the host, taken down when it begins to serve.
struct HostOrigin {
    bool hasOwnGroup = false;               // the service manager started it in a control group of its own
    std::vector<ProcessSnapshot> ancestors; // at most 16, the nearest first, and none that all of a person's programs have
    bool isComplete = true;                 // false when one couldn't be looked at
};
HostOrigin recordHostOrigin();

} // namespace korvo::host
