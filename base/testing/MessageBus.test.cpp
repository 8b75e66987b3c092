/*
 * Tries the private bus from outside, with busctl as the client, once against the real keyring
 * daemon and once against a BusService. That covers the whole way of a call: address, name,
 * object, method and reply, and a signal in the other direction.
 */
#include "base/testing/MessageBus.h"

#include "base/testing/BusService.h"

#include <gtest/gtest.h>

#include <systemd/sd-bus.h>

namespace korvo::testing {
namespace {

// Calls come from a program of their own, as they will.
std::string busctl(const MessageBus& bus, std::vector<std::string> arguments)
{
    // With --system busctl takes its address from the environment given below, which names the
    // test's bus.
    arguments.insert(arguments.begin(), {"busctl", "--system"});
    Program program(std::move(arguments), {.environment = bus.environment()});
    std::string output = program.readToEnd();
    // A failed call yields its error text, so that tests can compare refusals like answers.
    return program.wait() == 0 ? output : program.errors();
}

TEST(MessageBus, CarriesAnUnlockedKeyring)
{
    const MessageBus bus;
    const Keyring keyring(bus);
    const std::string service = "org.freedesktop.secrets";
    // Clients find their keyring through the alias "default". It must lead to a collection, and
    // the next call shows that this one is unlocked.
    EXPECT_EQ(busctl(bus, {"call", service, "/org/freedesktop/secrets", "org.freedesktop.Secret.Service", "ReadAlias",
                           "s", "default"}),
              "o \"/org/freedesktop/secrets/collection/login\"\n");
    EXPECT_EQ(busctl(bus, {"get-property", service, "/org/freedesktop/secrets/collection/login",
                           "org.freedesktop.Secret.Collection", "Locked"}),
              "b false\n");
}

TEST(MessageBus, CarriesStandInsForSystemServices)
{
    const MessageBus bus;
    const std::string name = "org.freedesktop.login1", path = "/org/freedesktop/login1";
    // Declared before the service, so that it outlives the thread that writes to it.
    std::string inhibited;
    BusService logind(bus.address(), name, path,
                      {{"Inhibit",
                        [&](sd_bus_message* call) {
                            const char* what = nullptr;
                            sd_bus_message_read(call, "s", &what);
                            // Copies the text, which belongs to the message and goes with it.
                            inhibited = what;
                            return sd_bus_reply_method_return(call, "b", 1);
                        }},
                       {"Refuse", [](sd_bus_message*) { return -EACCES; }}});
    EXPECT_EQ(busctl(bus, {"call", name, path, name + ".Manager", "Inhibit", "s", "sleep"}), "b true\n");
    // Looks on the service's thread, where the method wrote, so the two can't overlap.
    logind.run([&](sd_bus*) { EXPECT_EQ(inhibited, "sleep"); });
    EXPECT_EQ(busctl(bus, {"call", name, path, name + ".Manager", "Refuse"}), "Call failed: Access denied\n");
    // No method has this name, so the handler passes and sd-bus itself replies.
    EXPECT_NE(busctl(bus, {"call", name, path, name + ".Manager", "Unheard"}).find("Unknown method"), std::string::npos);

    Program watcher({"busctl", "--system", "--json=short", "monitor", name}, {.environment = bus.environment()});
    // The signal isn't repeated: sent before the watcher listens, it would be lost and the last
    // line would wait in vain.
    watcher.waitForError("Monitoring bus");
    logind.run([&](sd_bus* connection) {
        sd_bus_emit_signal(connection, path.c_str(), (name + ".Manager").c_str(), "PrepareForSleep", "b", 1);
    });
    EXPECT_NE(watcher.waitForLine("PrepareForSleep").find("[true]"), std::string::npos);
}

} // namespace
} // namespace korvo::testing
