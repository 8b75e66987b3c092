#pragma once

#include "base/EventLoop.h"

#include <list>
#include <map>
#include <optional>
#include <string>
#include <variant>

namespace korvo {

struct BusValue;
using BusList = std::vector<BusValue>;
using BusTable = std::map<std::string, BusValue, std::less<>>;

// What travels over D-Bus. A variant is what is in it; what there is no use for here, such as a descriptor, is nothing.
struct BusValue : std::variant<std::monostate, bool, std::int32_t, std::uint32_t, std::int64_t, std::uint64_t, double,
                               std::string, BusList, BusTable> {
    using variant::variant;

    template <class Type>
    const Type* as() const
    {
        return std::get_if<Type>(this);
    }
    std::optional<double> number() const;             // of any type of number
    const BusValue* find(std::string_view key) const; // in a table
};

// A client of D-Bus on a loop of ours, for one thread. It must not go in the midst of what it calls: post that.
//
//     const Bus::Place portal{"org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
//                             "org.freedesktop.portal.Settings"};
//     bus->call(portal, "ReadOne", {"org.freedesktop.appearance", "contrast"}, [](Result<BusList> reply) { … });
class Bus {
public:
    struct Place {
        std::string service, object, interface;
    };
    using Reply = std::move_only_function<void(Result<BusList>)>;
    using Heard = std::function<void(const BusList&)>;

    enum class Which : std::uint8_t { session, system };
    static Result<std::unique_ptr<Bus>> open(EventLoop& loop, Which which); // `Disconnected`
    ~Bus();
    Bus(const Bus&) = delete;
    Bus& operator=(const Bus&) = delete;

    // In an argument, a list is one of texts and a table one of variants. `MethodNotFound` when there is no such service or
    // method, `AccessDenied`, `Expired` after 25 seconds, `Disconnected`, else `InvalidResponse`. `reply` is dropped with
    // the bus.
    void call(const Place& place, const std::string& method, const BusList& arguments, Reply reply);

    // For as long as the bus is there, also when the service comes later.
    void listen(const Place& place, const std::string& signal, Heard heard);

private:
    struct Connection;
    explicit Bus(std::unique_ptr<Connection> connection);

    std::unique_ptr<Connection> connection_;
};

} // namespace korvo
