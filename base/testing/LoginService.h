#pragma once

#include "base/FileDescriptor.h"
#include "base/testing/BusService.h"

#include <vector>

namespace korvo::testing {

class MessageBus;

// Plays the system's login service on a test's bus: it hands out locks against sleep and tells of sleep.
class LoginService {
public:
    explicit LoginService(const MessageBus& bus);

    void tellSleep(bool sleeping);
    void refuseLocks(bool refuse);

    // How many locks of this kind, such as "sleep delay", are held now.
    std::size_t held(const std::string& kind);

    // False when it doesn't come to that within half a minute.
    bool waitUntilHeld(const std::string& kind, std::size_t count);

private:
    int inhibit(sd_bus_message* call);

    // A lock is a pipe, and lies open as long as its holder keeps the other end.
    std::map<std::string, std::vector<FileDescriptor>> locks_; // by "what mode"
    bool refuses_ = false;
    BusService service_;
};

} // namespace korvo::testing
