#include "host/process/guardian/OwnScope.h"

#include <memory>
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace korvo::host {
namespace {

template <auto end>
struct EndWith {
    void operator()(auto* object) const { end(object); }
};
using Bus = std::unique_ptr<sd_bus, EndWith<sd_bus_close_unref>>;
using Message = std::unique_ptr<sd_bus_message, EndWith<sd_bus_message_unref>>;

constexpr std::uint64_t patience = 2'000'000; // microseconds

Bus connectTo(const std::string& address)
{
    sd_bus* made = nullptr;
    if (sd_bus_new(&made) < 0)
        return {};
    Bus bus(made);
    if (sd_bus_set_address(made, address.c_str()) < 0 || sd_bus_set_bus_client(made, 1) < 0 ||
        sd_bus_set_method_call_timeout(made, patience) < 0 || sd_bus_start(made) < 0)
        return {};
    return bus;
}

} // namespace

Outcome enterOwnScope(const std::string& name, const std::string& address)
{
    const Bus bus = connectTo(address);
    sd_bus_message* made = nullptr;
    if (!bus || sd_bus_message_new_method_call(bus.get(), &made, "org.freedesktop.systemd1",
                                               "/org/freedesktop/systemd1", "org.freedesktop.systemd1.Manager",
                                               "StartTransientUnit") < 0)
        return Error::SystemResources;
    const Message call(made);
    const auto self = static_cast<std::uint32_t>(::getpid());
    // The unit, its properties and no further units. Once empty it's forgotten, whatever became of the agent.
    if (sd_bus_message_append(made, "ssa(sv)a(sa(sv))", name.c_str(), "fail", 3, "Description", "s", "Korvo agent",
                              "CollectMode", "s", "inactive-or-failed", "PIDs", "au", 1, self, 0) < 0 ||
        sd_bus_call(bus.get(), made, patience, nullptr, nullptr) < 0)
        return Error::SystemResources;
    return {};
}

std::string busOfThisUser()
{
    return fmt::format("unix:path=/run/user/{}/bus", ::geteuid());
}

} // namespace korvo::host
