#include "host/platform/Power.h"

#include <fcntl.h>
#include <limits>
#include <poll.h>
#include <systemd/sd-bus.h>

namespace korvo::host {
namespace {

constexpr const char* login = "org.freedesktop.login1";
constexpr const char* manager = "/org/freedesktop/login1";
constexpr const char* interface = "org.freedesktop.login1.Manager";

template <auto end>
struct EndWith {
    void operator()(auto* object) const { end(object); }
};
using Bus = std::unique_ptr<sd_bus, EndWith<sd_bus_close_unref>>;
using Request = std::unique_ptr<sd_bus_slot, EndWith<sd_bus_slot_unref>>;

// The service lets go of a lock when its descriptor is closed.
struct Lock {
    const char* what;
    const char* mode;
    const char* why;
    FileDescriptor held;
    Request request;

    void release()
    {
        request.reset(); // a lock that still comes is let go with the reply
        held.reset();
    }
};

} // namespace

struct Power::Service {
    Service(EventLoop& eventLoop, Events called)
        : loop(eventLoop), events(std::move(called)), timer(eventLoop.timer([this] { process(); }))
    {
    }

    Outcome connect();
    void take(Lock& lock);
    void process();
    void awaitBus();
    void receiveLock(sd_bus_message* reply);
    void receiveSleep(sd_bus_message* signal);

    EventLoop& loop;
    const Events events;
    Bus bus;
    Lock idle{"idle", "block", "Korvo agents are working", {}, {}};
    Lock delay{"sleep", "delay", "Korvo agents are being paused", {}, {}};
    Request sleepSignal;
    EventLoop::Watch watch;
    EventLoop::Timer timer;
};

Outcome Power::Service::connect()
{
    sd_bus* opened = nullptr;
    if (sd_bus_open_system(&opened) < 0)
        return Error::PollFailed;
    bus.reset(opened);
    const auto receive = [](sd_bus_message* signal, void* self, sd_bus_error*) {
        static_cast<Service*>(self)->receiveSleep(signal);
        return 0;
    };
    sd_bus_slot* signal = nullptr;
    if (sd_bus_match_signal_async(opened, &signal, login, manager, interface, "PrepareForSleep", receive, nullptr,
                                  this) < 0)
        return Error::PollFailed;
    sleepSignal.reset(signal);
    watch = TRY(loop.watch(sd_bus_get_fd(opened), Readiness::readable, [this](Readiness) { process(); }));
    take(delay);
    return {};
}

void Power::Service::take(Lock& lock)
{
    if (lock.held || lock.request)
        return;
    const auto receive = [](sd_bus_message* reply, void* self, sd_bus_error*) {
        static_cast<Service*>(self)->receiveLock(reply);
        return 0;
    };
    sd_bus_slot* request = nullptr;
    if (sd_bus_call_method_async(bus.get(), &request, login, manager, interface, "Inhibit", receive, this, "ssss",
                                 lock.what, "Korvo", lock.why, lock.mode) >= 0)
        lock.request.reset(request);
    else if (&lock == &idle)
        events.refused();
    awaitBus();
}

void Power::Service::receiveLock(sd_bus_message* reply)
{
    Lock& lock = sd_bus_get_current_slot(bus.get()) == idle.request.get() ? idle : delay;
    int held = -1; // the reply's, and closed with it
    if (!sd_bus_message_is_method_error(reply, nullptr) && sd_bus_message_read(reply, "h", &held) > 0)
        lock.held = FileDescriptor(::fcntl(held, F_DUPFD_CLOEXEC, 3));
    lock.request.reset();
    if (&lock == &idle && !lock.held)
        events.refused();
}

void Power::Service::receiveSleep(sd_bus_message* signal)
{
    int sleeping = 0;
    if (sd_bus_message_read(signal, "b", &sleeping) <= 0)
        return;
    if (sleeping) {
        events.sleeping();
    } else {
        take(delay); // for the next time
        events.woken();
    }
}

void Power::Service::process()
{
    int done = 0;
    while ((done = sd_bus_process(bus.get(), nullptr)) > 0) {
    }
    if (done >= 0) {
        awaitBus();
        return;
    }
    // The bus is gone, and the locks mean nothing any more.
    watch.end();
    timer.cancel();
    delay.release();
    if (idle.held || idle.request) {
        idle.release();
        events.refused();
    }
}

void Power::Service::awaitBus()
{
    const int wanted = sd_bus_get_events(bus.get());
    watch.want(wanted > 0 && (wanted & POLLOUT) ? Readiness::readable | Readiness::writable : Readiness::readable);
    std::uint64_t microseconds = 0; // on the clock that the loop goes by
    if (sd_bus_get_timeout(bus.get(), &microseconds) > 0 &&
        microseconds < std::uint64_t{std::numeric_limits<std::int64_t>::max()} / 1000)
        timer.at(static_cast<std::int64_t>(microseconds * 1000));
    else
        timer.cancel();
}

Power::Power(std::unique_ptr<Service> service) : service_(std::move(service)) {}
Power::~Power() = default;

Result<std::unique_ptr<Power>> Power::open(EventLoop& loop, Events events)
{
    auto service = std::make_unique<Service>(loop, std::move(events));
    TRY(service->connect());
    return std::unique_ptr<Power>(new Power(std::move(service)));
}

void Power::hold(bool on)
{
    if (on)
        service_->take(service_->idle);
    else
        service_->idle.release();
}

bool Power::isHeld() const
{
    return static_cast<bool>(service_->idle.held);
}

void Power::allowSleep()
{
    service_->delay.release();
}

} // namespace korvo::host
