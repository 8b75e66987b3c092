#pragma once

#include <cstdint>

namespace korvo::core {

enum class PageAdmission : std::uint32_t {
    Reject = 0,
    Begin = 1,      // the first page of a new revision
    Append = 2,     // the next page of the scan under way
    Revalidate = 3, // the first page of the same revision again
};

// What to do with a page of a computer's overview. A revision is positive; a cursor of 0 is the beginning in `after`
// and the end in the others. `previous…` is the last page admitted, zeros for none.
PageAdmission admitOverviewPage(std::uint64_t previousRevision, std::uint64_t previousNext, std::uint64_t revision,
                                std::uint64_t after, std::uint64_t next);

} // namespace korvo::core
