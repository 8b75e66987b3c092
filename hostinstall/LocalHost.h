#pragma once

#include "client/observe/Property.h"
#include "client/observe/SocketLoop.h"
#include "client/observe/Task.h"
#include "hostinstall/HostProgram.h"

#include <optional>

namespace korvo {

// The korvo-host of this computer: started when the app needs one and nobody has, and started again when it crashes. It goes
// on when the app ends.
class LocalHost {
public:
    enum class State : std::uint8_t {
        Unneeded, // somebody else's answers, or nobody has asked for one
        Starting,
        Running,
        Stopped, // on purpose; it stays so until somebody asks
        Failed   // it can't start
    };

    LocalHost(SocketLoop& loop, HostStart start);

    Property<State, LocalHost> state;
    Property<std::string, LocalHost> reason; // in the host's own words, why it stopped or can't start

    // Call it when no host answers.
    void start();

private:
    Task<> run();
    void wasEnded();
    void tryAgain();

    SocketLoop& loop_;
    HostStart start_;
    bool knowsPath_ = false;
    std::optional<HostProgram> host_;
    EventLoop::Watch end_;
    std::int64_t startedAt_ = 0;
    int crashes_ = 0; // in a row
    Tasks tasks_;
};

} // namespace korvo
