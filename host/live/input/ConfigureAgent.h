#pragma once

#include "host/live/input/PrepareInput.h"
#include "host/provider/acp/SettingChanges.h"

// session.configure: changes to the settings that an ACP agent offers.
namespace korvo::host {

// Whether the change fits the settings as they are. `ACPConfigurationChanged` when the person has seen others,
// `InvalidACPConfiguration`, `UnsupportedACPConfiguration`.
Outcome validateConfigurationChange(const acp::Configuration& configuration, const ConfigurationChange& change);

// Puts the agent's line and what is kept of the change into `delivery`. `UnsupportedACPConfiguration` for an agent that
// has no such settings, `ACPConfigurationUnavailable` before it has told them, `ACPConfigurationUncertain` while an
// earlier change has no answer.
Outcome configureAgent(Call& call, const LiveSession& session, Store& store, InputDelivery& delivery);

// A call whose change has `acknowledge` tells the agent nothing: the person takes note that an earlier change came out
// otherwise than they wanted, and the agent can be changed again. Only within a write transaction, such as that of
// `CommandJournal::run`. `ACPConfigurationAwaiting` while the agent may still answer, `ACPConfigurationUncertain` for
// another change than the one that stands in the way, `ACPConfigurationChanged` when none does.
Outcome acknowledgeConfiguration(Call& call, const LiveSession& session, Store& store);

} // namespace korvo::host
