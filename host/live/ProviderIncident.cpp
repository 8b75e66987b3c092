/*
 * Stores one record through the ordinary ingestion transaction and publishes the update that comes
 * of it.
 */
#include "host/live/ProviderIncident.h"

#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/live/delivery/TurnBegin.h"

namespace korvo::host {

Outcome recordProviderIncident(const LiveServices& services, LiveSession& session, std::string_view name,
                               const ProviderRecord& record)
{
    // Stands in for the agent's output as the ingested bytes. It holds the name and the run but
    // not the record's text, so a second incident of that name has the same bytes even when it is
    // worded differently.
    const std::string label = fmt::format("{}:{}", name, session.slot.target.incarnation.text());
    Arena arena;
    publishUpdate(services, session,
                  TRY(runIngestionTransaction(services.ingestion, session.ingested(),
                                              {.bytes = label, .records = {&record, 1}}, TRY(momentOf(services)),
                                              arena)));
    return {};
}

} // namespace korvo::host
