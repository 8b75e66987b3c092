/*
 * Sorts a page into one of four admissions by comparing its revision and cursors with those of the
 * page before. It keeps no state, so the caller passes the last admitted pair in again each time.
 */
#include "core/decisions/OverviewPages.h"

#include "core/korvo_core.h"

#include <algorithm>

namespace korvo::core {

PageAdmission admitOverviewPage(std::uint64_t previousRevision, std::uint64_t previousNext, std::uint64_t revision,
                                std::uint64_t after, std::uint64_t next)
{
    const bool outOfRange = std::max({previousRevision, previousNext, revision, after, next}) > INT64_MAX;
    // A page with a successor must point beyond its own start, or a scan could go round in
    // circles.
    if (revision == 0 || outOfRange || (previousRevision == 0 && previousNext != 0) || (next != 0 && next <= after) ||
        revision < previousRevision)
        return PageAdmission::Reject;
    // After revision 5 with next 40, a page of revision 5 from 40 is appended; one from 30, or of
    // revision 6, is rejected.
    if (after != 0)
        return after == previousNext && revision == previousRevision ? PageAdmission::Append : PageAdmission::Reject;
    if (revision != previousRevision)
        return PageAdmission::Begin;
    // Within a revision the scan never falls back behind what it has.
    return previousNext == 0 || (next != 0 && next <= previousNext) ? PageAdmission::Revalidate : PageAdmission::Reject;
}

} // namespace korvo::core

uint32_t korvo_overview_page_plan(uint64_t previous_revision, uint64_t previous_next, uint64_t revision, uint64_t after,
                                  uint64_t next)
{
    return static_cast<uint32_t>(
        korvo::core::admitOverviewPage(previous_revision, previous_next, revision, after, next));
}
