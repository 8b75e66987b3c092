#pragma once

#include "base/Result.h"

#include <string>
#include <string_view>
#include <vector>

namespace korvo {
class Store;
}

namespace korvo::host {

// What an agent has asked and nobody has settled yet.
struct WaitingRequest {
    std::string id;
    std::string kind;
    std::string input; // JSON; "{}" when it is too large or too deep for clients to read
    std::string state; // "pending", or "uncertain" once an answer may have been sent
    std::string risk;  // empty when nobody judged it
    std::string riskAction;
    std::string riskReason; // only of approvals
    bool isReadable = true; // what nobody can read, nobody may approve
    bool isApprovable = false;

    // What the person confirms a destructive request with, else empty.
    std::string_view confirmLabel() const;
};

// Of one run of a session, in the order in which they came, at most 16.
Result<std::vector<WaitingRequest>> readWaitingRequests(Store& store, std::string_view session,
                                                        std::string_view incarnation);

} // namespace korvo::host
