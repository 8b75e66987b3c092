/*
 * Counts failed tries to store a result and logs them once the limit is reached.
 */
#include "host/request/CompletionTries.h"

#include "host/request/HostEvent.h"

namespace korvo::host {

Taken CompletionTries::failed(Error error, Method operation, const Correlation& correlation)
{
    // Held at `most`: 20 + 1 becomes 20 again, so `areOver` stays true.
    count_ = std::min(count_ + 1, most);
    if (areOver())
        logHostEvent({.kind = HostEventKind::requestFailure,
                      .operation = operation,
                      .correlation = correlation,
                      .failure = errorCategory(error)});
    return Taken::notYet;
}

} // namespace korvo::host
