#pragma once

#include "base/Clock.h"
#include "core/protocol/Method.h"
#include "host/request/Call.h"
#include "host/request/ServedRequest.h"

#include <array>
#include <functional>
#include <vector>

namespace korvo::host {

// That the store is in trouble: what would the client wait for?
bool isToldAtOnce(Error error);

struct Dispatched {
    Answer answer;
    bool tellsOfStore; // it may speak of changes that the store has made
};

// Brings each request to the code that serves it. The checks that hold for all methods come first, then the method's
// handler. host/serve/Routes.cpp is the one place where methods, handlers and services meet.
class Dispatcher {
public:
    using Handler = std::function<Result<Answer>(Call&)>;
    using Gate = std::function<Outcome(Call&)>; // may this call be made? An error refuses it

    explicit Dispatcher(Clock& clock) : clock_(clock) {}

    void serve(Method method, Handler handler) { handlers_[static_cast<std::size_t>(method)] = std::move(handler); }
    void guard(Gate gate) { gates_.push_back(std::move(gate)); } // in the order in which they are to be asked

    // Counters and logs: told of each request before it is looked at, and of every step that it has come.
    struct Observer {
        std::function<void(const Call&)> begins;
        std::function<void(const ServedRequest&)> came;
    };
    void observe(Observer observer) { observers_.push_back(std::move(observer)); }
    void tell(const ServedRequest& request) const; // of what happens to requests elsewhere

    // Tells of a command by its id that something of it is still under way, wherever it is: then a refusal of the same
    // command can't say that nothing was done.
    std::function<bool(std::string_view)> isInFlight;

    // The handler's answer, or the text that refuses the request. An error only when not even that could be written.
    Result<Dispatched> dispatch(Call& call) const;

    // Only the gates, for a request that won't be run.
    Outcome check(Call& call) const;

    // Only the handler, for a reply that holds that to another request.
    Result<Answer> handle(Call& call) const;

private:
    Clock& clock_;
    std::array<Handler, methodCount> handlers_;
    std::vector<Gate> gates_;
    std::vector<Observer> observers_;
};

} // namespace korvo::host
