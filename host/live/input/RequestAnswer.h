#pragma once

#include "host/live/input/PrepareInput.h"

// The person's word on what an agent asked: session.approve, .deny and .answer.
namespace korvo::host {

// Whether the request that the call names still waits for an answer. Otherwise `call.detail` says how it was settled.
Outcome checkStillOpen(Call& call, const LiveSession& session, Store& store);

// Puts the agent's reply and the record of who decided into `delivery`.
Outcome answerAgentRequest(Call& call, const LiveSession& session, Store& store, InputDelivery& delivery);

} // namespace korvo::host
