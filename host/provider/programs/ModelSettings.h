#pragma once

#include "core/protocol/SessionMembers.h"

namespace korvo::host {

using namespace protocol;

// Whether an agent of this kind can be given these settings. `InvalidProviderSettings` for what is no name at all,
// `UnsupportedProviderSettings` for what this kind doesn't know.
Outcome checkProviderModelSettings(const ProviderSettings& settings, ProviderKind provider);

} // namespace korvo::host
