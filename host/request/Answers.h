#pragma once

#include "host/request/Call.h"

#include <string>

namespace korvo::host {

// Where the answer to one request goes. A plain value: jobs and tables keep it, also on other threads.
struct ReplyAddress {
    std::uint64_t connection = 0;
    Correlation correlation;
    std::string request; // its id
};

// Takes the answers that follow later, on the loop's thread. A client that has gone by then gets none.
class Answers {
public:
    virtual ~Answers() = default;

    // The reply's whole text, as `Reply` writes it.
    virtual void answer(const ReplyAddress& address, std::string_view reply) = 0;
    virtual void refuse(const ReplyAddress& address, Error error, bool notDispatched, const ErrorDetail& detail = {}) = 0;

    // What the work for a request that changes nothing has come to. A reply that no client would take is refused as
    // `ResponseTooLarge`.
    void tell(const ReplyAddress& address, const Result<std::string>& reply);
};

} // namespace korvo::host
