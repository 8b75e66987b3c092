#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

using sd_bus = struct sd_bus;
using sd_bus_message = struct sd_bus_message;

namespace korvo::testing {

// A stand-in for a system service (logind, systemd, …) on a test's message bus. It answers on a thread of its own:
//
//     BusService logind(bus.address(), "org.freedesktop.login1", "/org/freedesktop/login1", {
//         {"Inhibit", [&](sd_bus_message* call) { return sd_bus_reply_method_return(call, "h", lock); }},
//     });
class BusService {
public:
    // Answers a call; returns a negative errno to refuse it. Properties are asked for by "Get" and "GetAll".
    using Method = std::function<int(sd_bus_message* call)>;

    BusService(const std::string& address, const std::string& name, const std::string& path,
               std::map<std::string, Method> methods);
    ~BusService();

    // Runs something on the service's thread and returns when it is done: to send a signal, to change what methods use.
    void run(std::function<void(sd_bus* connection)> task);

private:
    struct Worker;
    std::unique_ptr<Worker> worker_;
};

} // namespace korvo::testing
