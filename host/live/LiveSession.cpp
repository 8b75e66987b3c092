#include "host/live/LiveSession.h"

#include "host/live/InputDelivery.h"
#include "host/live/output/AgentOutputReader.h"

namespace korvo::host {

LiveSession::LiveSession() : output(std::make_unique<AgentOutputReader>()) {}
LiveSession::~LiveSession() = default;

} // namespace korvo::host
