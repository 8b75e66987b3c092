/*
 * Serves one object on a message bus from a thread of its own, with handlers looked up by method
 * name. The constructor does the whole setup on the caller's thread; from then on only the worker
 * thread touches the connection. Others reach it through run, which queues a task under the mutex,
 * wakes the thread and waits. The destructor uses the same wake-up to end the loop.
 */
#include "base/testing/BusService.h"

#include "base/FileDescriptor.h"

#include <array>
#include <future>
#include <mutex>
#include <poll.h>
#include <stdexcept>
#include <sys/eventfd.h>
#include <systemd/sd-bus.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace korvo::testing {
namespace {

void check(int result, const char* what)
{
    if (result < 0)
        throw std::runtime_error(std::string(what) + ": " + std::strerror(-result));
}

} // namespace

struct BusService::Worker {
    std::map<std::string, Method> methods;
    std::unique_ptr<sd_bus, decltype(&sd_bus_flush_close_unref)> connection{nullptr, sd_bus_flush_close_unref};
    // Lies in the same poll as the bus, so that a new task or the end interrupts the wait.
    FileDescriptor wake{::eventfd(0, EFD_CLOEXEC)};
    std::mutex mutex;
    std::vector<std::packaged_task<void(sd_bus*)>> tasks;
    bool stopping = false;
    std::thread thread;

    void notify() const
    {
        const std::uint64_t one = 1;
        (void)!::write(wake.get(), &one, sizeof one);
    }

    void serve();
    bool runTasks();
    static int answer(sd_bus_message* call, void* worker, sd_bus_error*);
};

int BusService::Worker::answer(sd_bus_message* call, void* worker, sd_bus_error*)
{
    if (sd_bus_message_is_method_call(call, nullptr, nullptr) <= 0)
        return 0;
    auto& methods = static_cast<Worker*>(worker)->methods;
    const auto method = methods.find(sd_bus_message_get_member(call));
    if (method == methods.end())
        return 0; // sd-bus says that it is unknown.
    const int result = method->second(call);
    // A positive result tells sd-bus that the call is dealt with, even if the method returned 0.
    return result < 0 ? result : 1;
}

bool BusService::Worker::runTasks()
{
    // Reading sets the counter back to zero; otherwise poll would return at once for ever.
    std::uint64_t count;
    (void)!::read(wake.get(), &count, sizeof count);
    const std::scoped_lock lock(mutex);
    for (auto& task : tasks)
        task(connection.get());
    tasks.clear();
    return !stopping;
}

void BusService::Worker::serve()
{
    while (true) {
        // Empties sd-bus's own queue before sleeping, since messages already read from the socket
        // wouldn't wake poll. It also sends what tasks have queued.
        while (sd_bus_process(connection.get(), nullptr) > 0) {
        }
        std::array<pollfd, 2> ends = {
            pollfd{sd_bus_get_fd(connection.get()), static_cast<short>(sd_bus_get_events(connection.get())), 0},
            pollfd{wake.get(), POLLIN, 0}};
        ::poll(ends.data(), ends.size(), -1);
        if (ends[1].revents != 0 && !runTasks())
            return;
    }
}

BusService::BusService(const std::string& address, const std::string& name, const std::string& path,
                       std::map<std::string, Method> methods)
    : worker_(std::make_unique<Worker>())
{
    worker_->methods = std::move(methods);
    sd_bus* connection = nullptr;
    check(sd_bus_new(&connection), "no connection");
    // Owned from here on, so that a failing check below releases it.
    worker_->connection.reset(connection);
    check(sd_bus_set_address(connection, address.c_str()), "bus address");
    check(sd_bus_set_bus_client(connection, 1), "bus client");
    check(sd_bus_negotiate_fds(connection, 1), "descriptors over the bus");
    check(sd_bus_start(connection), "connecting to the bus");
    check(sd_bus_add_object(connection, nullptr, path.c_str(), Worker::answer, worker_.get()), "bus object");
    check(sd_bus_request_name(connection, name.c_str(), 0), "bus name");
    // Starts last: a check that throws before it leaves no thread to join, and nobody else uses
    // the connection during setup.
    worker_->thread = std::thread([worker = worker_.get()] { worker->serve(); });
}

BusService::~BusService()
{
    {
        const std::scoped_lock lock(worker_->mutex);
        worker_->stopping = true;
    }
    worker_->notify();
    worker_->thread.join();
}

// Must not be called from a method or a task: the service's thread would wait for itself.
void BusService::run(std::function<void(sd_bus*)> task)
{
    std::packaged_task<void(sd_bus*)> packaged(std::move(task));
    auto done = packaged.get_future();
    {
        const std::scoped_lock lock(worker_->mutex);
        worker_->tasks.push_back(std::move(packaged));
    }
    worker_->notify();
    // Waits for the task, and throws here what the task threw there.
    done.get();
}

} // namespace korvo::testing
