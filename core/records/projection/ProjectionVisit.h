#pragma once

#include "core/korvo_core.h"
#include "core/records/projection/Projection.h"

namespace korvo::core {

// What was last shown of a projection, so that the next visit hands over only what has changed since.
struct ShownView {
    struct Entry {
        ItemId id;
        std::uint64_t changedAt;
    };

    std::uint64_t revision = 0; // counts the visits, also beyond a reset
    std::optional<std::uint16_t> count; // none: nothing was shown yet, and the next visit is full
    std::array<Entry, 512> entries{};
};

// Shows every turn, then every item: as a whole, or as one that the caller has in the view of the revision `base`.
korvo_projection_changes visitChanges(const Projection& projection, std::uint64_t instance, ShownView& shown,
                                      const korvo_projection_revision& base, const korvo_projection_visitor& visitor,
                                      korvo_projection_reuse reused);

} // namespace korvo::core
