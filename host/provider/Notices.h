#pragma once

#include "core/records/provider/ProviderRecord.h"

// Limits and failures of the service behind an agent, as people are told of them.
namespace korvo::host {

// "Usage limit reached"
std::string_view providerNoticeText(ProviderLimitReason reason);

// Tells from the wording of a failure what was hit, and when it resets. A notice that knows better already stays as it
// is. True when the text was understood and taken.
bool classifyProviderLimitText(ProviderNotice& notice, std::string_view text);

// The same trouble is told several times, now with its reason and now with the time when it ends: what was told last,
// with what was known better before.
ProviderNotice joinNotices(ProviderNotice last, const ProviderNotice& known);

} // namespace korvo::host
