#pragma once

#include "base/Clock.h"
#include "host/request/Call.h"
#include "host/request/Method.h"

#include <array>
#include <functional>
#include <optional>
#include <vector>

namespace korvo::host {

// How a request ended, for counters and logs.
struct ServedRequest {
    Method method;
    Correlation correlation;
    std::int64_t nanoseconds = 0;
    std::optional<Error> error;
    bool answersLater = false;
};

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
    void observe(std::function<void(const ServedRequest&)> observer) { observers_.push_back(std::move(observer)); }

    // Tells of a command by its id that something of it is still under way, wherever it is: then a refusal of the same
    // command can't say that nothing was done.
    std::function<bool(std::string_view)> isInFlight;

    // The handler's answer, or the text that refuses the request. An error only when not even that could be written.
    Result<Dispatched> dispatch(Call& call) const;

    // Only the gates, for a request that won't be run.
    Outcome check(Call& call) const;

private:
    Result<Answer> run(Call& call, bool& handled) const;

    Clock& clock_;
    std::array<Handler, methodCount> handlers_;
    std::vector<Gate> gates_;
    std::vector<std::function<void(const ServedRequest&)>> observers_;
};

} // namespace korvo::host
