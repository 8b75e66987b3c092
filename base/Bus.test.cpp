/*
 * Tests calls, errors and signals of `Bus` over a message bus of the fixture's own. A service on
 * that bus answers `Echo`, `Refuse` and `Times`, while the client under test runs on the fixture's
 * event loop. Replies and signals come through callbacks, so a test must pass the loop until one
 * has set its variable; `ask` does this for calls.
 */
#include "base/Bus.h"
#include "base/testing/BusService.h"
#include "base/testing/MessageBus.h"

#include <gtest/gtest.h>
#include <systemd/sd-bus.h>

namespace korvo {
namespace {

const Bus::Place clock{"org.example.Clock", "/org/example/clock", "org.example.Clock"};

class BusTest : public ::testing::Test {
protected:
    BusTest()
    {
        // The address has to be set before the session bus is opened. The 1 overwrites one
        // inherited from the desktop, which the tests would otherwise talk to.
        setenv("DBUS_SESSION_BUS_ADDRESS", daemon.address().c_str(), 1);
        bus = Bus::open(*loop, Bus::Which::session).value();
    }

    Result<BusList> ask(const std::string& method, const BusList& arguments = {}, const Bus::Place& place = clock)
    {
        std::optional<Result<BusList>> reply;
        bus->call(place, method, arguments, [&](Result<BusList> came) { reply = std::move(came); });
        while (!reply)
            EXPECT_TRUE(loop->pass(seconds(30)));
        return *reply;
    }

    // Members go in reverse order: the service and the bus end before the loop, and the daemon
    // goes last.
    const testing::MessageBus daemon;
    const std::unique_ptr<EventLoop> loop = EventLoop::open(systemClock()).value();
    std::unique_ptr<Bus> bus;
    testing::BusService service{
        daemon.address(),
        clock.service,
        clock.object,
        {{"Echo",
          [](sd_bus_message* call) {
              // Copying the whole body of the call, whatever its types, spares `Echo` a signature.
              sd_bus_message* reply = nullptr;
              sd_bus_message_new_method_return(call, &reply);
              sd_bus_message_copy(reply, call, 1);
              const int sent = sd_bus_send(nullptr, reply, nullptr);
              sd_bus_message_unref(reply);
              return sent;
          }},
         {"Refuse", [](sd_bus_message*) { return -EACCES; }},
         {"Times",
          [](sd_bus_message* call) {
              // Two entries, 7 and 9, then a structure and a descriptor. The test expects keys as
              // text, the inner variant of 9 unwrapped to 9.5, the structure as a list and the
              // descriptor as an empty value.
              return sd_bus_reply_method_return(call, "a{qv}(ynx)h", 2, 7, "s", "seven", 9, "v", "d", 9.5, 1, -2,
                                                std::int64_t{3}, 0);
          }}}};
};

TEST_F(BusTest, CarriesValuesBothWays)
{
    const BusList values{true,  std::int32_t{-5},           std::uint32_t{5}, std::int64_t{-6}, std::uint64_t{6},
                         2.5,   "text",                     BusList{"a", "b"}, BusTable{{"x", 1u}, {"y", BusTable{}}}};
    EXPECT_EQ(ask("Echo", values), values);
    EXPECT_EQ(ask("Echo", {BusList{}}), BusList{BusList{}});

    const auto times = ask("Times");
    ASSERT_TRUE(times);
    EXPECT_EQ(*times->at(0).find("7")->as<std::string>(), "seven");
    EXPECT_EQ(times->at(0).find("9")->number(), 9.5);
    EXPECT_EQ(times->at(0).find("8"), nullptr);
    EXPECT_EQ(times->at(1), BusValue(BusList{1u, -2, std::int64_t{3}}));
    EXPECT_EQ(times->at(2), BusValue());
}

TEST_F(BusTest, NamesWhatWentWrong)
{
    EXPECT_EQ(ask("Refuse").error(), Error::AccessDenied);
    EXPECT_EQ(ask("Missing").error(), Error::MethodNotFound);
    EXPECT_EQ(ask("Echo", {}, {"org.example.Nobody", "/", "org.example.Nobody"}).error(), Error::MethodNotFound);
}

TEST_F(BusTest, HearsSignals)
{
    std::optional<BusList> heard;
    bus->listen(clock, "Struck", [&](const BusList& values) { heard = values; });
    EXPECT_TRUE(ask("Echo")); // the bus has taken the wish by then
    service.run([](sd_bus* connection) {
        sd_bus_emit_signal(connection, clock.object.c_str(), clock.interface.c_str(), "Struck", "u", 12u);
    });
    while (!heard)
        ASSERT_TRUE(loop->pass(seconds(30)));
    EXPECT_EQ(*heard, BusList{12u});
}

TEST_F(BusTest, TakesUnansweredCallsAlong)
{
    auto note = std::make_shared<int>();
    const std::weak_ptr<int> isKept = note;
    // The callback holds the only strong reference, so the weak one shows when it is destroyed.
    // The loop isn't passed here, and dropping the bus must not call it.
    bus->call(clock, "Echo", {}, [note = std::move(note)](const Result<BusList>&) { FAIL(); });
    EXPECT_FALSE(isKept.expired());
    bus.reset();
    EXPECT_TRUE(isKept.expired());
}

} // namespace
} // namespace korvo
