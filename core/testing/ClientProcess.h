#pragma once

#include "base/FileDescriptor.h"

#include <string>
#include <string_view>
#include <sys/types.h>

namespace korvo::testing {

// A client of the host's local socket in a process of its own, below one that does nothing but be its parent. So a host
// that tells processes apart has something to tell. Make it while the test has no other threads.
class ClientProcess {
public:
    enum class Session {
        parents, // the parent leads a login session, and the client is in it
        own,     // the client has left that session
    };

    explicit ClientProcess(std::string socketPath, Session session = Session::parents);
    ~ClientProcess();
    ClientProcess(const ClientProcess&) = delete;
    ClientProcess& operator=(const ClientProcess&) = delete;

    pid_t id() const { return id_; }
    pid_t parent() const { return parent_; }

    // Ends the parent; returns once the client has got another one.
    void loseParent();

    void connect();                             // anew, if it was connected
    std::string call(std::string_view request); // connects before the first one

private:
    std::string order(char kind, std::string_view text = {});

    FileDescriptor orders_;
    FileDescriptor process_; // tells when the client has ended
    pid_t parent_ = -1;
    pid_t id_ = -1;
};

} // namespace korvo::testing
