#include "host/platform/ErrorOutput.h"

#include "host/platform/QuietThread.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <fcntl.h>
#include <mutex>
#include <sys/epoll.h>
#include <system_error>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::size_t placeCount = 256;
constexpr std::size_t keptBytes = 2048;

struct Place {
    FileDescriptor pipe;
    std::string tail;

    // Takes what is there, but not forever from a program that never pauses. False once nothing can come any more.
    bool read()
    {
        std::array<char, keptBytes> piece;
        for (int count = 0; count < 32; ++count) {
            const ssize_t size = ::read(pipe.get(), piece.data(), piece.size());
            if (size < 0 && errno == EINTR)
                continue;
            if (size <= 0)
                return size < 0 && errno == EAGAIN;
            tail.append(piece.data(), static_cast<std::size_t>(size));
            tail.erase(0, tail.size() - std::min(tail.size(), keptBytes));
        }
        return true;
    }
};

class Collector {
public:
    // The collector's thread notices new pipes by itself.
    Outcome listen(std::size_t place, FileDescriptor reading)
    {
        const std::scoped_lock lock(mutex_);
        TRY(start());
        epoll_event event{.events = EPOLLIN, .data = {.u64 = place}};
        if (::epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, reading.get(), &event) != 0)
            return Error::SystemResources;
        leave(places_[place]);
        places_[place] = {.pipe = std::move(reading), .tail = ""};
        return {};
    }

    std::string take(std::size_t place, std::size_t limit)
    {
        const std::scoped_lock lock(mutex_);
        Place& taken = places_[place];
        if (taken.pipe)
            taken.read();
        leave(taken);
        const std::string tail = std::exchange(taken.tail, {});
        return tail.substr(tail.size() - std::min(tail.size(), limit));
    }

private:
    Outcome start()
    {
        if (epoll_)
            return {};
        epoll_ = FileDescriptor(::epoll_create1(EPOLL_CLOEXEC));
        try {
            if (epoll_)
                startQuietThread([this] { collect(); }).detach();
        } catch (const std::system_error&) {
            epoll_.reset();
        }
        if (!epoll_)
            return Error::SystemResources;
        return {};
    }

    void collect()
    {
        for (;;) {
            std::array<epoll_event, 16> events;
            const int count = ::epoll_wait(epoll_.get(), events.data(), events.size(), -1);
            const std::scoped_lock lock(mutex_);
            for (int index = 0; index < count; ++index) {
                Place& place = places_[events[static_cast<std::size_t>(index)].data.u64];
                if (place.pipe && !place.read())
                    leave(place);
            }
        }
    }

    // What it said stays until it's taken.
    void leave(Place& place)
    {
        // Closing is not enough: a guardian may hold the same pipe, and its end would be told over and over.
        if (place.pipe)
            ::epoll_ctl(epoll_.get(), EPOLL_CTL_DEL, place.pipe.get(), nullptr);
        place.pipe.reset();
    }

    std::mutex mutex_;
    FileDescriptor epoll_;
    std::array<Place, placeCount> places_;
};

// Never destroyed: its thread runs until the process ends.
Collector& collector()
{
    static Collector& collector = *new Collector;
    return collector;
}

} // namespace

std::string korvo_host_agent_stderr_take(std::size_t place, std::size_t limit)
{
    return place < placeCount ? collector().take(place, limit) : "";
}

Result<FileDescriptor> listenToErrors(std::size_t place, FileDescriptor* copy)
{
    if (place >= placeCount)
        return Error::InvalidArgument;
    std::array<int, 2> ends{};
    if (::pipe2(ends.data(), O_CLOEXEC) != 0)
        return Error::SystemResources;
    FileDescriptor reading(ends[0]);
    FileDescriptor writing(ends[1]);
    if (copy) {
        *copy = FileDescriptor(::fcntl(reading.get(), F_DUPFD_CLOEXEC, 3));
        if (!*copy)
            return Error::SystemResources;
    }
    TRY(listenToErrors(place, std::move(reading)));
    return writing;
}

Outcome listenToErrors(std::size_t place, FileDescriptor reading)
{
    if (place >= placeCount)
        return Error::InvalidArgument;
    if (::fcntl(reading.get(), F_SETFL, O_NONBLOCK) != 0)
        return Error::SystemResources;
    return collector().listen(place, std::move(reading));
}

} // namespace korvo::host
