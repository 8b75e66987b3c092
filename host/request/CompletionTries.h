#pragma once

#include "base/Result.h"
#include "core/protocol/Method.h"
#include "host/process/Workers.h"
#include "host/request/Call.h"

namespace korvo::host {

// How often the result of a worker's job couldn't be stored. Whoever takes results into the store keeps one for each:
//
//     [this, tries = CompletionTries()](Result<Verdict>& verdict) mutable {
//         const Outcome stored = store(verdict);
//         if (!stored && !tries.areOver())
//             return tries.failed(stored.error(), Method::SessionStart, correlation);
//         …
//         return Taken::yes;
//     }
class CompletionTries {
public:
    static constexpr unsigned most = 20; // some five seconds

    // From then on the job is to be settled in another way: nobody waits for ever.
    bool areOver() const { return count_ == most; }

    // `Taken::notYet`. The host's log tells of the last of the tries, and of any after it.
    Taken failed(Error error, Method operation, const Correlation& correlation);

private:
    unsigned count_ = 0;
};

} // namespace korvo::host
