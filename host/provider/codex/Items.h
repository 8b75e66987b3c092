#pragma once

#include "host/provider/codex/Line.h"

namespace korvo::host::codex {

// "item/started" and "item/completed" tell what the agent does, as items of nineteen kinds. `base` has what doesn't
// depend on the item. `UnsupportedProviderVariant` for a kind that isn't known, and the errors of Fields.h.
Outcome readItem(const Line& line, const ProviderRecord& base);

} // namespace korvo::host::codex
