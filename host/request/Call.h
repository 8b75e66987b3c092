#pragma once

#include "base/Arena.h"
#include "base/Identifier.h"
#include "core/protocol/ErrorDetail.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string_view>

namespace korvo::protocol {
struct HostRequest;
}

namespace korvo::host {

using namespace protocol;

struct Requester;

using Correlation = Identifier<struct CorrelationTag, 16>;

// The moment at which a request is served. Handlers read no clock of their own.
struct Moment {
    std::int64_t monotonic = 0;    // nanoseconds
    std::int64_t milliseconds = 0; // since 1970

    std::int64_t seconds() const { return milliseconds / 1000; }
};

// One request on its way through the host: what was asked, by whom, when, and where its answer is built.
//
//     Result<Answer> renameHost(Call& call, Store& store, HostIdentity& identity);
//
// A handler is such a function. It takes the call and just those services that it uses, refuses with a named error
// (`call.detail` may say more), and has its row in the dispatcher's table.
struct Call {
    const HostRequest& request;
    const Requester& requester;
    Correlation correlation;
    Moment now;
    Arena& arena; // given back whole once the reply has been sent
    ErrorDetail detail = {};

    // Whether a refused command may have had an effect all the same. A handler clears it while it knows better, so that
    // the client may send the command again.
    bool dispatched = true;

    // The request won't be run, whatever is found: judging it may change nothing.
    bool onlyJudged = false;

    // When the request came, if it has been served before and told to wait (Answer::wait).
    std::optional<std::int64_t> waitingSince = {};

    // The monotonic time until which its client is willing to wait.
    std::int64_t waitsUntil(std::uint32_t milliseconds) const
    {
        return waitingSince.value_or(now.monotonic) + std::int64_t{std::min(milliseconds, longestWait)} * 1'000'000;
    }
    static constexpr std::uint32_t longestWait = 3'000; // milliseconds
};

// What a handler gives back: the reply's text in the call's arena, or word that it follows later on the same
// connection.
class Answer {
public:
    Answer(std::string_view reply) : reply_(reply) {}
    static Answer later() { return Answer({}); }

    // Nothing can be said yet: the handler gets the same request again when something has changed that it may wait for,
    // and at the latest at this monotonic time. Nothing of the handler's is kept meanwhile.
    static Answer wait(std::int64_t until)
    {
        Answer answer({});
        answer.waitsUntil_ = until;
        return answer;
    }

    bool isLater() const { return reply_.data() == nullptr && !waitsUntil_; }
    std::optional<std::int64_t> waitsUntil() const { return waitsUntil_; }
    std::string_view reply() const { return reply_; }

private:
    std::string_view reply_;
    std::optional<std::int64_t> waitsUntil_;
};

} // namespace korvo::host
