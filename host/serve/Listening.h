#pragma once

#include "base/EventLoop.h"
#include "host/platform/Sockets.h"
#include "host/store/StateFolder.h"

namespace korvo::host {

// A socket in the state directory on which the host listens. Its file goes with it, so that no client calls in vain.
class ListeningSocket {
public:
    // Replaces one that an earlier run left. `UnsafeStateFile` for anything else of that name, `ListenerFailed`.
    static Result<ListeningSocket> open(const StateFolder& folder, std::string name);

    // For agents behind walls: "agent.sock" in the folder "agent", which holds nothing else. They are given the folder,
    // as a socket alone would be lost to them once the next daemon makes its own.
    static Result<ListeningSocket> openForWalledAgents(const StateFolder& folder);

    ListeningSocket(ListeningSocket&& other) noexcept
        : folder_(std::exchange(other.folder_, nullptr)), name_(std::move(other.name_)), socket_(std::move(other.socket_))
    {
    }
    ListeningSocket& operator=(ListeningSocket&&) = delete;
    ~ListeningSocket();

    int descriptor() const { return socket_.get(); }

private:
    ListeningSocket(const StateFolder& folder, std::string name, FileDescriptor socket)
        : folder_(&folder), name_(std::move(name)), socket_(std::move(socket))
    {
    }

    const StateFolder* folder_;
    std::string name_;
    FileDescriptor socket_;
};

// Whether there may be walled-in agents, also of a run before this one, that look for the host there.
bool hasFolderOfWalledAgents(const StateFolder& folder);

// Removes the folder of the walled-in agents, once none of them lives on. One with anything else in it stays.
void removeFolderOfWalledAgents(const StateFolder& folder);

// Ends the loop some time after the process was asked to stop.
class StopWatch {
public:
    static Result<std::unique_ptr<StopWatch>> begin(EventLoop& loop, std::int64_t grace);

private:
    EventLoop::Watch watch_;
    EventLoop::Timer timer_;
};

} // namespace korvo::host
