#pragma once

#include "client/defaults/Defaults.h"
#include "client/observe/Property.h"

namespace korvo {

// A property that is still there after the next start, and the same in all processes.
//
//     class Sidebar {
//     public:
//         explicit Sidebar(Defaults& defaults) : isCollapsed(defaults, "korvo.sidebar.collapsed", false) {}
//         Stored<bool> isCollapsed;
//     };
template <class Value>
class Stored : public Property<Value> {
public:
    using Check = bool (*)(const Value& value); // what fails it counts as if it weren't there

    Stored(Defaults& defaults, std::string key, Value usual, Check check = nullptr)
        : defaults_(defaults), key_(std::move(key)), usual_(std::move(usual)), check_(check),
          others_(defaults, key_, [this] { read(); }), own_([this] { write(); })
    {
        read();
    }
    ~Stored() { write(); } // a change that nobody has been told of yet

    void operator=(Value value) { static_cast<Property<Value>&>(*this) = std::move(value); }

    // Shows another value than the one chosen for as long as there is one, and lets nobody change it.
    void hold(std::optional<Value> value)
    {
        held_ = std::move(value);
        isHeld = held_.has_value();
        show();
    }
    Property<bool, Stored> isHeld;

private:
    void read()
    {
        auto found = defaults_.value<Value>(key_);
        chosen_ = found && (!check_ || check_(*found)) ? *std::move(found) : usual_;
        show();
    }

    void write()
    {
        const Value& value = (*this)();
        if (!held_ && value != chosen_ && (!check_ || check_(value))) {
            chosen_ = value;
            defaults_.set(key_, value);
        }
        show();
    }

    void show()
    {
        *this = held_ ? *held_ : chosen_;
        own_.read([this] { return (*this)(); });
    }

    Defaults& defaults_;
    const std::string key_;
    const Value usual_;
    const Check check_;
    Value chosen_{};
    std::optional<Value> held_;
    const Defaults::Follower others_;
    Watcher own_;
};

} // namespace korvo
