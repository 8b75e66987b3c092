#pragma once

#include "core/SessionTarget.h"

#include <array>
#include <limits>
#include <optional>

namespace korvo::core {

// Which history page to fetch next while catching up on many sessions of many computers: computers take turns, each
// with one request under way at most, and one whose request failed pauses until it is resumed.
class FleetSchedule {
public:
    static constexpr std::size_t maximumWork = 4096;
    static constexpr std::size_t maximumHosts = 128;

    struct Work {
        std::uint64_t serial = 0; // the ticket to complete it with, never 0
        SessionTarget target;
        std::uint64_t after = 0;
        std::uint64_t through = 0;
    };

    enum class Ending : std::uint32_t { Failed, Committed, Retired };

    struct HostObservation {
        std::uint32_t pending = 0;
        std::uint32_t inFlight = 0;
        std::uint32_t paused = 0;
        std::uint32_t neverServed = 0;
        std::uint64_t oldestWait = 0;
        std::uint32_t withoutClock = 0;
        std::uint32_t eligible = 0;
    };

    struct Observation {
        std::uint32_t queued = 0;
        std::uint32_t inFlight = 0;
        std::uint32_t queuedPeak = 0;
        std::uint32_t hosts = 0;
        std::uint64_t longestResidence = 0;
        std::uint64_t residencesMissing = 0;
        std::uint64_t ticketsIssued = 0;
        std::array<HostObservation, maximumHosts> host{};
    };

    FleetSchedule();

    // The session needs the events after one cursor up to another. Offers for one target become one piece of work.
    // `InvalidArgument` when `through` lies before `after`, `QueueFull`.
    Outcome offer(const SessionTarget& target, std::uint64_t after, std::uint64_t through);

    // None when nothing may start now.
    Result<std::optional<Work>> next();

    // `committed` is how far the events are stored now. `StalePlan` unless the serial is that of work under way.
    Outcome complete(std::uint64_t serial, std::uint64_t committed, Ending ending);

    void resume(const HostId& host);
    void setPath(bool available, bool constrained);
    void setClock(std::uint64_t now) { now_ = now; } // monotonic; 0: none
    void observe(Observation& into) const;

private:
    static constexpr std::uint16_t none = 0xFFFF;
    static constexpr std::uint8_t nobody = 0xFF;

    struct Item {
        SessionTarget target;
        std::uint64_t after;
        std::uint64_t through;
        std::uint64_t serial;  // 0 unless under way
        std::uint64_t offered; // the clock then, 0 when there was none
        bool served;
    };

    struct Host {
        HostId id;
        std::uint16_t items = 0;         // the place is free when it has none
        std::uint16_t searchFrom = 0;    // its sessions take turns as well
        std::uint16_t underWay = none;
        bool paused = false;
    };

    std::uint16_t findItem(std::uint8_t host, std::uint16_t from) const;
    std::uint16_t findItem(const SessionTarget& target, std::uint8_t host) const;
    std::uint8_t findHost(const HostId& id) const;
    std::uint8_t addHost(const HostId& id);
    std::uint64_t waited(const Item& item) const;
    void remove(std::uint16_t index);

    std::array<Item, maximumWork> items_;
    // Whose item each is, apart from the items, so that a search reads 4 KiB and not all of them.
    std::array<std::uint8_t, maximumWork> owners_;
    std::array<Host, maximumHosts> hosts_;
    std::uint64_t now_ = 0;
    std::uint64_t lastSerial_ = 0;
    std::uint64_t longestResidence_ = 0;
    std::uint64_t residencesMissing_ = 0;
    std::uint32_t queued_ = 0;
    std::uint32_t queuedPeak_ = 0;
    std::uint32_t inFlight_ = 0;
    std::uint32_t inFlightLimit_ = 4;
    std::uint8_t nextHost_ = 0;
};

} // namespace korvo::core
