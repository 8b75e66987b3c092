/*
 * Runs the desktop against a private message bus with a made-up portal and power service. The
 * fixture points both bus addresses at that one daemon, and the tests then check what the
 * constructor has read, what later signals change, and what is left when no bus can be reached.
 * Later changes show only after the test's own loop has run.
 */
#include "base/testing/BusService.h"
#include "base/testing/MessageBus.h"
#include "client/observe/WorkLoop.h"
#include "design/Desktop.h"

#include <gtest/gtest.h>
#include <systemd/sd-bus.h>

namespace korvo {
namespace {

using namespace std::chrono_literals;

class DesktopTest : public ::testing::Test {
protected:
    DesktopTest()
    {
        // Must happen before a Desktop is made, since that is when the buses are opened.
        setenv("DBUS_SESSION_BUS_ADDRESS", daemon.address().c_str(), 1);
        setenv("DBUS_SYSTEM_BUS_ADDRESS", daemon.address().c_str(), 1);
    }

    void change(const char* group, const char* key, const char* type, auto value)
    {
        // The value passes through C varargs, so its type has to fit the D-Bus type beside it: 2u
        // for "u", an int for "b".
        portal.run([&](sd_bus* connection) {
            sd_bus_emit_signal(connection, "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings",
                               "SettingChanged", "ssv", group, key, type, value);
        });
    }

    template <class Condition>
    void runUntil(Condition condition)
    {
        while (!condition()) {
            // The listener posts its news to this loop, so the condition can't change unless it
            // runs.
            loop.runReady();
            std::this_thread::sleep_for(1ms);
        }
    }

    // Declared before the services, which need its address, and so destroyed after them.
    const testing::MessageBus daemon;
    testing::BusService portal{
        daemon.address(),
        "org.freedesktop.portal.Desktop",
        "/org/freedesktop/portal/desktop",
        {{"ReadAll", [](sd_bus_message* call) {
              // Two groups: the first with one key, the second with two.
              return sd_bus_reply_method_return(call, "a{sa{sv}}", 2, //
                                                "org.freedesktop.appearance", 1, "color-scheme", "u", 1u,
                                                "org.gnome.desktop.interface", 2, "text-scaling-factor", "d", 1.5,
                                                "enable-animations", "b", 0);
          }}}};
    // Only the older of the two service names exists here, so the newer one's silence is covered
    // as well.
    testing::BusService power{daemon.address(),
                              "net.hadess.PowerProfiles",
                              "/net/hadess/PowerProfiles",
                              {{"Get", [](sd_bus_message* call) {
                                    return sd_bus_reply_method_return(call, "v", "s", "power-saver");
                                }}}};
    WorkLoop loop;
    LoopThread client;
    Surroundings surroundings;
};

TEST_F(DesktopTest, IsReadBeforeTheFirstFrameAndFollowed)
{
    // Returns as soon as the portal has answered; the 30 seconds are only the limit.
    const Desktop desktop(surroundings, client, 30s);
    EXPECT_TRUE(surroundings.isDark());
    // There is no common reduced-motion key, so enable-animations at 0 decides.
    EXPECT_TRUE(surroundings.wantsLessMotion());
    EXPECT_FALSE(surroundings.wantsContrast());
    EXPECT_EQ(surroundings.textScale(), 1.5);
    // The constructor waits for the portal alone, so the power profile may come later.
    runUntil([&] { return surroundings.savesPower(); });

    change("org.freedesktop.appearance", "color-scheme", "u", 2u);
    change("org.gnome.desktop.a11y.interface", "high-contrast", "b", 1);
    runUntil([&] { return !surroundings.isDark() && surroundings.wantsContrast(); });
    change("org.freedesktop.appearance", "contrast", "u", 0u); // the common key counts
    runUntil([&] { return !surroundings.wantsContrast(); });
}

TEST_F(DesktopTest, IsPlainWithoutABus)
{
    // Replaces the fixture's addresses, so that opening either bus fails and the plain wishes are
    // told at once.
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1);
    setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere", 1);
    const Desktop desktop(surroundings, client, 30s);
    EXPECT_FALSE(surroundings.isDark());
    EXPECT_EQ(surroundings.textScale(), 1);
}

} // namespace
} // namespace korvo
