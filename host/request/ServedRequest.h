#pragma once

#include "core/protocol/Method.h"
#include "host/request/Call.h"

#include <optional>

namespace korvo::host {

// How far a request has come, for counters and logs. One that is answered later is told of twice.
struct ServedRequest {
    enum class Step : std::uint8_t {
        returned,  // its handler has answered or refused it
        deferred,  // its handler has promised an answer
        completed, // the promised answer is there
        abandoned, // the client was gone before it
        unreadable, // it never became a request: there's only the error
    };

    Method method = Method::Hello;
    Correlation correlation = {};
    std::int64_t start = 0; // monotonic nanoseconds: of the handler, or for a promised answer of the request's arrival
    std::int64_t end = 0;
    std::optional<Error> error = {};
    Step step = Step::returned;
};

} // namespace korvo::host
