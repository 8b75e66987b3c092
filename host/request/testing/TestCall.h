#pragma once

#include "core/protocol/HostRequest.h"
#include "host/request/RequestReader.h"
#include "host/request/Requester.h"

namespace korvo::host::testing {

// A request as a client writes it, on its way to a handler:
//
//     TestCall call(R"({"id":"a","op":"host.status"})");
//     EXPECT_EQ(textOf(replyStatus(call, …)), R"({"id":"a","ok":true,…})");
struct TestCall {
    explicit TestCall(std::string json, const Requester& by = {}) : text(std::move(json)), requester(by) {}

    operator Call&() { return call; }

    const std::string text;
    Requester requester;
    Arena arena;
    Call call{.request = *parseHostRequest(text, arena).value(),
              .requester = requester,
              .correlation = {},
              .now = {.monotonic = 1'000'000'000, .milliseconds = 1'800'000'000'000},
              .arena = arena};
};

// What the client would read, or the error's name.
inline std::string textOf(const Result<Answer>& answer)
{
    if (!answer)
        return std::string(errorName(answer.error()));
    return std::string(answer->reply());
}

} // namespace korvo::host::testing
