/*
 * Starts a private message bus, and a keyring daemon on it, as child processes with their files in
 * temporary folders. Construction returns only once the thing is usable: the bus when it has
 * printed its address, the keyring when its name has an owner.
 */
#include "base/testing/MessageBus.h"

#include <cstdlib>
#include <fmt/format.h>
#include <fstream>
#include <memory>
#include <systemd/sd-bus.h>

namespace korvo::testing {
namespace {

std::vector<std::string> busCommand(const TemporaryFolder& folder)
{
    // The stream is a temporary and closes with this statement, so the file is complete before the
    // daemon reads it.
    std::ofstream(folder / "bus.conf") << fmt::format(R"(<busconfig>
  <type>session</type>
  <listen>unix:path={}</listen>
  <auth>EXTERNAL</auth>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>)",
                                                      folder / "bus");
    return {"dbus-daemon", "--nofork", "--print-address=1", "--config-file=" + folder / "bus.conf"};
}

// Returns when somebody owns the name.
void waitForName(const std::string& address, const char* name)
{
    sd_bus* opened = nullptr;
    sd_bus_new(&opened);
    const std::unique_ptr<sd_bus, decltype(&sd_bus_flush_close_unref)> bus(opened, sd_bus_flush_close_unref);
    sd_bus_set_address(opened, address.c_str());
    sd_bus_set_bus_client(opened, 1);
    const std::string change = fmt::format("type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',"
                                           "arg0='{}'", name);
    // The watch comes before the first look, so that no change falls between.
    if (sd_bus_start(opened) < 0 || sd_bus_add_match(opened, nullptr, change.c_str(), nullptr, nullptr) < 0)
        throw std::runtime_error("no connection to the test's message bus");
    // Asks for no credentials, just whether the name has an owner. Whatever arrives leads to
    // another look.
    while (sd_bus_get_name_creds(opened, name, 0, nullptr) < 0) {
        constexpr std::uint64_t patience = 30'000'000;
        // Sleeps only when nothing is left to process. The limit is in microseconds, so 30 seconds
        // without any message end the wait.
        if (sd_bus_process(opened, nullptr) == 0 && sd_bus_wait(opened, patience) <= 0)
            throw std::runtime_error(fmt::format("{} never came to the test's message bus", name));
    }
}

} // namespace

// Relies on the order of the members: the folder must exist for the configuration, and the daemon
// must run before its address can be read.
MessageBus::MessageBus() : daemon_(busCommand(folder_)), address_(daemon_.readLine().value()) {}

const MessageBus& MessageBus::ofThisProcess()
{
    // Never destroyed: its daemon ends with this process.
    static const MessageBus* const bus = [] {
        // Made once, on first use. Code that looks up a bus in the environment must run after
        // that.
        const auto* const made = new MessageBus;
        ::setenv("DBUS_SESSION_BUS_ADDRESS", made->address().c_str(), 1);
        ::setenv("DBUS_SYSTEM_BUS_ADDRESS", made->address().c_str(), 1);
        return made;
    }();
    return *bus;
}

std::vector<std::string> MessageBus::environment() const
{
    return {"DBUS_SESSION_BUS_ADDRESS=" + address_, "DBUS_SYSTEM_BUS_ADDRESS=" + address_};
}

// Home, data and runtime folders all point into the temporary one, which keeps the user's own
// keyring out of the test.
Keyring::Keyring(const MessageBus& bus)
    : daemon_({"gnome-keyring-daemon", "--foreground", "--unlock", "--components=secrets",
               "--control-directory=" + folder_ / "control"},
              {.environment = {"DBUS_SESSION_BUS_ADDRESS=" + bus.address(), "HOME=" + folder_.path().string(),
                               "XDG_DATA_HOME=" + folder_.path().string(), "XDG_RUNTIME_DIR=" + folder_.path().string()}})
{
    daemon_.write("a test's passphrase");
    // The daemon reads the passphrase up to the end of its input, so it would wait without this.
    daemon_.closeInput();
    waitForName(bus.address(), "org.freedesktop.secrets");
}

} // namespace korvo::testing
