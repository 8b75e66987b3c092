#pragma once

namespace korvo::host {

class Dispatcher;
struct AttentionSources;
struct SessionSources;

// The methods by which clients see all sessions, one of them, and whatever wants the person. What the sources name
// outlives the dispatcher.
void addViewRoutes(Dispatcher& on, const SessionSources& sessions, const AttentionSources& attention);

} // namespace korvo::host
