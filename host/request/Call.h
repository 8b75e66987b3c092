#pragma once

#include "base/Arena.h"
#include "base/Identifier.h"
#include "host/request/ErrorDetail.h"

#include <cstdint>
#include <string_view>

namespace korvo::host {

struct HostRequest;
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
};

// What a handler gives back: the reply's text in the call's arena, or word that it follows later on the same connection.
class Answer {
public:
    Answer(std::string_view reply) : reply_(reply) {}
    static Answer later() { return Answer({}); }

    bool isLater() const { return reply_.data() == nullptr; }
    std::string_view reply() const { return reply_; }

private:
    std::string_view reply_;
};

} // namespace korvo::host
