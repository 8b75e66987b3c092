#pragma once

#include "core/records/provider/ProviderRecord.h"

#include <algorithm>

namespace korvo::host {

// Whether a name that isn't known sounds as if something were to be decided. Such a thing is never passed over.
inline bool isApprovalLikeMethod(std::string_view name)
{
    constexpr std::string_view words[]{"approval",         "permission", "sandbox", "policy",   "elicitation",
                                       "requestUserInput", "auth",       "consent", "decision", "control", "grant"};
    return std::ranges::any_of(words, [&](std::string_view word) { return name.contains(word); });
}

// Shown in place of something that isn't known and does no harm.
inline ProviderRecord toleratedRecord(AgentKind provider, std::string_view nativeSession, std::string_view what)
{
    return {.provider = provider,
            .kind = ProviderRecordKind::Status,
            .sessionId = nativeSession,
            .scope = ProviderRecordScope::Session,
            .name = "provider_unknown_tolerated",
            .text = what};
}

} // namespace korvo::host
