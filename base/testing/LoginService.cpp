/*
 * Plays the login service's Inhibit method and sleep signal. Each lock granted is a pipe: the
 * caller gets the writing end, and the reading end kept here shows when that is closed. The locks
 * and the refusal flag have no mutex, because they are touched only on the service's thread, by
 * inhibit or through run.
 */
#include "base/testing/LoginService.h"

#include "base/testing/MessageBus.h"

#include <array>
#include <cerrno>
#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace korvo::testing {
namespace {

constexpr const char* path = "/org/freedesktop/login1";
constexpr int patience = 30'000; // in milliseconds
constexpr int glance = 10;

} // namespace

// The service is the last member, so its thread starts after the state that inhibit uses and ends
// before that state goes.
LoginService::LoginService(const MessageBus& bus)
    : service_(bus.address(), "org.freedesktop.login1", path,
               {{"Inhibit", [this](sd_bus_message* call) { return inhibit(call); }}})
{
}

void LoginService::tellSleep(bool sleeping)
{
    service_.run([&](sd_bus* connection) {
        sd_bus_emit_signal(connection, path, "org.freedesktop.login1.Manager", "PrepareForSleep", "b", int{sleeping});
    });
}

void LoginService::refuseLocks(bool refuse)
{
    service_.run([&](sd_bus*) { refuses_ = refuse; });
}

std::size_t LoginService::held(const std::string& kind)
{
    std::size_t count = 0;
    service_.run([&](sd_bus*) {
        for (const FileDescriptor& lock : locks_[kind]) {
            pollfd end{.fd = lock.get(), .events = POLLIN, .revents = 0};
            // Without waiting, poll gives 0 while a writing end is open, and 1 for the hang-up
            // once the last one closes.
            count += ::poll(&end, 1, 0) == 0;
        }
    });
    return count;
}

bool LoginService::waitUntilHeld(const std::string& kind, std::size_t count)
{
    // Up to 3000 looks, 10 milliseconds apart.
    for (int waited = 0; waited < patience; waited += glance) {
        if (held(kind) == count)
            return true;
        ::poll(nullptr, 0, glance);
    }
    return false;
}

int LoginService::inhibit(sd_bus_message* call)
{
    const char* what = nullptr;
    const char* who = nullptr;
    const char* why = nullptr;
    const char* mode = nullptr;
    std::array<int, 2> ends{};
    if (refuses_ || sd_bus_message_read(call, "ssss", &what, &who, &why, &mode) < 0 ||
        ::pipe2(ends.data(), O_CLOEXEC) != 0)
        return -EACCES;
    locks_[fmt::format("{} {}", what, mode)].emplace_back(ends[0]);
    // The reply carries a duplicate. Closing this one on return leaves the caller as the holder,
    // or the lock would never seem released.
    const FileDescriptor given(ends[1]);
    return sd_bus_reply_method_return(call, "h", given.get());
}

} // namespace korvo::testing
