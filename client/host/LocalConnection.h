#pragma once

#include "client/host/HostConnection.h"
#include "client/observe/SocketLoop.h"

namespace korvo {

// To the host on this computer, by its socket. `HostUnavailable` when nobody listens there, `HostOfAnotherUser`.
class LocalRoad final : public HostRoad {
public:
    LocalRoad(SocketLoop& loop, std::string path) : loop_(loop), path_(std::move(path)) {}

    Task<std::unique_ptr<HostConnection>> connect() override;

private:
    SocketLoop& loop_;
    const std::string path_;
};

} // namespace korvo
