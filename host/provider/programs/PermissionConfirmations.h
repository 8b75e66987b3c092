#pragma once

#include "host/request/Requester.h"

#include <array>
#include <string>
#include <string_view>

namespace korvo::host {

// Permission modes that let an agent do nearly anything need a confirmation, which the person gives once and which is
// good for one command: the first that presents it.
class PermissionConfirmations {
public:
    using Id = std::array<Byte, 32>;

    // For whoever asked for it: a person, or an agent's session. It has to be presented before `expires` (monotonic
    // nanoseconds). When all places are taken, the one that expires first is given up.
    void add(const Id& id, const std::optional<AgentIdentity>& requester, std::int64_t expires);

    // Binds the confirmation to this command; the same command may come again. `PermissionConfirmationExpired` for
    // another command and when it's too late, `PermissionConfirmationRequired` when there is no such confirmation.
    Outcome present(Bytes id, const std::optional<AgentIdentity>& requester, std::string_view command,
                    std::int64_t now);

private:
    struct Confirmation {
        Id id{};
        std::optional<AgentIdentity> requester;
        std::int64_t expires = 0; // 0: the place is free
        std::string command;      // empty until it is presented
    };
    std::array<Confirmation, 16> confirmations_;
};

} // namespace korvo::host
