#pragma once

#include "core/SessionTarget.h"
#include "core/records/provider/RecordWords.h"

namespace korvo {
class Store;
}

namespace korvo::host {

// Keeps the host's requests to agents whose answers are held against them (`AgentTraits::answersOnce`), before any of
// their bytes leaves: after a crash it shows what may have been asked, and no id is ever used for another request.
// `lines` are whole; what needs no answer is passed over. Only within the write transaction that the lines wait for.
// `ProviderRequestConflict` when the id was used for another request, `ProviderIdentityLimit`.
Outcome journalRequests(Store& store, const core::SessionTarget& session, AgentKind agent, std::string_view lines);

} // namespace korvo::host
